/*
 * Runs the cleanup twice over two local databases, now and with the clock moved ahead, to check
 * which of them it deletes.
 */
import { openDB } from 'idb'
import { expect, it, vi } from 'vitest'
import { setCurrentUser } from '../store/db'
import { signIn } from '../testBench'
import { buildYjsDatabaseName } from './localCopy'
import { markSharedNote } from './sharedNotes'
import { forgetUnopenedNotes } from './unopenedDocuments'

it('deletes the local document of a note that was not opened for a month, unless it has unsent text', async () => {
  signIn('u1')
  setCurrentUser('u1')
  const copies = ['read', 'written'].map((noteId) => buildYjsDatabaseName(noteId, 'u1'))
  // Opening creates the database; a connection left open would block its deletion.
  for (const name of copies) (await openDB(name)).close()
  markSharedNote('written', true)
  const left = async () => {
    await forgetUnopenedNotes('u1')
    return (await indexedDB.databases()).flatMap(({ name = '' }) => (copies.includes(name) ? name : []))
  }
  // Neither has a date yet, so this run only records today's.
  expect(await left()).toEqual(copies)
  const now = Date.now()
  // 31 days exceed the limit of 30.
  vi.spyOn(Date, 'now').mockReturnValue(now + 31 * 86_400_000)
  expect(await left()).toEqual([copies[1]])
})
