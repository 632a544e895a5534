/*
 * Drives the typing capture with simulated key presses and clicks: text goes into a hidden field
 * while a note is pending, and is handed over once when the note opens. The capture state is kept
 * in module variables, so it outlasts a single test.
 */
import userEvent from '@testing-library/user-event'
import { afterEach, expect, it, vi } from 'vitest'
import {
  captureTyping,
  keepTypingForRetry,
  markNewNoteOpened,
  registerNewNote,
  shouldOpenNewNote,
  takeCapturedTyping,
  whenCaptureCanEnd,
} from './newNoteTyping'

afterEach(() => document.body.replaceChildren())

const type = (keys: string) => userEvent.keyboard(keys)
/**
 * The focus is restored in a timer after `focusin`, so the test must let that timer run.
 */
const untilHeld = () => new Promise((resolve) => setTimeout(resolve, 5))

function addField(): HTMLTextAreaElement {
  const field = document.createElement('textarea')
  document.body.append(field)
  field.focus()
  return field
}

/** Does what the editor does when the note is shown. */
function open(noteId: string): string {
  markNewNoteOpened(noteId)
  return takeCapturedTyping()
}

it('keeps text typed while a new note is being created, even when a closing menu moves the focus', async () => {
  const field = addField()
  const typing = captureTyping()
  await type('{Enter}a')
  field.focus()
  // Without a wait, the keydown handler itself must restore the focus: x still lands in the hidden
  // field, and Backspace removes it again.
  await type('x{Backspace}')
  field.focus()
  await untilHeld()
  await type('{Enter}B')
  expect(shouldOpenNewNote(typing)).toBe(true)
  registerNewNote('new', 'title', typing)
  expect(open('new')).toBe('a\nB')
  expect(open('new')).toBe('')
  field.focus()
  await type('c')
  expect(field.value).toBe('c')
})

it('lets the user write elsewhere or create another note, and keeps the texts apart', async () => {
  const field = addField()
  const first = captureTyping()
  await type('first')
  const second = captureTyping()
  await type('second')
  // The first text no longer belongs to the active capture, and a text field has the focus, so its
  // note must not open.
  expect([shouldOpenNewNote(first), shouldOpenNewNote(second)]).toEqual([false, true])
  await userEvent.click(field)
  await untilHeld()
  await type('elsewhere')
  expect([first.value, second.value, field.value]).toEqual(['first', 'second', 'elsewhere'])
  expect(shouldOpenNewNote(second)).toBe(false)

  keepTypingForRetry(second)
  const again = captureTyping()
  await type(' try')
  expect(again.value).toBe('second try')
  keepTypingForRetry(again)
})

it('moves the focus to the editor before a click there, not after it', async () => {
  const field = addField()
  captureTyping()
  // Returns the element focused at the moment of the call, which must not be the clicked field
  // yet.
  const takeOver = vi.fn(() => document.activeElement)
  whenCaptureCanEnd(takeOver)
  await userEvent.click(field)
  expect(takeOver).toHaveBeenCalledOnce()
  expect(takeOver).not.toHaveReturnedWith(field)
})
