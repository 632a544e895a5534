/*
 * Renders the real panel with the real shortcut module and sends key events to it; only the
 * feedback module is replaced. The tests compare the stored result through `getShortcutLabel`, so
 * they also notice a wrong write that the notice doesn't reveal.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { changeLanguage } from '@/i18n'
import { getShortcutLabel } from '@/shell/shortcuts'
import { ShortcutSettingsPanel } from './ShortcutSettingsPanel'

/**
 * Hoisted because `vi.mock` runs before the other statements of the module, and its factory needs
 * this object.
 */
const question = vi.hoisted(() => ({ answer: true, asked: vi.fn() }))
vi.mock('@/shell/feedback', () => ({
  showConfirmDialog: async (options: { description: string }) => {
    question.asked(options.description)
    return question.answer
  },
}))

beforeEach(async () => {
  await changeLanguage('en')
  render(<ShortcutSettingsPanel />)
})
afterEach(() => {
  cleanup()
  // Removes the saved overrides, so that the next test starts with the defaults.
  localStorage.clear()
  vi.restoreAllMocks()
  question.asked.mockClear()
})

const record = (command: string) => fireEvent.click(screen.getByLabelText(`Record keys for “${command}”`))
const press = (key: string, more = {}) => fireEvent.keyDown(document.body, { key, ...more })
const keys = () => ['bold', 'italic'].map((id) => getShortcutLabel(id))

it('reassigns a shortcut only after confirmation, and never a reserved one', async () => {
  // Listens on the document, which the recorder must keep all these key presses from reaching.
  const heard = vi.fn()
  document.addEventListener('keydown', heard)
  record('Bold')
  // Pressing Ctrl without releasing it isn't an error yet, since a chord may follow.
  press('Control', { ctrlKey: true })
  expect(screen.queryByRole('alert')).toBeNull()
  press('k', { ctrlKey: true })
  expect(screen.getByRole('alert').textContent).toContain('Insert link')

  question.answer = false
  // Needs no new `record`: the reserved Ctrl+K left the recording active.
  press('i', { ctrlKey: true })
  await waitFor(() => expect(question.asked).toHaveBeenCalledWith(expect.stringContaining('Italic (web, desktop)')))
  expect(keys()).toEqual(['Ctrl+B', 'Ctrl+I'])
  question.answer = true
  // The declined question had already ended the recording.
  record('Bold')
  press('i', { ctrlKey: true })
  await screen.findByRole('status')
  expect(keys()).toEqual(['Ctrl+I', ''])
  document.removeEventListener('keydown', heard)
  expect(heard).not.toHaveBeenCalled()
})

it('reports that the browser could not store the shortcuts', () => {
  // The chord is free, so the write is reached and fails. The notice must show the panel's own
  // text, not the message of this exception.
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('The quota has been exceeded.', 'QuotaExceededError')
  })
  record('Bold')
  press('b', { ctrlKey: true, altKey: true })
  expect(screen.getByRole('alert').textContent).toContain('nothing was saved')
  expect(keys()).toEqual(['Ctrl+B', 'Ctrl+I'])
})
