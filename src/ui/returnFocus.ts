import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { isTouchDevice } from '@/platform/isTouchDevice'

const fading = '[role="dialog"][data-state="closed"]'
/** The key that has closed a dialog must not come to the text as well. */
const keyDelay = 30
/** The text that somebody was last writing in, unless they have used the keys elsewhere since. */
let lastText: HTMLElement | null = null
/** What hangs on a button may have closed by the time that something in it is to get the keyboard back. */
const openers = new WeakMap<Element, Element>()
const rowSelector = '.ui-host, li, tr, article, [role="option"], [role="treeitem"], [role="row"], [role="group"]'
/** The rows around something that may go away with its own: those after it first, then those before it. */
const neighbors = new WeakMap<Element, readonly Element[]>()

/** Whoever presses a button or a row in the middle of writing has no use for the keyboard there. */
export function trackLastTextField(): void {
  const keep = () => {
    const { activeElement } = document
    if (isText(activeElement)) lastText = activeElement
  }
  const follow = ({ target }: KeyboardEvent) => {
    if (isText(target)) lastText = target
    else if (!(target instanceof Element && target.closest('[role="dialog"], [role="menu"]'))) lastText = null
  }
  document.addEventListener('pointerdown', keep, true)
  document.addEventListener('keydown', follow, true)
}

function isText(target: EventTarget | null): target is HTMLElement {
  return target instanceof HTMLElement && target.matches('textarea, [contenteditable="true"]')
}

/** What somebody who has only pressed something since goes on with. Under a finger, its keyboard would cover the page. */
export const getLastTextField = () => (lastText?.isConnected && !isTouchDevice() ? lastText : null)

/**
 * The element that gets the keyboard back when a dialog that opens now has closed. An entry of a menu is gone by then,
 * so its menu's button stands in for it.
 */
export function focusOrigin(): HTMLElement | null {
  const active = document.activeElement
  const menu = active?.closest('[role="menu"][aria-labelledby]')
  const origin = menu ? document.getElementById(menu.getAttribute('aria-labelledby') ?? '') : active
  const text = getLastTextField()
  const panel = active?.closest('[role="dialog"][id]:not([aria-modal])')
  const opener = panel && document.querySelector(`[aria-controls="${panel.id}"]`)
  if (active && opener) openers.set(active, opener)
  if (active) rememberFocusNeighbors(active)
  // What lies below a dialog waits for its end.
  if (text && dialogAround(text) === dialogAround(origin)) return text
  return origin instanceof HTMLElement && origin !== document.body ? origin : null
}

const dialogAround = (element: Element | null) => element?.closest('[aria-modal="true"]') ?? null

/** Unless somebody has put the keyboard elsewhere since: by then it lies with the page, or with a dialog below. */
export function giveFocusBack(origin: Element | null): void {
  const { activeElement } = document
  const target = origin && !origin.isConnected ? standInFor(origin) : origin
  const isFree = !activeElement || activeElement.contains(target ?? null) || activeElement.closest(fading) !== null
  if (isFree && target instanceof HTMLElement && target.isConnected) target.focus({ preventScroll: true })
}

/** For what may soon be deleted: `giveFocusBack` then finds the row that has taken its place. */
export function rememberFocusNeighbors(element: Element): void {
  const around: Element[] = []
  for (let row = element.closest(rowSelector); row; row = row.parentElement?.closest(rowSelector) ?? null) {
    const { tagName, role } = row
    const rows = [...(row.parentElement?.children ?? [])].filter((one) => one.tagName === tagName && one.role === role)
    const place = rows.indexOf(row)
    around.push(...rows.slice(place + 1), ...rows.slice(0, place).reverse())
  }
  neighbors.set(element, around)
}

function standInFor(gone: Element): Element | undefined {
  const opener = openers.get(gone)
  if (opener) return opener
  const row = neighbors.get(gone)?.find(({ isConnected }) => isConnected)
  // The row itself, not one of its buttons: whoever types on at once isn't to set off anything.
  if (row && !row.hasAttribute('tabindex')) row.setAttribute('tabindex', '-1')
  return row
}

/** When a dialog is answered: whoever types on at once isn't to wait until it has faded. */
export function giveFocusBackSoon(origin: HTMLElement | null): () => void {
  const timer = setTimeout(() => giveFocusBack(origin), keyDelay)
  return () => clearTimeout(timer)
}

/** For dialogs without a button of their own: what to do when the dialog has closed. */
export function useReturnFocus(open: boolean): (event: Event) => void {
  const origin = useOrigin(open)
  useEffect(() => (open ? undefined : giveFocusBackSoon(origin.current)), [open, origin])
  return (event) => {
    event.preventDefault()
    giveFocusBack(origin.current)
  }
}

/**
 * For what hangs on a button, which has the keyboard next unless it was pressed in the middle of writing, or somebody
 * writes elsewhere by now.
 */
export function useReturnToText(open: boolean): (event: Event) => void {
  const origin = useOrigin(open)
  return (event) => {
    if (!isText(origin.current) && !isText(document.activeElement)) return
    event.preventDefault()
    giveFocusBack(origin.current)
  }
}

/** For a field that stands in the page only until it is filled or given up. */
export function useReturnFromField(): void {
  const [origin] = useState(focusOrigin)
  useEffect(() => () => void giveFocusBackSoon(origin), [origin])
}

/** Whatever can't be used during some work loses the keyboard by that, and has it again afterwards. */
export function useFocusAfterWork(isBusy: boolean): void {
  const origin = useOrigin(isBusy)
  useEffect(() => {
    if (!isBusy) giveFocusBack(origin.current)
  }, [isBusy, origin])
}

/** For buttons and switches: whoever deletes a row by one of them goes on with the next row, or with the text they were writing. */
export function useFocusAfterRemoval(isDisabled = false): void {
  useLayoutEffect(() => leaveFocus, [])
  useLayoutEffect(() => (isDisabled ? holdFocus() : undefined), [isDisabled])
}

/** A button that its own work makes unusable loses the keyboard, and by the end of the work its row may have gone. */
function holdFocus(): (() => void) | undefined {
  const { activeElement } = document
  if (!activeElement?.matches(':disabled')) return
  const origin = focusOrigin()
  return () => queueMicrotask(() => giveFocusBack(origin?.isConnected ? origin : activeElement))
}

let leaving: Element | null = null

/** Called while what goes away still stands in the page. */
function leaveFocus(): void {
  const { activeElement } = document
  if (!(activeElement instanceof HTMLElement) || activeElement === document.body || activeElement === leaving) return
  leaving = activeElement
  const origin = focusOrigin()
  queueMicrotask(() => {
    leaving = null
    if (!activeElement.isConnected) giveFocusBack(origin?.isConnected ? origin : activeElement)
  })
}

function useOrigin(open: boolean): RefObject<HTMLElement | null> {
  const origin = useRef<HTMLElement | null>(null)
  const wasOpen = useRef(false)
  // Read while rendering: once the dialog stands, a menu that led here has already gone.
  if (open && !wasOpen.current) origin.current = focusOrigin()
  wasOpen.current = open
  return origin
}
