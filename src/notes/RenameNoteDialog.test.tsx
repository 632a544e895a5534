/*
 * Checks the Enter key in the rename dialog against a stubbed note: an emptied field shows the
 * error text and keeps the dialog open, while the loaded title typed again closes it once.
 */
import { render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Note } from '@/api/records'
import { changeLanguage } from '@/i18n'
import { AppProvider } from '@/shell/store'
import { RenameNoteDialog } from './RenameNoteDialog'

it('on Enter, reports a missing title and closes when the title is unchanged', async () => {
  await changeLanguage('en')
  vi.spyOn(api, 'getNote').mockResolvedValue({ id: 'n1', title: 'Garden', version: 1 } as Note)
  const close = vi.fn()
  render(<RenameNoteDialog noteId="n1" onClose={close} />, { wrapper: AppProvider })
  const field = await screen.findByDisplayValue('Garden')
  await userEvent.clear(field)
  await userEvent.type(field, '{Enter}')
  await screen.findByText('Note title cannot be empty')
  expect(close).not.toHaveBeenCalled()
  // Titles are trimmed before they are compared, so ' Garden' counts as unchanged.
  await userEvent.type(field, ' Garden{Enter}')
  expect(close).toHaveBeenCalledTimes(1)
})
