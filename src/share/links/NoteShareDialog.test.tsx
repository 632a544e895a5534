/*
 * Renders the share dialog with a mocked `api` and checks what it shows or sends when requests
 * fail or a link can't be used. Each test queues its own answers for the list of links, so the
 * order of the mocked calls matters.
 */
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { NoteShare } from '@/api/routes/sharing'
import { changeLanguage } from '@/i18n'
import { NoteShareDialog } from './NoteShareDialog'

afterEach(cleanup)

it('doesn’t claim that a note has no links when loading them has failed', async () => {
  await changeLanguage('en')
  // The first load fails and later ones give an empty list, so one test sees both the error and
  // the true empty state.
  vi.spyOn(api, 'getSharesByNote').mockRejectedValueOnce(new TypeError('offline')).mockResolvedValue([])
  render(<NoteShareDialog noteId="a" noteTitle="A" onClose={() => {}} />)
  await screen.findByText('The share links could not be loaded')
  expect(screen.queryByText('No share links yet')).toBeNull()
  await userEvent.click(screen.getByRole('button', { name: 'Try again' }))
  await screen.findByText('No share links yet')
})

it('updates a link with the new password instead of creating a second one after a lost response', async () => {
  await changeLanguage('en')
  const made = { id: 's1', shareToken: 't', permission: 'view', isActive: 1, passwordMark: '' } as NoteShare
  // The answers come in order: no links when the dialog opens, then a failure, then the link that
  // exists although its creation seemed to fail.
  const list = vi
    .spyOn(api, 'getSharesByNote')
    .mockResolvedValueOnce([])
    .mockRejectedValueOnce(new TypeError('offline'))
  list.mockResolvedValue([made])
  // Creation is rejected on every call, so the only way to succeed is to find `s1` and update it.
  const create = vi.spyOn(api, 'createShare').mockRejectedValue(new TypeError('offline'))
  const update = vi.spyOn(api, 'updateShare').mockResolvedValue(made)
  render(<NoteShareDialog noteId="a" noteTitle="A" onClose={() => {}} />)
  await userEvent.click(await screen.findByRole('button', { name: 'Create link' }))
  await userEvent.type(await screen.findByPlaceholderText('At least 4 characters'), 'tulip')
  await userEvent.click(screen.getByRole('button', { name: 'Create link' }))
  await vi.waitFor(() => expect(update).toHaveBeenCalled())
  expect(update.mock.calls[0]?.slice(0, 2)).toEqual(['s1', expect.objectContaining({ password: 'tulip' })])
  expect(create).toHaveBeenCalledTimes(1)
})

it('says why an active link doesn’t open', async () => {
  await changeLanguage('en')
  // The link is active, yet `revokedCreator` must win over the "Valid" badge.
  const link = { id: 's1', shareToken: 't', permission: 'view', isActive: 1, revokedCreator: 'Ben' } as NoteShare
  vi.spyOn(api, 'getSharesByNote').mockResolvedValue([link])
  render(<NoteShareDialog noteId="a" noteTitle="A" onClose={() => {}} />)
  await screen.findByText(/^Ben may no longer share this note/)
  expect(screen.queryByText('Valid')).toBeNull()
})
