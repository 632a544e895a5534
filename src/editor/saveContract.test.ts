/*
 * Checks the pure functions that decide what remains of a note and its editor's text after a save
 * or an update.
 */
import { expect, it } from 'vitest'
import { buildSaveAck, isNewerNoteVersion, isRedundantTitleUpdate, mergeEditorUpdate } from './saveContract'

// The server may change the text it stores. The editor takes that over only if it still shows
// exactly what was sent; in the last row it already shows the stored text, so there is nothing to
// replace.
it.each([
  ['no editor', undefined, 'server', false],
  ['nothing typed since', 'sent', 'server', false],
  ['typed more since', 'newer', 'server', true],
  ['the server stored the text unchanged', 'sent', 'sent', true],
])('acknowledges a save: %s', (_, shown, serverContent, preserveLocalEditor) => {
  const editorSnapshot = shown === undefined ? null : { content: shown, contentText: '' }
  const save = { serverContent, sentContent: 'sent', editorSnapshot, fallbackContentText: 'text' }
  expect(buildSaveAck(save)).toEqual({ content: serverContent, contentText: 'text', preserveLocalEditor })
})

it('detects newer notes, unchanged titles, and updates without changes', () => {
  const note = { id: 'n', version: 2, title: 'a', content: 'c', contentText: 't' }
  expect(isNewerNoteVersion(note, { id: 'n', version: 3 })).toBe(true)
  // `noteId` takes precedence over `id`, so this result belongs to another note.
  expect(isNewerNoteVersion(note, { noteId: 'm', id: 'n', version: 3 })).toBe(false)
  expect(isNewerNoteVersion(note, { id: 'n', version: 2 })).toBe(false)
  expect(isRedundantTitleUpdate('a', { title: 'a' })).toBe(true)
  // Empty content is still a change of content; only `undefined` means absent.
  expect(isRedundantTitleUpdate('a', { title: 'a', content: '' })).toBe(false)
  expect(mergeEditorUpdate(note, { title: 'a', _noteId: 'n' })).toBe(note)
  expect(mergeEditorUpdate(note, { title: 'b', content: 'd', _noteId: 'n' })).toEqual({
    ...note,
    title: 'b',
    content: 'd',
  })
})
