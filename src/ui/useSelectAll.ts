import { type RefObject, useEffect } from 'react'

/** Ctrl+A selects this text instead of the whole page. `isMain`: also while the selection is outside of any text. */
export function useSelectAll(text: RefObject<HTMLElement | null>, isMain = false): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const isSelectAll =
        (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey && event.key.toLowerCase() === 'a'
      const isField =
        event.target instanceof Element && event.target.closest('input, textarea, select, [contenteditable]')
      const selection = getSelection()
      if (!isSelectAll || isField || event.defaultPrevented || !text.current || !selection) return
      const isInside = text.current.contains(selection.anchorNode)
      if (!isInside && !(isMain && !document.querySelector('[role=dialog]'))) return
      event.preventDefault()
      selection.selectAllChildren(text.current)
    }
    document.addEventListener('keydown', onKeyDown)
    return () => document.removeEventListener('keydown', onKeyDown)
  }, [text, isMain])
}
