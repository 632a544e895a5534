import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { focusAgain } from '@/lib/focusAgain'
import { isTouchDevice } from '@/platform/isTouchDevice'

const closingDialogSelector = '[role="dialog"][data-state="closed"]'
/** The text field that the user last typed in. null after keys were used elsewhere. */
let lastTextField: HTMLElement | null = null
/** Elements in popovers, with the button that opened their popover, which may be closed when the focus is restored. */
const openers = new WeakMap<Element, Element>()
const rowSelector = '.ui-host, li, tr, article, [role="option"], [role="treeitem"], [role="row"], [role="group"]'
/** Elements that may be deleted, with what may get the focus then: next rows, previous ones, and the list itself. */
const neighbors = new WeakMap<Element, readonly Element[]>()

/** Call once at start, so that the focus can return to that field after a click on a button or row. */
export function trackLastTextField(): void {
  const rememberFocusedField = () => {
    const { activeElement } = document
    if (isTextField(activeElement)) lastTextField = activeElement
  }
  const trackKeyTarget = ({ target }: KeyboardEvent) => {
    if (isTextField(target)) lastTextField = target
    else if (!(target instanceof Element && target.closest('[role="dialog"], [role="menu"]'))) lastTextField = null
  }
  document.addEventListener('pointerdown', rememberFocusedField, true)
  document.addEventListener('keydown', trackKeyTarget, true)
}

function isTextField(target: EventTarget | null): target is HTMLElement {
  return target instanceof HTMLElement && target.matches('textarea, [contenteditable="true"]')
}

/** `lastTextField` if it still exists. null on touch devices, where the keyboard would cover the page. */
export const getLastTextField = () => (lastTextField?.isConnected && !isTouchDevice() ? lastTextField : null)

/** The element to focus once a dialog that opens now has closed. For a menu item, it is the button of its menu. */
export function captureFocus(): HTMLElement | null {
  const active = document.activeElement
  const menu = active?.closest('[role="menu"][aria-labelledby]')
  const origin = menu ? document.getElementById(menu.getAttribute('aria-labelledby') ?? '') : active
  const text = getLastTextField()
  const panel = active?.closest('[role="dialog"][id]:not([aria-modal])')
  const opener = panel && document.querySelector(`[aria-controls="${panel.id}"]`)
  if (active && opener) openers.set(active, opener)
  if (active) rememberFocusNeighbors(active)
  // Nothing has the focus after a button was disabled, for instance by the work that now opens a question.
  const isFocusLost = !origin || origin === document.body
  const dialog = isFocusLost ? getTopDialog() : closestDialog(origin)
  // Only a text field in the same dialog, not one behind it.
  if (text && closestDialog(text) === dialog) return text
  return isFocusLost ? dialog : origin instanceof HTMLElement ? origin : null
}

const dialogSelector = '[aria-modal="true"]'
const closestDialog = (element: Element | null) => element?.closest<HTMLElement>(dialogSelector) ?? null
export const getTopDialog = () =>
  [...document.querySelectorAll<HTMLElement>(`${dialogSelector}:not([data-state="closed"])`)].at(-1) ?? null

/** No element has had the focus since `releaseFocus`. */
let isReleased = false

/**
 * Call in a button or menu item whose result opens later and then takes the focus: until then, keys press nothing, and
 * menus and dialogs that close don't restore the focus.
 */
export function releaseFocus(): void {
  const { activeElement } = document
  if (activeElement instanceof HTMLElement) activeElement.blur()
  isReleased = true
  const end = () => {
    isReleased = false
  }
  document.addEventListener('focusin', end, { capture: true, once: true })
}

/** Restores the focus, unless the user has moved it meanwhile. */
export function returnFocus(origin: Element | null): void {
  if (isReleased) return
  const { activeElement } = document
  const target = origin && !origin.isConnected ? findReplacement(origin) : origin
  const isFocusLost =
    !activeElement || activeElement.contains(target ?? null) || activeElement.closest(closingDialogSelector) !== null
  if (!isFocusLost || !(target instanceof HTMLElement && target.isConnected)) return
  // The key that closes a dialog is not typed into the text behind it.
  if (window.event?.type === 'keydown') window.event.preventDefault()
  focusAgain(target)
}

