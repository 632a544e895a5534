/*
 * Sends saves and creations to a running server late, twice or from several windows, and checks
 * which text survives. Tables of routes run the same scenario for tasks, habits, moments and maps,
 * first with competing write stamps, then with a common base to merge from. The last two tests
 * repeat creations, of comments and of moments. One server and one registered user serve all
 * tests, so each test creates its own records and finds them by id or by text.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let writer: TestClient
beforeAll(async () => {
  server = await startTestServer()
  writer = await server.register('writer')
})
afterAll(() => server.close())

type Answer = Record<string, unknown>

/**
 * Fails the test on any status but 200 and shows the response body. Tests that need another sender
 * or headers call the client directly instead.
 */
async function ask<T = Answer>(method: string, path: string, body?: object): Promise<T> {
  const answer = await writer.ask<T>(path, { method, body })
  expect(answer.status, JSON.stringify(answer.body)).toBe(200)
  return answer.body
}

/**
 * Each text extends the one before, so a stale write would visibly shorten the stored text.
 */
const [base, first, second] = ['Buy milk', 'Buy milk and bread', 'Buy milk and bread today']
const origin = { descriptionBase: base, descriptionWriter: 'field' }

/** Name, path, creation with the text `base`, request that changes the text, field in its response. */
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
)('%s keeps its text when an older request arrives last or twice', async (_, route, made, change, field) => {
  const { id } = await ask('POST', route, made)
  async function write(text: string, step: string): Promise<unknown> {
    // Some routes wrap the record in `task`, others return it directly, so the field is read from
    // whichever is there.
    const [method, path, body] = change(text, step)
    const answer = await ask<Answer & { task?: Answer }>(method, `${route}/${id}${path}`, body)
    return (answer.task ?? answer)[field]
  }
  expect(await write(second, 'phone 2')).toBe(second)
  // Stamp 1 is below the 2 already stored for `phone`, so the text is dropped. The request still
  // succeeds and answers with the stored text.
  expect(await write(first, 'phone 1')).toBe(second)
  // Another user has continued the text.
  const others = `${second}, says Ann`
  // Stamps are compared per device: `laptop 1` counts as new although `phone` has reached 2.
  expect(await write(others, 'laptop 1')).toBe(others)
  // An exact repetition. A stamp must be greater than the stored one, not equal, or this retry
  // would undo the other user's text.
  expect(await write(second, 'phone 2')).toBe(others)
  // The next stamp of the same device is accepted again, so the refusals before haven't blocked
  // it.
  expect(await write(`${others} and Bob`, 'phone 3')).toContain('and Bob')
})

/** A delayed request of one window arrives after a newer one of another window on the same device. */
it.each<[string, string, object, string, (text: string) => [method: string, path: string, body: object], string]>([
  ['a task’s title', '/tasks', {}, 'title', (title) => ['PUT', '', { title }], 'titleStep'],
  ['a description', '/tasks', { title: 'Shop' }, 'description', (text) => ['PUT', '', { description: text }], 'step'],
  ['a habit', '/habits', {}, 'title', (title) => ['PUT', '', { title }], 'titleStep'],
  ['a moment', '/diary', {}, 'contentText', (contentText) => ['PUT', '', { contentText }], 'step'],
  ['a map’s title', '/mindmaps', {}, 'title', (title) => ['PUT', '', { title }], 'titleStep'],
])('%s merges the changes of two windows in any order', async (_, route, made, field, change, step) => {
  const { id } = await ask('POST', route, { ...made, [field]: base })
  async function write(text: string, window: string, at: number): Promise<unknown> {
    const [method, path, body] = change(text)
    // Both windows start from the same `base` and share the device `laptop`, but differ in
    // `writer`. That gives each window its own sequence of stamps for a merged text.
    const origin = { base: { [field]: base }, writer: window, [step]: `laptop ${at}` }
    const answer = await ask<Answer & { task?: Answer }>(method, `${route}/${id}${path}`, { ...body, ...origin })
    return (answer.task ?? answer)[field]
  }
  // The higher stamp arrives first. With one sequence for the whole device, the following write
  // with stamp 1 would be dropped and "Please" lost.
  await write(`${base} today`, 'second', 2)
  // Both changes to "Buy milk" survive: "today" from the stored text, "Please" from this request.
  expect(await write(`Please ${base}`, 'first', 1)).toBe(`Please ${base} today`)
})

it('creates a comment once, however often it is sent by users, guests or visitors of a publication', async () => {
  const notebook = await ask('POST', '/notebooks', { name: 'Garden' })
  const note = await ask('POST', '/notes', { title: 'Pond', content: 'Deep', notebookId: notebook.id })
  const { shareToken } = await ask('POST', '/shares', { noteId: note.id, permission: 'comment' })
  const publication = { accessMode: 'public', permission: 'comment', allowComment: true }
  const { token } = await ask('PUT', `/notebooks/${notebook.id}/publication`, publication)
  const guest = server.visitor()
  const headers = { 'X-Share-Session': 'session-of-a-guest' }
  await guest.ask(`/shared/${shareToken}/content`, { headers })
  // Three ways to the same note: as its owner, through the share link and through the published
  // notebook. The first is used by the signed-in user, the others by the guest.
  const paths = [
    `/shares/note/${note.id}`,
    `/shared/${shareToken}`,
    `/shared/notebook-public/${token}/notes/${note.id}`,
  ]
  for (const [index, route] of paths.entries()) {
    // A new id for each route, because all comments belong to one note and the check below counts
    // by id.
    const id = randomUUID()
    const sender = index === 0 ? writer : guest
    // The second request is a plain retry. The third reuses the id with another text, which must
    // neither change the comment nor add one.
    for (const content of ['Cold', 'Cold', 'Cold and deep']) {
      const body = { id, content, guestName: 'Jo', nickname: 'Jo' }
      const { body: comment } = await sender.ask(`${route}/comments`, { method: 'POST', body, headers })
      expect(comment).toMatchObject({ id, content: 'Cold' })
    }
    // The responses alone wouldn't reveal a second row, so the list is read too.
    const { body: all } = await sender.ask<Answer[]>(`${route}/comments`, { headers })
    expect(all.filter((comment) => comment.id === id)).toHaveLength(1)
  }
})

it('does not restore a deleted moment that is sent again, but accepts another text', async () => {
  // `clientKey` stays the same in all requests, so only the text tells a retry from a new moment.
  const post = (contentText: string) => ask('POST', '/diary', { contentText, clientKey: 'kept' })
  const { id } = await post('Frost')
  expect(await post('Frost')).toMatchObject({ id })
  await ask('DELETE', `/diary/${id}`)
  // The retry after the deletion is answered like a success. Only the timeline shows that nothing
  // came back.
  expect(await post('Frost')).toMatchObject({ contentText: 'Frost' })
  // The pattern matches both texts of this test. The final count of 1 therefore also proves that
  // the plain "Frost" is still gone.
  const count = async () =>
    (await ask<{ items: Answer[] }>('GET', '/diary/timeline')).items.filter(({ contentText }) =>
      /^Frost/.test(String(contentText)),
    ).length
  expect(await count()).toBe(0)
  await post('Frost, and snow')
  expect(await count()).toBe(1)
})
