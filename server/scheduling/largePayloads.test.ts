/*
 * Checks against a running test server that slow or huge request bodies neither block other
 * clients nor damage long notes. Both tests share one server and the account ann.
 */
import { connect } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note } from '@/api/records'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let ann: TestClient
beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
})
afterAll(() => server.close())

const text = 'All work and no play. '
const noteOf = (length: number) => {
  // repeat drops the fraction, so lengths are approximate: 1000 / 22 gives 45 repetitions, or 990
  // characters.
  const content = text.repeat(length / text.length)
  return { title: 'Play', content, contentText: content, contentFormat: 'markdown' }
}

/** Announces much, and sends next to nothing of it. */
function sendSlowly(path: string, length: number, token = ''): () => void {
  // A raw socket, because the request must announce a length that it never delivers.
  const line = connect(Number(new URL(server.url).port), '127.0.0.1')
  line.on('error', () => {}) // refused, or ended below
  line.write(
    `POST /api${path} HTTP/1.1\r\nHost: x\r\nContent-Type: application/json\r\nContent-Length: ${length}\r\n` +
      `${token && `Authorization: Bearer ${token}\r\n`}\r\n{"title":"`,
  )
  // About 5,000 bytes a second, so even the 30 MiB body would take well over an hour.
  const timer = setInterval(() => line.write('x'.repeat(500)), 100)
  return () => {
    clearInterval(timer)
    line.destroy()
  }
}

it('saves a note at once while other clients send large bodies slowly', async () => {
  const ben = await server.register('ben')
  const { body: note } = await ben.ask<Note>('/notes', { method: 'POST', body: noteOf(1000) })
  const { body: link } = await ben.ask('/shares', { method: 'POST', body: { noteId: note.id, permission: 'edit' } })
  // Six uploads with ben's token alternate with six anonymous ones through the share link, so both
  // ways in are kept busy.
  const ends = Array.from({ length: 12 }, (_, index) =>
    index % 2
      ? sendSlowly('/notes', 100 * 2 ** 20, ben.token)
      : sendSlowly(`/shared/${link.shareToken}/comments`, 30 * 2 ** 20),
  )
  // Gives the slow requests time to reach the server before the measurement starts.
  await sleep(300)
  const begun = performance.now()
  expect((await ann.ask('/notes', { method: 'POST', body: noteOf(100_000) })).status).toBe(200)
  expect((await ann.ask('/notes', { method: 'POST', body: noteOf(3_000_000) })).status).toBe(200)
  expect(performance.now() - begun).toBeLessThan(8000)
  for (const end of ends) end()
})

it('spools long texts without changing them, and refuses those above the limit', async () => {
  const { body: note } = await ann.ask<Note>('/notes', { method: 'POST', body: noteOf(5_000_000) })
  const asked = await Promise.all(Array.from({ length: 4 }, () => ann.ask<Note>(`/notes/${note.id}`)))
  // Comparing to a boolean keeps a failure from printing millions of characters.
  for (const { body } of asked) expect(body.content === noteOf(5_000_000).content).toBe(true)
  const long = await ann.ask('/tags', { method: 'POST', body: { name: 'x'.repeat(40 * 2 ** 20) } })
  expect(long.status).toBe(413)
  // The refusal must leave the server able to answer the same client.
  expect((await ann.ask('/tags')).status).toBe(200)
})
