/*
 * Combines the forms described for each area into one table, keyed by method and route, and runs
 * each form twice against a shared server. A form's `setUp` provides the path, the common base,
 * both changes and the expected result. Another test compares the table with the server's actual
 * routes.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { defaultAdminPassword } from '../services'
import { mapSaves } from './saves/maps'
import { momentSaves } from './saves/moments'
import { noteSaves } from './saves/notes'
import { planningSaves } from './saves/planning'
import type { Save, Saves } from './saves/save'
import { settingSaves } from './saves/settings'
import { sharingSaves } from './saves/sharing'
import { taskSaves } from './saves/tasks'
import { listRoutes } from './testRoutes'
import { startTestServer, type TestClient, type TestServer } from './testServer'

/*
 * Two people have the same form open and change different fields: both changes are kept, in either order. New routes have
 * to be listed here, or state why they can't overwrite anything.
 */

const saves: Saves = {
  ...noteSaves,
  ...sharingSaves,
  ...momentSaves,
  ...planningSaves,
  ...taskSaves,
  ...mapSaves,
  ...settingSaves,
}
/**
 * Entries that only state a reason have nothing to run. The list is built while loading, because
 * `describe.each` needs it before `beforeAll` has run.
 */
const forms = Object.entries(saves).filter((entry): entry is [string, Save] => typeof entry[1] === 'object')

let server: TestServer
let people: Record<'ann' | 'ben' | 'admin', TestClient>

beforeAll(async () => {
  server = await startTestServer()
  const admin = await server.signIn()
  const { body } = await admin.ask<{ sudoToken: string }>('/auth/sudo', {
    method: 'POST',
    body: { password: defaultAdminPassword },
  })
  const sudo = { 'x-sudo-token': body.sudoToken }
  people = {
    ann: await server.register('ann'),
    ben: await server.register('ben'),
    admin: { ...admin, ask: (path, options) => admin.ask(path, { ...options, headers: sudo }) },
  }
})
afterAll(() => server.close())

it('lists every route that changes data', () => {
  const routes = listRoutes(server.app)
    .filter(({ method }) => method === 'PUT' || method === 'PATCH')
    .map(({ method, pattern }) => `${method} ${pattern.replace('/api', '')}`)
  // An empty reason counts as missing too.
  expect(routes.filter((route) => !saves[route])).toEqual([])
})

describe.each(forms)('%s', (route, { clientFunction, setUp }) => {
  it.each(['mine', 'theirs'] as const)(`keeps both changes of ${clientFunction}, first saved: %s`, async (first) => {
    // Called anew for each order, so the second run doesn't start from the merged result of the
    // first.
    const form = await setUp({ ...people, server })
    const visitor = form.client ?? people.ann
    for (const whose of first === 'mine' ? (['mine', 'theirs'] as const) : (['theirs', 'mine'] as const)) {
      const method = route.split(' ')[0]
      // Both requests send the same base, so the second is outdated when it arrives and must still
      // succeed.
      const answer = await visitor.ask(form.path, { method, body: { ...form[whose], base: form.base } })
      expect(answer.status, JSON.stringify(answer.body)).toBe(200)
    }
    // The same result is expected for both orders.
    expect(await form.read()).toMatchObject(form.merged)
  })
})
