import { render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import { changeLanguage } from '@/i18n'
import { NoteShareDialog } from './NoteShareDialog'

it('doesn’t call a note unshared whose links could not be read', async () => {
  await changeLanguage('en')
  vi.spyOn(api, 'getSharesByNote').mockRejectedValueOnce(new TypeError('offline')).mockResolvedValue([])
  render(<NoteShareDialog noteId="a" noteTitle="A" onClose={() => {}} />)
  await screen.findByText('The share links could not be loaded')
  expect(screen.queryByText('No share links yet')).toBeNull()
  await userEvent.click(screen.getByRole('button', { name: 'Try again' }))
  await screen.findByText('No share links yet')
})
