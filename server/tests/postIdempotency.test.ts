/*
 * Runs the request cases from the `posts` tables against one test server and watches their effect
 * through a database connection of its own. Each case is built by its function, sent several times
 * with the same key, and judged by the text of the answers and, where it names a table, by the
 * number of rows. The tests share users and data, so a count is compared with one read shortly
 * before, not with a fixed number.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { openDatabase } from '../data/db'
import { defaultAdminPassword } from '../services'
import type { Database } from '../types'
import { importPosts } from './posts/imports'
import { notePosts } from './posts/notes'
import { planningPosts } from './posts/planning'
import type { Post, PostCase, Posts, TestPeople } from './posts/post'
import { settingPosts } from './posts/settings'
import { sharingPosts } from './posts/sharing'
import { listRoutes } from './testRoutes'
import { startTestServer, type TestServer } from './testServer'

/*
 * A POST request repeated after a lost answer, or during the first attempt, must have one effect and the same answer. New
 * routes have to be listed here, or state why repeating them is harmless.
 */

const posts: Posts = { ...notePosts, ...planningPosts, ...sharingPosts, ...importPosts, ...settingPosts }
const wishes = Object.entries(posts).filter((entry): entry is [string, Post] => typeof entry[1] === 'function')

let server: TestServer
let db: Database
let people: TestPeople

beforeAll(async () => {
  server = await startTestServer()
  db = openDatabase(server.dataFolder)
  const admin = await server.signIn()
  const sudo = { method: 'POST', body: { password: defaultAdminPassword } }
  const { sudoToken } = (await admin.ask<{ sudoToken: string }>('/auth/sudo', sudo)).body
  const headers = { 'X-Sudo-Token': sudoToken }
  people = {
    server,
    ann: await server.register('ann'),
    ben: await server.register('ben'),
    admin: {
      ...admin,
      // `ask` below sends through `fetch`, so the token has to be added here. It is spread last
      // and wins over a header of the same name in `init`.
      fetch: (path, init) => admin.fetch(path, { ...init, headers: { ...init?.headers, ...headers } }),
    },
  }
})
afterAll(async () => {
  db.close()
  await server.close()
})

async function ask({ client = people.ann, path, headers }: PostCase, key: string, body: object): Promise<string> {
  // For a form, `fetch` must write the Content-Type itself, since it names the boundary between
  // the parts. The boundary is chosen anew for each request, so repeated forms can differ in their
  // raw bytes.
  const isForm = body instanceof FormData
  const answer = await client.fetch(`/api${path}`, {
    method: 'POST',
    headers: { 'X-Request-Key': key, ...(!isForm && { 'Content-Type': 'application/json' }), ...headers },
    body: isForm ? body : JSON.stringify(body),
  })
  const text = await answer.text()
  expect(answer.status, text).toBe(200)
  return text
}

/** For work that goes on after its answer. */
async function waitForEnd({ client = people.ann }: PostCase, answer: string): Promise<void> {
  const { job } = JSON.parse(answer) as { job?: { id: string } }
  if (!job) return
  await vi.waitFor(async () => expect((await client.ask(`/jobs/${job.id}`)).body.job).toBeUndefined(), 30_000)
}

/**
 * `place` is pasted into the SQL, so it can carry a `WHERE` clause as well as a table name.
 */
const countOf = (place: string) => db.prepare(`SELECT COUNT(*) FROM ${place}`).pluck().get() as number

it('lists every POST route', () => {
  const routes = listRoutes(server.app)
    .filter(({ method }) => method === 'POST')
    .map(({ pattern }) => `POST ${pattern.replace('/api', '')}`)
  const named = Object.keys(posts)
  // Both lists are compared at once, so one failure shows new routes without an entry and entries
  // without a route.
  expect({
    unnamed: routes.filter((route) => !posts[route]),
    gone: named.filter((name) => !routes.includes(name)),
  }).toEqual({ unnamed: [], gone: [] })
})

it.each(wishes)('%s is done once for each key and body', async (_, begin) => {
  for (const wish of [await begin(people)].flat()) {
    // Read after `begin`, so that rows made in preparation don't count.
    const before = wish.adds ? countOf(wish.adds) : 0
    const key = randomUUID()
    // Neither request waits for the other, which tests a repetition during the first attempt. The
    // next one comes after the answer.
    const [first, beside] = await Promise.all([ask(wish, key, wish.body), ask(wish, key, wish.body)])
    expect(beside).toBe(first)
    expect(await ask(wish, key, wish.body)).toBe(first)
    // A job may add its row after the answer, so counting has to wait. With 5 rows before, three
    // equal requests must leave 6, and the other body under the same key makes 7.
    await waitForEnd(wish, first)
    if (wish.adds) expect(countOf(wish.adds)).toBe(before + 1)
    if (wish.other) await waitForEnd(wish, await ask(wish, key, wish.other))
    if (wish.adds && wish.other) expect(countOf(wish.adds)).toBe(before + 2)
  }
})

it('creates no second folder if the first was opened, renamed or deleted before the request is repeated', async () => {
  for (const change of [{ body: { isExpanded: true } }, { body: { title: 'Journeys' } }, { method: 'DELETE' }]) {
    const [key, id] = [randomUUID(), randomUUID()]
    const post = { path: '/knowledge-tree/nodes', body: { nodeType: 'folder', title: 'Travel', id } }
    await ask(post, key, post.body)
    await people.ann.ask(`/knowledge-tree/nodes/notebook:${id}`, { method: 'PATCH', ...change })
    // Counted after the change: a deleted folder is already left out here, and the repetition must
    // not bring it back.
    const before = countOf('notebooks WHERE isDeleted = 0')
    expect(JSON.parse(await ask(post, key, post.body))).toMatchObject({ resourceId: id })
    expect(countOf('notebooks WHERE isDeleted = 0')).toBe(before)
  }
})
