/*
 * Checks how the user's choice of notes becomes the scope of a job, and how byte counts are
 * written.
 */
import { expect, test } from 'vitest'
import type { Note, NoteListItem } from '@/api/records'
import { formatImageJobBytes, scopeOf } from './imageJob'

test('a job contains the note versions that the user sees', () => {
  const notes = [
    { id: 'a', version: 3 },
    { id: 'b', version: 1 },
  ] as NoteListItem[]
  // The list still has version 1 of this note, and the result must carry the open note's 2.
  const open = { id: 'b', version: 2 } as Note
  // 'c' isn't loaded: it stays in `noteIds` but gets no expected version.
  const choice = { kind: 'selected', selected: new Set(['b', 'c', 'a']), notebookId: 'n' } as const
  expect(scopeOf(choice, notes, open)).toEqual({ noteIds: ['b', 'c', 'a'], expectedVersions: { b: 2, a: 3 } })
  expect(scopeOf({ ...choice, kind: 'current' }, notes, null)).toBeNull()
  expect(scopeOf({ ...choice, kind: 'notebook' }, notes, open)).toEqual({ notebookId: 'n' })
})

test.each([
  [Number.NaN, '0 B'],
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [2 ** 31, '2048.0 MB'],
])('formats %d bytes as %s', (bytes, shown) => expect(formatImageJobBytes(bytes)).toBe(shown))
