import userEvent from '@testing-library/user-event'
import { afterEach, expect, it } from 'vitest'
import {
  captureTyping,
  clearWritingStart,
  isWriterWaiting,
  keepTypingForRetry,
  setWritingStart,
  takeCapturedTyping,
} from './newNoteTyping'

afterEach(() => document.body.replaceChildren())

const type = (keys: string) => userEvent.keyboard(keys)
const untilHeld = () => new Promise((resolve) => setTimeout(resolve, 5))

function addField(): HTMLTextAreaElement {
  const field = document.createElement('textarea')
  document.body.append(field)
  field.focus()
  return field
}

/** As its screen does when it stands there. */
function open(noteId: string): string {
  clearWritingStart(noteId)
  return takeCapturedTyping()
}

it('keeps what is typed while a new note is on its way, whatever a closing menu gives the keyboard to', async () => {
  const field = addField()
  const typing = captureTyping()
  await type('{Enter}a')
  field.focus()
  await type('x{Backspace}')
  field.focus()
  await untilHeld()
  await type('{Enter}B')
  expect(isWriterWaiting(typing)).toBe(true)
  setWritingStart('new', 'title', typing)
  expect(open('new')).toBe('a\nB')
  expect(open('new')).toBe('')
  field.focus()
  await type('c')
  expect(field.value).toBe('c')
})

it('lets its writer go elsewhere, or on to the next note, and keeps the words of each apart', async () => {
  const field = addField()
  const first = captureTyping()
  await type('first')
  const second = captureTyping()
  await type('second')
  expect([isWriterWaiting(first), isWriterWaiting(second)]).toEqual([false, true])
  await userEvent.click(field)
  await untilHeld()
  await type('elsewhere')
  expect([first.value, second.value, field.value]).toEqual(['first', 'second', 'elsewhere'])
  expect(isWriterWaiting(second)).toBe(false)

  keepTypingForRetry(second)
  const again = captureTyping()
  await type(' try')
  expect(again.value).toBe('second try')
  keepTypingForRetry(again)
})
