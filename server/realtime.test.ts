/*
 * Checks what open connections are told, with several accounts on one shared server. Each test
 * registers accounts of its own, so connections and events of one don't count in another. Where
 * something must not arrive, a ping is sent and its pong awaited first, which gives earlier
 * messages the time to come in.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { PresenceUser } from '@/api/realtime'
import type { MindMap, Note } from '@/api/records'
import { startTestServer, type TestClient, type TestServer } from './tests/testServer'

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

it('allows fifty connections per account without affecting others', async () => {
  const ann = await server.register('ann')
  const windows = await Promise.all(Array.from({ length: 50 }, () => ann.listen()))
  await expect(ann.listen()).rejects.toThrow('refused')
  await (await server.register('ben')).listen()
  windows[0]?.close()
  // The server may notice the closed window a little later, so connecting is tried repeatedly. A
  // refusal becomes false, as a rejection would say nothing about the state being polled.
  await expect.poll(() => ann.listen().then(Boolean, () => false)).toBe(true)
})

it('answers pings', async () => {
  const page = await (await server.register('ping')).listen()
  page.send({ type: 'ping' })
  await page.next('pong')
})

it('reports presence at most five times a second, and finally the current state', async () => {
  const cora = await server.register('cora')
  const { id: noteId } = (await cora.ask<Note>('/notes', { method: 'POST', body: { title: 'Shared' } })).body
  const [reader, writer] = [await cora.listen(), await cora.listen()]
  reader.send({ type: 'subscribe', room: `note:${noteId}` })
  const begun = performance.now()
  // 101 changes, from 0 to 100: the last number is even, so the state that must be reported in the
  // end is `editing: true`.
  for (let change = 0; change < 101; change += 1) writer.send({ type: 'presence', noteId, editing: change % 2 === 0 })
  writer.send({ type: 'ping' })
  await writer.next('pong')
  // Sent after the writer's pong. A report with two users is therefore later than the writer's
  // changes and must show their final state.
  reader.send({ type: 'presence', noteId, editing: false })
  let count = 0
  let users: PresenceUser[] = []
  for (; users.length < 2; count += 1) ({ users = [] } = await reader.next('presence'))
  // One report per 200 milliseconds, plus a small allowance: after one second, `count` must be
  // below 8. The time is measured because the machine's speed decides how long the exchange takes.
  expect(count).toBeLessThan(3 + (performance.now() - begun) / 200)
  expect(users).toContainEqual(expect.objectContaining({ connectionId: writer.connectionId, editing: true }))
})

// Emil joins the workspace as a viewer and is told of changes in it. Finn isn't a member and must
// hear nothing.
it('reports changes of mind maps and moments only to permitted users, without their content', async () => {
  const [dora, emil, stranger] = [
    await server.register('dora'),
    await server.register('emil'),
    await server.register('finn'),
  ]
  const post = async <T>(visitor: TestClient, path: string, body: object) =>
    (await visitor.ask<T>(path, { method: 'POST', body })).body
  const { id: workspaceId } = await post<{ id: string }>(dora, '/workspaces', { name: 'Garden' })
  const { code } = await post<{ code: string }>(dora, `/workspaces/${workspaceId}/invites`, { role: 'viewer' })
  await post(emil, '/workspaces/join', { code })
  const [reader, outside] = [await emil.listen(), await stranger.listen()]

  const map = await post<MindMap>(dora, `/mindmaps?workspaceId=${workspaceId}`, { title: 'Beds' })
  expect(await reader.next('mindmaps:changed')).toMatchObject({ workspaceId })
  const data = JSON.stringify({
    root: { id: 'root', text: 'Beds', children: [{ id: 'a', text: 'Beans', children: [] }] },
  })
  await dora.ask(`/mindmaps/${map.id}`, { method: 'PUT', body: { data, version: 1 } })
  const told = await reader.next('mindmap:updated')
  expect(told).toMatchObject({ mindMapId: map.id, version: 2 })
  expect(JSON.stringify(told)).not.toContain('Beans')
  await dora.ask(`/mindmaps/${map.id}`, { method: 'DELETE' })
  await reader.next('mindmaps:changed')
  await post(dora, `/diary?workspaceId=${workspaceId}`, { contentText: 'The first beans' })
  expect(await reader.next('moments:changed')).toMatchObject({ workspaceId })
  // Without a `workspaceId`, these two belong to Dora alone, so not even Emil may be told.
  await post(dora, '/mindmaps', { title: 'Her own' })
  await post(dora, '/diary', { contentText: 'Her own' })
  // Both windows must have caught up before their queues are compared with an empty list;
  // otherwise a late event would go unnoticed.
  for (const window of [reader, outside]) {
    window.send({ type: 'ping' })
    await window.next('pong')
  }
  expect(reader.waiting()).toEqual([])
  expect(outside.waiting()).toEqual([])
})
