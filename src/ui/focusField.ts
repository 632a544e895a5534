import { isTouchDevice } from '@/platform/isTouchDevice'

/** Without dates, checkboxes, and fields that can't be edited or reached with the keyboard. */
const textFieldSelector =
  ':is(textarea, input:is(:not([type]), [type="text"], [type="search"], [type="url"], [type="email"], [type="tel"], [type="password"], [type="number"])):not(:disabled, [readonly], [tabindex="-1"])'

export const findTextField = (container: Element) => container.querySelector<HTMLElement>(textFieldSelector)

/** Selects the text of a prefilled field, so that typing replaces it. In longer texts, typing continues at the end. */
export function focusField(field: HTMLElement): void {
  field.focus()
  if (field instanceof HTMLInputElement) field.select()
  else if (field instanceof HTMLTextAreaElement) field.setSelectionRange(field.value.length, field.value.length)
}

/** For `onOpenAutoFocus` of panels that are read first. Otherwise, their close button would have the focus. */
export function focusPanel(event: Event): void {
  event.preventDefault()
  if (event.currentTarget instanceof HTMLElement) event.currentTarget.focus()
}

/**
 * Call when a button has sent or cleared the text of `field`, so that typing continues there, and not on a button that
 * is disabled or removed afterwards. Does nothing on touch devices, where the keyboard would open again.
 */
export function continueTyping(field: HTMLElement | null): void {
  if (!isTouchDevice()) field?.focus()
}
