import { useEffect } from 'react'
import { getShortcutKey } from '@/lib/shortcutKey'
import { useLatest } from '@/lib/useLatest'

interface Options {
  /** Also while no other text contains the selection: for the text that a page or dialog is about. */
  isMain?: boolean
  /** Selects the text of an editor, which has a selection of its own. */
  select?(): void
}

const texts = new Set<() => HTMLElement | null>()

/**
 * Ctrl+A selects the text that `getText` returns instead of the whole page. Fields and editable texts handle the key
 * themselves.
 */
export function useSelectAll(getText: () => HTMLElement | null, options: Options = {}): void {
  const latest = useLatest({ getText, ...options })
  useEffect(() => {
    const getLatestText = () => latest.current.getText()
    const onKeyDown = (event: KeyboardEvent) => {
      const isSelectAll =
        (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey && getShortcutKey(event) === 'a'
      const isField =
        event.target instanceof Element && event.target.closest('input, textarea, select, [contenteditable="true"]')
      const text = getLatestText()
      if (!isSelectAll || isField || event.defaultPrevented || !text || !isInFront(text)) return
      const { isMain, select } = latest.current
      if (!containsSelection(text) && !(isMain && ![...texts].some((getOther) => containsSelection(getOther())))) return
      event.preventDefault()
      if (select) select()
      else selectText(text)
    }
    texts.add(getLatestText)
    document.addEventListener('keydown', onKeyDown)
    return () => {
      texts.delete(getLatestText)
      document.removeEventListener('keydown', onKeyDown)
    }
  }, [])
}

/** Chrome drops the last paragraph of a selection that ends after it once a formula is added, so this one ends inside. */
export function selectText(text: HTMLElement): void {
  const { lastChild } = text
  if (lastChild?.hasChildNodes()) {
    getSelection()?.setBaseAndExtent(text, 0, lastChild, lastChild.childNodes.length)
  } else getSelection()?.selectAllChildren(text)
}

const containsSelection = (text: HTMLElement | null) => !!text?.contains(getSelection()?.anchorNode ?? null)

/** false if the text is hidden, or behind a dialog. */
function isInFront(text: HTMLElement): boolean {
  const dialog = [...document.querySelectorAll('[role=dialog]')].at(-1)
  return text.getClientRects().length > 0 && (!dialog || dialog.contains(text))
}
