import { useEffect } from 'react'
import { useRichTextEditor } from '../editorContext'

/** Alt+F10 focuses the toolbar at the selection, or the phone's toolbar. Tab can't: it indents the text. */
export function useToolbarKey(): void {
  const { editor } = useRichTextEditor()
  useEffect(() => {
    const surface = editor.view.dom
    const listen = (event: KeyboardEvent) => {
      if (event.key !== 'F10' || !event.altKey) return
      const bar =
        document.querySelector<HTMLElement>('[data-editor-bar][data-floating]') ??
        surface.closest('[data-mobile-editing-compact]')?.querySelector<HTMLElement>('[data-editor-bar]')
      if (!bar) return
      event.preventDefault()
      bar.focus()
    }
    surface.addEventListener('keydown', listen)
    return () => surface.removeEventListener('keydown', listen)
  }, [editor])
}
