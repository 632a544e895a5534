/*
 * Checks, with a mocked `api`, what happens when an import is repeated after a failure. The first
 * test loses a response and compares the ids of both attempts, which separate stores share through
 * module state. The second gives a note new content before its final text is saved.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { api } from '@/api'
import type { Note } from '@/api/records'
import { type CreatedNote, completeNote, createNoteStore } from './importRun'

afterEach(() => vi.restoreAllMocks())

test('a retry sends unconfirmed notes with the same ids, each with its own', async () => {
  const sent: string[][] = []
  vi.spyOn(api, 'importNotes').mockImplementation(async (notes) => {
    // Four requests are recorded: each attempt sends the first note alone, then both others. The
    // second request fails, so ids from requests 1 and 2 must return in 3 and 4.
    sent.push(notes.map(({ id = '' }) => id))
    if (sent.length === 2) throw new TypeError('Network connection failed')
    const created = notes.map(({ id = '' }, index) => ({ id, version: 1, sortOrder: index }))
    return { success: true, count: notes.length, notebookId: 'n', notes: created }
  })
  // The two equal `b` notes share one key, so their ids must be kept as a list.
  const notes = ['a', 'b', 'b'].map((title, place) => ({ place, note: { title, content: title, contentText: title } }))
  await expect(createNoteStore(3)(notes)).rejects.toThrow('Network')
  await createNoteStore(3)(notes)
  const [first, others, firstAgain, othersAgain] = sent
  expect(firstAgain).toEqual(first)
  expect(othersAgain).toEqual(others)
  expect(new Set(sent.slice(2).flat()).size).toBe(3)
})

test('a retry does not overwrite edits that were made in a note meanwhile', async () => {
  const written = { id: 'a', version: 2, content: 'My own words' } as Note
  vi.spyOn(api, 'importNotes').mockResolvedValue({ success: true, count: 1, notebookId: 'n', notes: [written] })
  vi.spyOn(api, 'getNote').mockResolvedValue(written)
  vi.spyOn(api, 'updateNote').mockImplementation(async (_, { version }) => {
    // Saving with version 1 conflicts. A second save with version 2 would pass here, so only the
    // comparison of contents keeps the user's words.
    if (version !== written.version) throw new Error('Version conflict')
    return written
  })
  const text = { content: 'Text', contentText: 'Text' }
  const [created] = await createNoteStore(1)([{ place: 0, note: { title: 'a', ...text } }])
  await expect(completeNote(created as CreatedNote, text)).rejects.toThrow('conflict')
})
