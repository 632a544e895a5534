import { type RefObject, useEffect } from 'react'

/**
 * Ctrl+A in a text that people read takes this text, not the page around it. For whoever hasn't clicked into any, `isMain`
 * says that this is the one that is meant.
 */
export function useSelectAll(text: RefObject<HTMLElement | null>, isMain = false): void {
  useEffect(() => {
    const take = (event: KeyboardEvent) => {
      const isMeant =
        (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey && event.key.toLowerCase() === 'a'
      const isField =
        event.target instanceof Element && event.target.closest('input, textarea, select, [contenteditable]')
      const selection = getSelection()
      if (!isMeant || isField || event.defaultPrevented || !text.current || !selection) return
      const isInside = text.current.contains(selection.anchorNode)
      if (!isInside && !(isMain && !document.querySelector('[role=dialog]'))) return
      event.preventDefault()
      selection.selectAllChildren(text.current)
    }
    document.addEventListener('keydown', take)
    return () => document.removeEventListener('keydown', take)
  }, [text, isMain])
}
