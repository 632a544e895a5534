/*
 * Checks where the keyboard focus lands when the dialog for moving a note opens, with two
 * notebooks of which the first already holds the note.
 */
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeAll, expect, it, vi } from 'vitest'
import type { Notebook } from '@/api/records'
import { startI18n } from '@/i18n'
import { MoveNotesDialog } from './NotebookDialog'

beforeAll(() => startI18n())
afterEach(cleanup)

it('opens with the focus on the first folder that can be chosen, so that typed text does not close it', async () => {
  const onClose = vi.fn()
  const notebooks = ['Recipes', 'Travel'].map((name) => ({ id: name, name }) as Notebook)
  render(
    <MoveNotesDialog
      open
      noteTitle="Soup"
      currentNotebookId="Recipes"
      notebooks={notebooks}
      onMove={vi.fn()}
      onClose={onClose}
    />,
  )
  const travel = await screen.findByRole('button', { name: /Travel/ })
  await vi.waitFor(() => expect(document.activeElement).toBe(travel))
  // The text contains spaces, and a space presses the focused button. Typing may therefore select
  // Travel, but must not reach a button that closes the dialog.
  await userEvent.keyboard('my new title')
  expect(onClose).not.toHaveBeenCalled()
  expect(travel.getAttribute('aria-pressed')).toBe('true')
})
