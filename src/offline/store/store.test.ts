/*
 * Runs the local store against an in-memory IndexedDB and checks what survives when lists, saves,
 * pruning and eviction meet. `note` builds a complete note and `row` the list entry for it, so a
 * test can store one and then merge the other.
 */
import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, it, vi } from 'vitest'
import type { Note, NoteListItem } from '@/api/records'
import type { LocalNote } from '@/api/services'
import { evictOfflineAttachmentsToFit } from './attachments'
import { getLocalDb, setCurrentUser } from './db'
import { getAllNotebooks, putNotebooks } from './lists'
import { getAllNotes, getNote, putCompleteNoteUnlessOlder, putNote, putNoteListItems, putSortOrders } from './notes'
import { pruneSpace } from './spaces'
import { getOfflineStorageStats } from './stats'

const note = (id: string, fields: Partial<Note> = {}) =>
  ({ id, version: 1, title: id, content: 'text', contentText: 'text', workspaceId: null, ...fields }) as Note

const row = (id: string, fields: Partial<Note> = {}) => {
  // Leaves the text out and shortens `contentText`, so a row can't supply the full text of a note.
  const { content: _content, ...listed } = note(id, { contentText: 'excerpt', ...fields })
  return listed as NoteListItem
}

// The user goes through null, so that signing in is a change of user even if the previous test
// ended with the same id.
beforeEach(() => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  setCurrentUser(null)
  setCurrentUser('me@home')
})

it('uses one database for each server and user, and none while no user is signed in', async () => {
  expect((await getLocalDb())!.name).toBe('sorna-cache-v2-http___localhost_3000-me_home')
  await putNote(note('n1'))
  setCurrentUser('other')
  // The note of the first user is in another database, so the second user starts with an empty
  // list.
  expect(await getAllNotes()).toEqual([])
  setCurrentUser(null)
  expect(await getLocalDb()).toBeNull()
  // Without a user, writing must neither throw nor store anything, and the statistics are zero.
  await putNoteListItems([row('n2')])
  expect(await getOfflineStorageStats()).toMatchObject({ cachedNotes: 0, attachmentBytes: 0 })
})

it.each<[string, number, Partial<LocalNote>]>([
  ['the same version keeps its text', 3, { title: 'listed', content: 'text', __detailCached: true }],
  ['a newer one waits for its text', 4, { title: 'listed', content: '', __detailCached: false, sortOrder: 7 }],
  ['a list read before the last save changes nothing', 2, { title: 'n1', content: 'text', __detailCached: true }],
])('merges a list: %s', async (_case, version, expected) => {
  // The stored note has version 3 and sort order 7. A row of version 3 changes only the title,
  // version 4 also empties the text but keeps 7 rather than the row's 1, and version 2 is ignored.
  await putNote(note('n1', { version: 3, sortOrder: 7 }))
  await putNoteListItems([row('n1', { version, title: 'listed', sortOrder: 1 })])
  expect(await getNote('n1')).toMatchObject(expected)
})

it('never replaces a newer text by an older one, and returns the newest at once', async () => {
  await putCompleteNoteUnlessOlder(note('n1', { version: 2, content: 'newer' }))
  // Not awaited, so that the next read happens while the write is still in progress.
  const older = putCompleteNoteUnlessOlder(note('n1', { version: 1, content: 'older' }))
  expect((await getNote('n1'))!.content).toBe('newer')
  await older
  expect((await getNote('n1'))!.content).toBe('newer')
  const newest = putCompleteNoteUnlessOlder(note('n1', { version: 3, content: 'newest' }))
  expect((await getNote('n1'))!.content).toBe('newest')
  await newest
})

it('keeps the manual sort order of notes', async () => {
  await putNote(note('n1', { sortOrder: 1 }))
  await putSortOrders([
    { id: 'n1', sortOrder: 5 },
    { id: 'unknown', sortOrder: 1 },
  ])
  // The order for an unknown id must not create a note.
  expect(await getAllNotes()).toMatchObject([{ id: 'n1', sortOrder: 5, content: 'text' }])
})

it('prunes one workspace, but no notes with unsent changes, and lists folders in their usual order', async () => {
  for (const id of ['listed', 'gone', 'waiting']) await putNote(note(id))
  await putNote(note('elsewhere', { workspaceId: 'w1' }))
  const notebooks = [
    { id: 'a', parentId: 'c', sortOrder: 0 },
    { id: 'b', parentId: null, sortOrder: 2 },
    { id: 'c', parentId: null, sortOrder: 1 },
  ]
  await putNotebooks(notebooks as never)
  await putNote(note('shared', { userId: 'somebody else' }))
  // Null selects the personal notes. Only `gone` is neither listed, waiting, in a workspace nor
  // owned by somebody else, so it alone is deleted.
  await pruneSpace((await getLocalDb())!, null, new Set(['listed']), () => new Set(['waiting']))
  expect((await getAllNotes()).map(({ id }) => id).sort()).toEqual(['elsewhere', 'listed', 'shared', 'waiting'])
  // `a` has the lowest sort order but comes last, because it has a parent.
  expect((await getAllNotebooks()).map(({ id }) => id)).toEqual(['c', 'b', 'a'])
})

it('deletes the least recently shown files to free space', async () => {
  const removed: string[][] = []
  const listen = (event: Event) => removed.push((event as CustomEvent).detail.ids)
  window.addEventListener('sorna:offline-attachments-removed', listen)
  const db = (await getLocalDb())!
  // The array index serves as the time, so the files have the times 0, 1 and 2.
  for (const [cachedAt, id] of ['oldest', 'newer', 'newest'].entries()) {
    const file = { id, noteId: 'n1', filename: id, mimeType: 'image/png', size: 10, blob: new Blob(['x']), cachedAt }
    await db.put('offlineAttachments', file)
  }
  // One byte is needed and only files from before time 2 may go: deleting `oldest` is enough and
  // frees 10.
  expect(await evictOfflineAttachmentsToFit(db, 1, 2)).toBe(10)
  // Deleting the only older file would not free enough.
  expect(await evictOfflineAttachmentsToFit(db, 11, 2)).toBe(0)
  // The second call deleted nothing, so it must not send an event either.
  expect(removed).toEqual([['oldest']])
  window.removeEventListener('sorna:offline-attachments-removed', listen)
})
