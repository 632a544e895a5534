/*
 * Checks which keys are kept as typed text and what ends the listening.
 */
import { expect, it } from 'vitest'
import { hearTyping, takeTyping } from './writingStart'

const press = (...keys: string[]) => {
  for (const key of keys) {
    const target = document.activeElement ?? document.body
    target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
  }
}

it('keeps what is typed while a new note is on its way, until something else takes the keyboard', () => {
  const field = document.createElement('input')
  document.body.append(field)
  field.focus()
  hearTyping()
  // The first Enter finds no text and adds nothing, Shift is no character, and Backspace removes
  // the "x".
  press('Enter', 'a', 'Shift', 'x', 'Backspace', 'Enter', 'B')
  expect(takeTyping()).toBe('a\nB')
  press('c')
  expect(takeTyping()).toBe('')

  hearTyping()
  press('d')
  // `hearTyping` blurred the field, so focusing it again fires `focusin`.
  field.focus()
  press('e')
  expect(takeTyping()).toBe('d')
})
