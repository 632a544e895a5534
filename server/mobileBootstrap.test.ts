/*
 * Checks that the mobile bootstrap route gives the same data as the separate list routes, and that
 * `selectBootstrapNotes` filters and sorts this one answer as `/notes` does on the server. Both
 * tests share one server and the account `vera`, so what the first creates is still there in the
 * second. The second therefore works in a workspace of its own.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { selectBootstrapNotes } from '@/api/bootstrapNotes'
import type { MobileBootstrap, Note, Notebook, NoteListItem, Tag } from '@/api/records'
import { startTestServer, type Visitor } from './testServer'

let server: Awaited<ReturnType<typeof startTestServer>>
let vera: Visitor
beforeAll(async () => {
  server = await startTestServer()
  vera = await server.register('vera')
})
afterAll(() => server.close())

const headers = { 'X-Time-Zone': Intl.DateTimeFormat().resolvedOptions().timeZone }
const post = async <T>(path: string, body: object) => (await vera.ask<T>(path, { method: 'POST', body })).body
const record = async (query = '') =>
  (await vera.ask<MobileBootstrap>(`/user-preferences/mobile-bootstrap${query}`, { headers })).body

it('gives in one answer what the routes of the lists give, and its notes as any list asks for them', async () => {
  const desk = await post<Notebook>('/notebooks', { name: 'Desk' })
  const drawer = await post<Notebook>('/notebooks', { name: 'Drawer', parentId: desk.id })
  // Chosen for the edge cases of sorting and filtering: titles differ only in case or begin with
  // an umlaut, emoji or full-width bracket, and two notes have the same time. The first two lie on
  // different days in UTC, but at UTC+1 both fall on 2 March, so the date filters depend on the
  // time zone in `headers`.
  const notes: Partial<Note>[] = [
    { title: 'pears', notebookId: desk.id, updatedAt: '2024-03-01 23:30:00' },
    { title: 'Apples', notebookId: desk.id, isPinned: 1, updatedAt: '2024-03-02 00:30:00' },
    { title: 'Ärger', notebookId: drawer.id, isFavorite: 1, updatedAt: '2024-03-02 12:00:00' },
    { title: '🍋 lemons', updatedAt: '2024-03-03 12:00:00' },
    { title: '（括号）', isFavorite: 1, updatedAt: '2024-03-03 12:00:00' },
    { title: 'apples', updatedAt: '2024-03-04 12:00:00' },
  ]
  for (const note of notes) await post('/notes', { content: '', ...note })
  const thrown = await post<Note>('/notes', { title: 'Thrown away' })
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

  // This note was posted without a notebook, so the id of the one it got is known only from the
  // answer.
  const loose = told.notes.find(({ title }) => title === 'apples')?.notebookId
  for (const query of [
    '',
    'sortBy=title',
    'sortBy=title&sortOrder=asc',
    'sortBy=updatedAt&sortOrder=desc',
    'sortBy=createdAt&sortOrder=asc',
    'sortBy=manual&sortOrder=asc',
    `notebookId=${desk.id}`,
    `notebookId=${loose}&sortBy=title&sortOrder=asc`,
    'isFavorite=1&isTrashed=0',
    'dateFrom=2024-03-02&dateTo=2024-03-02',
    'dateFrom=2024-03-03',
  ]) {
    const titles = (notes: NoteListItem[] | undefined) => notes?.map(({ title }) => title)
    const { body } = await vera.ask<NoteListItem[]>(`/notes?${query}`, { headers })
    // The query is passed as the message, so a failure names the case of the loop.
    expect(titles(selectBootstrapNotes(told, new URLSearchParams(query))), query).toEqual(titles(body))
  }
  // `undefined` differs from an empty list, which would claim that no note matches.
  for (const query of ['isTrashed=1', 'notebookId=of-somebody-else', 'dateFrom=yesterday']) {
    expect(selectBootstrapNotes(told, new URLSearchParams(query))).toBeUndefined()
  }
})

it('keeps the spaces of others closed', async () => {
  const team = await post<{ id: string }>('/workspaces', { name: 'Team' })
  expect(await record(`?workspaceId=${team.id}`)).toMatchObject({ workspaceId: team.id, notes: [] })
  const linus = await server.register('linus')
  expect((await linus.ask(`/user-preferences/mobile-bootstrap?workspaceId=${team.id}`)).status).toBe(403)
})
