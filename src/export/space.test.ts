/*
 * Runs the export of a space against a mocked API up to the creation of the job, and checks that
 * the uploaded records contain each note in its order.
 */
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import { exportAllNotes } from './space'

vi.mock('@/offline', async (load) => ({ ...(await load<object>()), sendWaitingNotes: async () => new Set() }))

it.each([
  ['last', ['short', 'long']],
  ['first', ['long', 'short']],
])('exports all notes of a space whose %s note is long', async (_, lengths) => {
  const notes = lengths.map((length, index) => ({
    id: `${index}`,
    title: length,
    notebookName: 'Folder',
    content: 'words of it '.repeat(length === 'long' ? 100_000 : 1),
    contentFormat: 'markdown',
  }))
  vi.spyOn(api, 'getExportNotes').mockResolvedValue({ notes } as never)
  // Copied beforehand, since the export overwrites the entries of `notes`.
  const heads = notes.map(({ id, title }) => ({ id, title }))
  const create = vi.spyOn(api, 'createMarkdownExportJob').mockRejectedValue(new Error('far enough'))
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await exportAllNotes()
  const [records] = create.mock.lastCall as unknown as [Blob]
  expect(JSON.parse(`[${await records.text()}]`)).toMatchObject(heads)
})
