import type { FocusEvent, KeyboardEvent } from 'react'
import { announce } from '@/lib/events'
import { giveFocusBackSoon, rememberFocusNeighbors } from '@/ui/returnFocus'

const listId = 'note-list'

/** false: the list is not on the screen. */
export function focusNoteList(): boolean {
  const list = document.getElementById(listId)
  if (!list?.checkVisibility()) return false
  const target = currentCard(list) ?? list
  target.focus()
  return true
}

/** Before the open note goes away: call what this returns afterwards, and the note in its place has the keyboard. */
export function preserveListFocus(noteId: string): () => void {
  const list = document.getElementById(listId)
  const card = list?.checkVisibility() && cardsOf(list).find((one) => one.dataset.noteId === noteId)
  if (!card) return () => void (focusNoteList() || announce('sorna:focus-knowledge-tree'))
  rememberFocusNeighbors(card)
  return () => void giveFocusBackSoon(card)
}

function currentCard(list: Element): HTMLElement | undefined {
  const cards = cardsOf(list)
  return cards.find((card) => card.getAttribute('aria-current')) ?? cards[0]
}

/** Where long lists have taken the card with the keyboard out of the page, the next one in sight has it. */
export function focusCardInSight(list: HTMLElement): void {
  const { top, bottom } = list.getBoundingClientRect()
  const inSight = cardsOf(list).filter((card) => {
    const box = card.getBoundingClientRect()
    return box.top >= top && box.bottom <= bottom
  })
  const target = inSight[0] ?? list
  target.focus({ preventScroll: true })
}

const cardsOf = (list: Element) => [...list.querySelectorAll<HTMLElement>('[data-note-id]')]

/** One stop for the Tab key; arrow keys, Home and End walk from card to card, Enter opens. Spread this over the list. */
export const noteListKeys = {
  id: listId,
  tabIndex: 0,
  onFocus({ target, currentTarget }: FocusEvent<HTMLElement>) {
    if (target === currentTarget && target.matches(':focus-visible')) currentCard(currentTarget)?.focus()
    // Or Shift+Tab would never leave the list.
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
  // By then a long list has brought the cards that stand there.
  requestAnimationFrame(() =>
    cardsOf(list)
      .at(isFirst ? 0 : -1)
      ?.focus(),
  )
}
