/*
 * Leaves text in a note's local document that the note itself lacks, and checks that reading the
 * note returns this text in both its Markdown and its plain form.
 */
import { expect, it, vi } from 'vitest'
import * as Y from 'yjs'
import type { Note } from '@/api/records'
import { localNoteWithUnsentText } from '../reading/notesWithUnsentText'
import { setCurrentUser } from '../store/db'
import { signIn } from '../testBench'
import { buildYjsDatabaseName, LocalCopy } from './localCopy'
import { markSharedNote } from './sharedNotes'

it('reads a note with text that a crashed window had only in its document', async () => {
  signIn('u1')
  setCurrentUser('u1')
  const doc = new Y.Doc()
  const copy = new LocalCopy(buildYjsDatabaseName('n1', 'u1'), doc)
  await copy.loaded
  doc.getText('content').insert(0, 'old, and **last** words')
  markSharedNote('n1', true)
  const note = {
    id: 'n1',
    version: 1,
    title: '',
    content: 'old',
    contentText: 'old',
    contentFormat: 'markdown',
  } as Note
  // Retried, because the inserted text may take a moment to reach the database.
  await vi.waitFor(async () =>
    expect(await localNoteWithUnsentText(note)).toMatchObject({
      content: 'old, and **last** words',
      contentText: 'old, and last words',
    }),
  )
  // Closed only now, since a crashed window wouldn't have closed its copy before the read.
  copy.close()
})
