/*
 * Checks that a text long enough to be parsed ahead of its transaction ends up with the same
 * stored files, links and search terms as a short one. One note is created, patched and then saved
 * with its first text again, and the derived data is read after each step. Each step needs the
 * version that the one before it returned.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, SearchHit } from '@/api/records'
import type { NoteVersion } from '@/api/routes/sharing'
import { hashMarkdownBlock } from '@/content/markdownBlocks'
import { openDatabase } from '../data/db'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let admin: TestClient

beforeAll(async () => {
  server = await startTestServer()
  admin = await server.signIn()
})
afterAll(() => server.close())

it('stores the files, links and search terms of a long text, as of a short one', async () => {
  const target = (await admin.ask<Note>('/notes', { method: 'POST', body: { title: 'Target' } })).body
  const form = new FormData()
  form.append('noteId', target.id)
  form.append('file', new File(['x'], 'x.png', { type: 'image/png' }))
  const uploaded = await admin.fetch('/api/attachments', { method: 'POST', body: form })
  const file = (await uploaded.json()) as { id: string }
  // 44 characters, repeated 20 times, make 880. With 1500 such paragraphs the text has over
  // 1,320,000 characters, more than the limit of 2 ** 20 (1,048,576) for short texts.
  const paragraph = 'All work and no play makes Jack a dull boy. '.repeat(20)
  const text = Array.from({ length: 1500 }, (_, index) => `${paragraph}^blk_long${index}`).join('\n\n')
  const links = `![](/api/attachments/${file.id}) [there](note:${target.id})`
  // The file, the link and the search word all stand in the last block, so replacing that one
  // block must remove all three.
  const begun = `${text}\n\n${links} lighthouse ^blk_links0`
  const made = await admin.ask<Note>('/notes', {
    method: 'POST',
    // Without `contentText`, as other clients send it.
    body: { id: randomUUID(), title: 'Long', content: begun, contentFormat: 'markdown' },
  })
  expect(made.body.contentText).toContain('lighthouse')
  const { id } = made.body
  const db = openDatabase(server.dataFolder)

  async function readDerivedData() {
    const find = async (word: string) => (await admin.ask<SearchHit[]>(`/search?q=${word}`)).body.length
    // Names of tables and columns can't be bound as parameters, so they are inserted into the SQL.
    const count = (table: string, column: string) =>
      db.prepare(`SELECT COUNT(*) FROM ${table} WHERE ${column} = ?`).pluck().get(id)
    return {
      files: count('file_uses', 'noteId'),
      links: count('note_links', 'sourceNoteId'),
      words: [await find('lighthouse'), await find('harbour')],
    }
  }
  expect(await readDerivedData()).toEqual({ files: 1, links: 1, words: [1, 0] })

  // The expected hash covers the block's text without its `^blk_links0` marker.
  const patch = {
    operationId: randomUUID(),
    expectedNoteVersion: made.body.version,
    operations: [
      {
        type: 'replace',
        blockId: 'blk_links0',
        expectedHash: hashMarkdownBlock(`${links} lighthouse`),
        content: 'harbour ^blk_links0',
      },
    ],
  }
  const patched = await admin.ask<Note>(`/blocks/${id}/patch`, { method: 'POST', body: patch })
  // Compared with `===`, so a failure reports only `false` instead of printing both long texts.
  expect(patched.body.content === `${text}\n\nharbour ^blk_links0`).toBe(true)
  // Repeating the same `operationId` must return the first answer, although the note has moved
  // past `expectedNoteVersion`.
  expect((await admin.ask<Note>(`/blocks/${id}/patch`, { method: 'POST', body: patch })).body).toEqual(patched.body)
  expect(await readDerivedData()).toEqual({ files: 0, links: 0, words: [0, 1] })

  const { version } = patched.body
  // `contentText` doesn't match the content here. "lighthouse" must be found again all the same.
  const body = { content: begun, contentText: 'x', version }
  // An outdated version is refused and must store nothing, so the next save still succeeds with
  // the current one.
  expect((await admin.ask(`/notes/${id}`, { method: 'PUT', body: { ...body, version: version - 1 } })).status).toBe(409)
  expect((await admin.ask<Note>(`/notes/${id}`, { method: 'PUT', body })).body.content === begun).toBe(true)
  expect(await readDerivedData()).toEqual({ files: 1, links: 1, words: [1, 0] })
  const history = `/shares/note/${id}/versions`
  const { versions } = (await admin.ask<{ versions: NoteVersion[] }>(history)).body
  const first = await admin.ask<NoteVersion>(`${history}/${versions.at(-1)?.id}`)
  expect(first.body.content === begun).toBe(true)
  db.close()
})
