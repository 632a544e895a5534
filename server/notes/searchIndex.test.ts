/*
 * Checks search from request to result list, with notes that the tests create on a test server
 * over HTTP. One server serves the whole run and notes stay in its database, so each test searches
 * for words of its own. The first test also opens that database directly, to replace an index
 * entry and have `indexPendingNotes` repair it.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, SearchHit } from '@/api/records'
import { openDatabase } from '../data/db'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import { indexPendingNotes } from './searchIndex'

let server: TestServer
let admin: TestClient

beforeAll(async () => {
  server = await startTestServer()
  admin = await server.signIn()
})
afterAll(() => server.close())

it('indexes notes again that a migration has marked', async () => {
  // `%23` is an encoded `#`; a plain one would begin the URL's fragment and leave only "C" as the
  // query.
  const find = async () => (await admin.ask<SearchHit[]>('/search?q=C%23')).body.map(({ title }) => title)
  const body = { title: 'C# at last', content: '', contentFormat: 'markdown' }
  const { id } = (await admin.ask<Note>('/notes', { method: 'POST', body })).body
  const db = openDatabase(server.dataFolder)
  const number = db.prepare('SELECT rowid FROM note_search_ids WHERE noteId = ?').pluck().get(id)
  // This entry lacks the extra word that `toIndexedText` makes of `#`, so a search for "C#" must
  // miss the note until it is indexed again.
  db.prepare("INSERT OR REPLACE INTO note_search (rowid, title, body) VALUES (?, 'C at last', '')").run(number)
  expect(await find()).toEqual([])
  db.prepare('INSERT INTO notes_to_index VALUES (?)').run(id)
  await indexPendingNotes(db)
  expect(await find()).toEqual(['C# at last'])
  expect(db.prepare('SELECT * FROM notes_to_index').all()).toEqual([])
  db.close()
})

it('finds the last word of a long note with very many pictures', async () => {
  // Each file URL has seven slashes and hyphens, and `toIndexedText` puts two spaces around each:
  // 80,000 × 14 = 1.12 million, above `maxWords`. With the URLs left in, the last word would not
  // be reached.
  const pictures = Array.from({ length: 80_000 }, () => `![](/api/attachments/${randomUUID()})`).join('\n')
  const body = { title: 'Album', content: `${pictures}\n\nlighthouse`, contentFormat: 'markdown' }
  await admin.ask<Note>('/notes', { method: 'POST', body })
  const { body: hits } = await admin.ask<SearchHit[]>('/search?q=lighthouse')
  expect(hits.map(({ title }) => title)).toEqual(['Album'])
})

it('ranks equal titles first, then titles that start with the query, then titles that contain it', async () => {
  const add = (title: string, content: string) =>
    admin.ask<Note>('/notes', { method: 'POST', body: { title, content, contentFormat: 'markdown' } })
  // More notes than the 200 results, all repeating the query in their text, compete with the title
  // matches.
  const mentions = Array.from({ length: 230 }, (_, at) => add(`Day ${at}`, 'Garden gate, garden gate'))
  await Promise.all(mentions)
  await add('Links to Garden gate', 'Garden gate, garden gate, garden gate')
  await add('Garden gate and fence', 'Garden gate, garden gate')
  // By its text alone, such a long note would rank last.
  await add('Gárden Gate', 'Hinges and a latch. '.repeat(5000))
  await add('花园 手册', '门')
  await add('链接', '花园 手册 花园 手册 花园 手册')
  const find = async (query: string) =>
    (await admin.ask<SearchHit[]>(`/search?q=${encodeURIComponent(query)}`)).body.map(({ title }) => title)
  const found = await find('garden gate')
  expect(found.slice(0, 3)).toEqual(['Gárden Gate', 'Garden gate and fence', 'Links to Garden gate'])
  expect(new Set(found).size).toBe(200)
  expect(await find('花园 手册')).toEqual(['花园 手册', '链接'])
})
