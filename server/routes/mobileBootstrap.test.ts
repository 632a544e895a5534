/*
 * Compares the combined start-up answer for mobile clients with the routes it bundles. The first
 * test fills the account with a folder, notes, a tag and a preference, then expects each part to
 * equal the answer of its own route. The second checks access to workspaces.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { MobileBootstrap, Note, Notebook, Tag } from '@/api/records'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let vera: TestClient
beforeAll(async () => {
  server = await startTestServer()
  vera = await server.register('vera')
})
afterAll(() => server.close())

/**
 * Sent with the combined request and the single ones alike, so that values depending on the time
 * zone can't differ.
 */
const headers = { 'X-Time-Zone': Intl.DateTimeFormat().resolvedOptions().timeZone }
const post = async <T>(path: string, body: object) => (await vera.ask<T>(path, { method: 'POST', body })).body
const record = async (query = '') =>
  (await vera.ask<MobileBootstrap>(`/user-preferences/mobile-bootstrap${query}`, { headers })).body

it('returns the same data as the separate list routes', async () => {
  const desk = await post<Notebook>('/notebooks', { name: 'Desk' })
  await post('/notes', { title: 'Apples', notebookId: desk.id })
  const thrown = await post<Note>('/notes', { title: 'Thrown away' })
  // Puts one note in the trash, so the comparison also covers how trashed notes are treated.
  await vera.ask(`/notes/${thrown.id}`, { method: 'PUT', body: { isTrashed: 1 } })
  await post<Tag>('/tags', { name: 'green' })
  await vera.ask('/user-preferences', { method: 'PUT', body: { enableNoteTabs: true } })

  const told = await record()
  const list = async (path: string) => (await vera.ask(path, { headers })).body
  expect(told).toEqual({
    schemaVersion: 1,
    workspaceId: 'personal',
    notes: await list('/notes'),
    notebooks: await list('/notebooks'),
    tags: await list('/tags'),
    sharedNoteIds: await list('/shares/status/batch'),
    sharedNotebooks: await list('/notebooks/shared-with-me'),
    preferences: await list('/user-preferences'),
  })
  // Turning the notes off must empty that list alone and leave the rest as before.
  expect(await record('?notes=0')).toEqual({ ...told, notes: [] })
})

it('rejects spaces of other users', async () => {
  const team = await post<{ id: string }>('/workspaces', { name: 'Team' })
  // The owner gets an answer for the new workspace, whose notes don't include those from the
  // personal space.
  expect(await record(`?workspaceId=${team.id}`)).toMatchObject({ workspaceId: team.id, notes: [] })
  const linus = await server.register('linus')
  expect((await linus.ask(`/user-preferences/mobile-bootstrap?workspaceId=${team.id}`)).status).toBe(403)
})
