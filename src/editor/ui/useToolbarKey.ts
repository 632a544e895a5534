import { useEffect } from 'react'
import { useRichTextEditor } from '../editorContext'

/** Alt+F10 focuses the toolbar at the selection, or the phone's toolbar. Tab can't: it indents the text. */
export function useToolbarKey(): void {
  const { editor } = useRichTextEditor()
  useEffect(() => {
    const editorElement = editor.view.dom
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'F10' || !event.altKey) return
      const toolbar =
        document.querySelector<HTMLElement>('[data-editor-bar][data-floating]') ??
        editorElement.closest('[data-mobile-editing-compact]')?.querySelector<HTMLElement>('[data-editor-bar]')
      if (!toolbar) return
      event.preventDefault()
      toolbar.focus()
    }
    editorElement.addEventListener('keydown', onKeyDown)
    return () => editorElement.removeEventListener('keydown', onKeyDown)
  }, [editor])
}
