import { useEffect } from 'react'

/**
 * Announces the active option of a list that is controlled from a text field or an editor, which keeps the focus.
 * `optionId`: undefined if no option is active.
 */
export function useActiveDescendant(listId: string, optionId: string | undefined): void {
  useEffect(() => {
    const field = document.activeElement
    if (!optionId || !field) return
    field.setAttribute('aria-controls', listId)
    field.setAttribute('aria-activedescendant', optionId)
    return () => {
      field.removeAttribute('aria-controls')
      field.removeAttribute('aria-activedescendant')
    }
  }, [listId, optionId])
}
