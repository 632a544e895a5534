import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestServer, type TestServer, type Visitor } from './testServer'

let server: TestServer
let writer: Visitor
beforeAll(async () => {
  server = await startTestServer()
  writer = await server.register('writer')
})
afterAll(() => server.close())

type Answer = Record<string, unknown>

async function ask<T = Answer>(method: string, path: string, body?: object): Promise<T> {
  const answer = await writer.ask<T>(path, { method, body })
  expect(answer.status, JSON.stringify(answer.body)).toBe(200)
  return answer.body
}

const [base, first, second] = ['Buy milk', 'Buy milk and bread', 'Buy milk and bread today']
const origin = { descriptionBase: base, descriptionWriter: 'field' }

/** Each room: something that says `base`, how it is written in, and how it is read. */
it.each<[string, string, object, (text: string, step: string) => [method: string, path: string, body: object], string]>(
  [
    ['a task’s title', '/tasks', { title: base }, (title, titleStep) => ['PUT', '', { title, titleStep }], 'title'],
    [
      'a description',
      '/tasks',
      { title: 'Shop', description: base },
      (description, descriptionStep) => ['PUT', '', { description, descriptionStep, ...origin }],
      'description',
    ],
    ['a habit', '/habits', { title: base }, (title, titleStep) => ['PUT', '', { title, titleStep }], 'title'],
    [
      'a habit’s note',
      '/habits',
      { title: 'Shop' },
      (note, step) => ['POST', '/checkins', { note, step, status: 'success', checkinDate: '2026-01-05' }],
      'note',
    ],
    [
      'a moment',
      '/diary',
      { contentText: base },
      (contentText, step) => ['PUT', '', { contentText, step, mood: '', media: [] }],
      'contentText',
    ],
    ['a map’s title', '/mindmaps', { title: base }, (title, titleStep) => ['PUT', '', { title, titleStep }], 'title'],
  ],
)('%s keeps its words when an earlier request arrives last, or a second time', async (_, room, made, change, field) => {
  const { id } = await ask('POST', room, made)
  async function write(text: string, step: string): Promise<unknown> {
    const [method, path, body] = change(text, step)
    const answer = await ask<Answer & { task?: Answer }>(method, `${room}/${id}${path}`, body)
    return (answer.task ?? answer)[field]
  }
  expect(await write(second, 'phone 2')).toBe(second)
  expect(await write(first, 'phone 1')).toBe(second)
  // Somebody else has gone on since.
  const others = `${second}, says Ann`
  expect(await write(others, 'laptop 1')).toBe(others)
  expect(await write(second, 'phone 2')).toBe(others)
  expect(await write(`${others} and Bob`, 'phone 3')).toContain('and Bob')
})
