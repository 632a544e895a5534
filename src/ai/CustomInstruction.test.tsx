/*
 * Tests the instruction field through its rendered controls, with the calls of `api.aiPrompts`
 * replaced by spies. Every test starts with the saved instruction "Letter" selected, then types
 * and clicks, and checks the text shown or the arguments that the spies received.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import { ApiError } from '@/api/request'
import type { AiPrompt } from '@/api/routes/ai'
import { changeLanguage } from '@/i18n'
import { CustomInstruction } from './CustomInstruction'

const letter: AiPrompt = { id: 'i1', name: 'Letter', prompt: 'Write a letter', usageCount: 0 }

// The button has to be awaited, because the list arrives asynchronously after the first render.
// Clicking it makes the text of "Letter" the base of the first edit.
beforeEach(async () => {
  await changeLanguage('en')
  vi.spyOn(api.aiPrompts, 'list').mockResolvedValue({ items: [letter] })
  render(<CustomInstruction onSend={() => {}} onCancel={() => {}} keepPanelOpenDuring={(question) => question()} />)
  fireEvent.click(await screen.findByRole('button', { name: 'Letter' }))
})
afterEach(() => {
  cleanup()
  vi.restoreAllMocks()
})

const text = () => screen.getByLabelText(/^Enter your instruction/) as HTMLTextAreaElement
const type = (value: string) => fireEvent.change(text(), { target: { value } })
/**
 * The async `act` lets the promise handlers started by the click run before the next assertion.
 */
const save = (name: string) => act(async () => fireEvent.click(screen.getByRole('button', { name })))

it('shows changes of an instruction by other devices, but not while the user is typing', async () => {
  const update = vi.spyOn(api.aiPrompts, 'update')
  update.mockResolvedValueOnce({ ...letter, prompt: 'Write a kind letter in French' })
  type('Write a kind letter')
  await save('Update')
  expect(text().value).toBe('Write a kind letter in French')

  // `answer` becomes the resolver of the promise, so the test can type more while the update is
  // pending and settle it afterwards.
  let answer = (_: AiPrompt) => {}
  update.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  type('Write a very kind letter in French')
  await save('Update')
  type('Write a very kind letter in French, please')
  await act(async () => answer({ ...letter, prompt: 'Write two very kind letters in French' }))
  expect(text().value).toBe('Write a very kind letter in French, please')
  update.mockResolvedValueOnce(letter)
  await save('Update')
  // The third base is the text sent by the second update, not its answer about two letters, since
  // that answer was never shown.
  expect(update.mock.calls.map(([, , base]) => base)).toEqual(
    ['Write a letter', 'Write a kind letter in French', 'Write a very kind letter in French'].map((prompt) => ({
      name: 'Letter',
      prompt,
    })),
  )
})

it('reports a deleted instruction, and keeps its text as a new one', async () => {
  // The 404 clears the selected id, so the button changes from "Update" to "Save" and the next
  // click creates an instruction.
  vi.spyOn(api.aiPrompts, 'update').mockRejectedValue(new ApiError('gone', { status: 404 }))
  const create = vi.spyOn(api.aiPrompts, 'create').mockResolvedValue({ ...letter, id: 'i2' })
  type('Write a kind letter')
  await save('Update')
  expect(screen.getByRole('alert').textContent).toMatch(/deleted elsewhere/)
  await save('Save')
  expect(create).toHaveBeenCalledWith({ name: 'Letter', prompt: 'Write a kind letter' })
})

it('keeps unsaved text while a saved instruction is shown', async () => {
  type('A letter that took me five minutes')
  fireEvent.click(screen.getByRole('button', { name: 'Letter' }))
  expect(text().value).toBe('Write a letter')
  fireEvent.click(screen.getByRole('button', { name: 'Go on writing' }))
  expect(text().value).toBe('A letter that took me five minutes')
})
