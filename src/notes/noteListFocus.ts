import type { FocusEvent, KeyboardEvent } from 'react'
import { announce } from '@/lib/events'
import { rememberFocusNeighbors, returnFocusSoon } from '@/ui/returnFocus'

const listId = 'note-list'

/** Focuses the note list. Returns `false` when it isn't visible. */
export function focusNoteList(): boolean {
  const list = document.getElementById(listId)
  if (!list?.checkVisibility()) return false
  const target = currentCard(list) ?? list
  target.focus()
  return true
}

/** Call this before removing a note, and the returned function afterwards, to focus the note that takes its place. */
export function preserveListFocus(noteId: string): () => void {
  const list = document.getElementById(listId)
  const card = list?.checkVisibility() && cardsOf(list).find((one) => one.dataset.noteId === noteId)
  if (!card) return () => void (focusNoteList() || announce('sorna:focus-knowledge-tree'))
  rememberFocusNeighbors(card)
  return () => void returnFocusSoon(card)
}

function currentCard(list: Element): HTMLElement | undefined {
  const cards = cardsOf(list)
  return cards.find((card) => card.getAttribute('aria-current')) ?? cards[0]
}

/** Focuses the next visible card when a long list has removed the focused one from the page. */
export function focusFirstVisibleCard(list: HTMLElement): void {
  const { top, bottom } = list.getBoundingClientRect()
  const visibleCards = cardsOf(list).filter((card) => {
    const box = card.getBoundingClientRect()
    return box.top >= top && box.bottom <= bottom
  })
  const target = visibleCards[0] ?? list
  target.focus({ preventScroll: true })
}

const cardsOf = (list: Element) => [...list.querySelectorAll<HTMLElement>('[data-note-id]')]

/** Props for the list element: one Tab stop; arrow keys, Home and End move between cards, and Enter opens a note. */
export const noteListProps = {
  id: listId,
  tabIndex: 0,
  onFocus({ target, currentTarget }: FocusEvent<HTMLElement>) {
    if (target === currentTarget && target.matches(':focus-visible')) currentCard(currentTarget)?.focus()
    // Otherwise, Shift+Tab could never leave the list.
    if (target !== currentTarget) currentTarget.tabIndex = -1
  },
  onBlur({ currentTarget, relatedTarget }: FocusEvent<HTMLElement>) {
    if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) currentTarget.tabIndex = 0
  },
  onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const { key, target, currentTarget } = event
    if (!(target instanceof HTMLElement) || target.dataset.noteId === undefined) return
    if (key === 'Enter' || key === ' ') {
      event.preventDefault()
      const { ctrlKey, metaKey, shiftKey } = event
      target.dispatchEvent(new MouseEvent('click', { bubbles: true, ctrlKey, metaKey, shiftKey }))
      return
    }
    if (key === 'Home' || key === 'End') {
      event.preventDefault()
      goToEdge(currentTarget, key === 'Home')
      return
    }
    const step = { ArrowDown: 1, ArrowUp: -1 }[key]
    if (!step) return
    event.preventDefault()
    const cards = cardsOf(currentTarget)
    cards[cards.indexOf(target) + step]?.focus()
  },
}

function goToEdge(list: HTMLElement, isFirst: boolean): void {
  list.scrollTop = isFirst ? 0 : list.scrollHeight
  requestAnimationFrame(() =>
    cardsOf(list)
      .at(isFirst ? 0 : -1)
      ?.focus(),
  )
}
