/*
 * Checks the limits on JSON from clients at two levels. The first tests call the parser and its
 * meter directly, with texts just inside or far beyond the limits. The last one sends oversized
 * documents to a running server, whose single registered client lives from `beforeAll` to
 * `afterAll`.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note } from '@/api/records'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import { createJsonMeter, parseJson } from './json'

/**
 * Far over the limit of 1,000,000, since brackets and commas both count: 1 + 1,000,001 + 1,000,000
 * = 2,000,002.
 */
const many = `[${'{},'.repeat(1_000_000)}{}]`

it.each([
  ['a record', '{"a":[1,{"b":"}"}]}', { a: [1, { b: '}' }] }],
  ['brackets in a text', JSON.stringify(`\\"${'{['.repeat(1_000_000)}`), `\\"${'{['.repeat(1_000_000)}`],
  ['no JSON', '{"a":', undefined],
  ['too many values', many, undefined],
  ['too many levels', '['.repeat(3000) + ']'.repeat(3000), undefined],
])('parses or refuses %s', (_, text, value) => {
  expect(parseJson(text)).toEqual(value)
  expect(parseJson(Buffer.from(text))).toEqual(value)
})

it('counts values correctly wherever the text is divided', () => {
  // Counts 4 values: `{`, `[` and two commas. The escaped quote must not end the key, or its `{[,`
  // would count too. A cut between backslash and quote shows that the meter keeps its state across
  // pieces.
  const text = Buffer.from('{"a\\"{[,":[1,2,3]}')
  for (let cut = 0; cut <= text.length; cut += 1) {
    const fits = (most: number) => {
      const meter = createJsonMeter(most)
      return meter.fits(text.subarray(0, cut)) && meter.fits(text.subarray(cut))
    }
    expect([fits(4), fits(3)], `cut at ${cut}`).toEqual([true, false])
  }
})

let server: TestServer
let ann: TestClient

beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
})
afterAll(() => server.close())

it('limits JSON within a text field like a whole body', async () => {
  // Sent as a string, so its brackets don't count as values of the request body. The text needs a
  // measurement of its own.
  const content = `{"type":"doc","content":${many}}`
  const { body: note } = await ann.ask<Note>('/notes', { method: 'POST', body: { title: 'Plan' } })
  const ask = async (method: string, path: string, body: object) => (await ann.ask(path, { method, body })).status
  expect([
    await ask('POST', '/notes', { title: 'Flood', content }),
    await ask('PUT', `/notes/${note.id}`, { content, version: note.version }),
    await ask('POST', '/mindmaps', { title: 'Flood', data: `{"root":{"children":${many}}}` }),
  ]).toEqual([413, 413, 400])
  // The refused PUT must not have raised the version.
  expect((await ann.ask<Note>(`/notes/${note.id}`)).body).toMatchObject({ title: 'Plan', version: note.version })
})