/** Call for an element that may be deleted: `returnFocus` then focuses the row that takes its place. */
export function rememberFocusNeighbors(element: Element): void {
  const otherRows: Element[] = []
  for (let row = element.closest(rowSelector); row; row = row.parentElement?.closest(rowSelector) ?? null) {
    const { tagName, role } = row
    const rows = [...(row.parentElement?.children ?? [])].filter(
      (sibling) => sibling.tagName === tagName && sibling.role === role,
    )
    const index = rows.indexOf(row)
    otherRows.push(...rows.slice(index + 1), ...rows.slice(0, index).reverse())
  }
  const list = element.closest(rowSelector)?.parentElement?.closest('[tabindex]')
  neighbors.set(element, list ? [...otherRows, list] : otherRows)
}

function findReplacement(deletedElement: Element): Element | undefined {
  const opener = openers.get(deletedElement)
  if (opener) return opener
  const row = neighbors.get(deletedElement)?.find(({ isConnected }) => isConnected)
  // The row itself gets the focus, not one of its buttons, which the next key press could activate.
  if (row && !row.hasAttribute('tabindex')) row.setAttribute('tabindex', '-1')
  return row
}

/** Restores the focus once the page was rendered, but before the next key: a timer would lose letters on a busy computer. */
export const returnFocusSoon = (origin: HTMLElement | null): void => queueMicrotask(() => returnFocus(origin))

/** For dialogs without a trigger. Returns the handler for `onCloseAutoFocus`. */
export function useReturnFocus(open: boolean): (event: Event) => void {
  const origin = useFocusOrigin(open)
  useEffect(() => (open ? () => returnFocusSoon(origin.current) : undefined), [open, origin])
  return (event) => {
    event.preventDefault()
    returnFocus(origin.current)
  }
}

/** For menus and popovers: an `onCloseAutoFocus` handler that prefers the text field in use to the trigger. */
export function useReturnFocusToTextField(open: boolean): (event: Event) => void {
  const origin = useFocusOrigin(open)
  useEffect(() => (open ? () => returnFocusSoon(origin.current) : undefined), [open, origin])
  return (event) => {
    if (!isReleased && !isTextField(origin.current) && !isTextField(document.activeElement)) return
    event.preventDefault()
    returnFocus(origin.current)
  }
}

/** For fields that are removed after editing: restores the focus when the component unmounts. */
export function useReturnFocusFromField(): void {
  const [origin] = useState(captureFocus)
  useEffect(() => () => returnFocusSoon(origin), [origin])
}

/** Restores the focus of a control that was disabled while it was busy. */
export function useFocusAfterBusy(isBusy: boolean): void {
  const origin = useFocusOrigin(isBusy)
  useEffect(() => {
    if (!isBusy) returnFocus(origin.current)
  }, [isBusy, origin])
}

/** For buttons and switches that may be removed with their row: focuses the next row, or the text field in use. */
export function useFocusAfterRemoval(isDisabled = false): void {
  useLayoutEffect(() => returnFocusAfterRemoval, [])
  useLayoutEffect(() => (isDisabled ? returnFocusWhenEnabled() : undefined), [isDisabled])
}

/** A disabled button loses the focus, and its row may be removed before it is enabled again. */
function returnFocusWhenEnabled(): (() => void) | undefined {
  const { activeElement } = document
  if (!activeElement?.matches(':disabled')) return
  const origin = captureFocus()
  return () => queueMicrotask(() => returnFocus(origin?.isConnected ? origin : activeElement))
}

let handled: Element | null = null

/** Runs while the removed row is still in the document. Each of its buttons calls it; only the first call counts. */
function returnFocusAfterRemoval(): void {
  const { activeElement } = document
  if (!(activeElement instanceof HTMLElement) || activeElement === document.body || activeElement === handled) return
  handled = activeElement
  const origin = captureFocus()
  queueMicrotask(() => {
    handled = null
    if (!activeElement.isConnected) returnFocus(origin?.isConnected ? origin : activeElement)
  })
}

function useFocusOrigin(open: boolean): RefObject<HTMLElement | null> {
  const origin = useRef<HTMLElement | null>(null)
  const wasOpen = useRef(false)
  // Read during rendering, since a menu that opened the dialog is removed afterwards.
  if (open && !wasOpen.current) origin.current = captureFocus()
  wasOpen.current = open
  return origin
}
