/*
 * Tests the import of notes through the HTTP API of a real test server. The tests share one
 * server, one admin and one database, and what a test stores stays for the later ones, so they use
 * folder names of their own or look notes up by id. Lists are posted with a helper that also
 * demands success; tests that expect a refusal ask the server directly. The last test restarts the
 * server on the same data folder and replaces the shared variables.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { openDatabase } from '../data/db'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let admin: TestClient
const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

beforeAll(async () => {
  server = await startTestServer()
  admin = await server.signIn()
})
// Reads `server` only when it runs, so it closes the instance that the last test has started.
afterAll(() => server.close())

interface Filed {
  count: number
  notebookId: string
  notes: { id: string }[]
}

/**
 * Fails the calling test on any status but 200, so the callers can use the answer without checking
 * it.
 */
async function send(body: object): Promise<Filed> {
  const { status, body: answer } = await admin.ask<Filed>('/export/import', { method: 'POST', body })
  expect(status).toBe(200)
  return answer
}

test('imports notes into their folders, in their order, with embedded pictures as files', async () => {
  const text = `![](data:image/png;base64,${dot})`
  const format = { contentFormat: 'markdown', contentText: '' }
  // The first note has an unreadable date, which must not make the import fail.
  const filed = await send({
    notes: [
      { title: 'First', content: text, ...format, notebookPath: ['Trips', 'Rome'], createdAt: 'no date' },
      { title: 'Second', content: 'b', ...format, notebookPath: ['Trips', 'Rome'], createdAt: '2020-01-02T03:04:05Z' },
    ],
  })
  // The same path in a second request must lead to the existing folder, not to another "Rome".
  const again = await send({ notes: [{ title: 'Third', content: 'c', ...format, notebookPath: ['Trips', 'Rome'] }] })
  expect(again.notebookId).toBe(filed.notebookId)
  const { body: notes } = await admin.ask<Note[]>(`/notes?notebookId=${filed.notebookId}`)
  // A later import goes before the earlier notes, while the notes of one request keep their order:
  // "Third" comes first, then "First" and "Second".
  expect(notes.map(({ title }) => title)).toEqual(['Third', 'First', 'Second'])
  expect(notes[2]?.createdAt).toBe('2020-01-02 03:04:05')
  const { body: first } = await admin.ask<Note>(`/notes/${filed.notes[0]?.id}`)
  // The pattern covers the whole content, so the embedded data must have been replaced by exactly
  // one attachment address. Otherwise `id` is undefined and the next checks fail.
  const [, id] = /^!\[\]\(\/api\/attachments\/([\w-]+)\)$/.exec(first.content) ?? []
  const picture = await admin.fetch(`/api/attachments/${id}`)
  expect(Buffer.from(await picture.arrayBuffer()).toString('base64')).toBe(dot)
  const { body: files } = await admin.ask<{ items: { id: string }[] }>(`/files?noteId=${first.id}`)
  expect(JSON.stringify(files)).toContain(id)
})

test('leaves embedded pictures in code as they are', async () => {
  // URL and DATA in the templates below both stand for this same picture. URL marks places where
  // it must become a file, DATA those in code, where it must stay as it is.
  const data = `data:image/png;base64,${dot}`
  const markdown = [
    `![](URL) \`![](DATA)\` and \`\` \`DATA\` \`\` <img src="URL">`,
    '- item\n\n    ![in the list](URL)\n\n      <img src="DATA">',
    '```html\n<img src="DATA">\n```',
    'text\n    ![no code](URL)',
    '    ![code](DATA)',
    '[![](URL)](URL)',
  ].join('\n\n')
  // Builds a text node of the rich text format, with a mark only if a type is given.
  const text = (text: string, type?: string) => ({ type: 'text', ...(type && { marks: [{ type }] }), text })
  const richText = JSON.stringify({
    type: 'doc',
    content: [
      { type: 'paragraph', content: [{ type: 'image', attrs: { src: 'URL' } }, text('"DATA"', 'code')] },
      { type: 'codeBlock', attrs: { language: null }, content: [text('<img src="DATA">')] },
      { type: 'paragraph', content: [{ type: 'image', attrs: { src: 'URL' } }] },
    ],
  })
  for (const [content, contentFormat] of [
    [markdown, 'markdown'],
    [richText, 'tiptap-json'],
  ] as const) {
    const note = { title: 'Code', content: content.replace(/URL|DATA/g, data), contentFormat, contentText: '' }
    const { notes } = await send({ notes: [note] })
    const { body: stored } = await admin.ask<Note>(`/notes/${notes[0]?.id}`)
    // Reverses the substitution: data that is still embedded becomes DATA, and attachment
    // addresses become URL. The result equals the template only if each picture was treated as its
    // marker says.
    const shortened = stored.content.replaceAll(data, 'DATA').replace(/\/api\/attachments\/[\w-]+/g, 'URL')
    expect(shortened).toBe(content)
  }
})

test('does not import notes into a folder of the same name that the user has no access to', async () => {
  const ben = await server.register('ben')
  const { body: me } = await ben.ask<{ id: string }>('/me')
  // Posts as the admin unless another client is given, and returns just the body.
  const make = async <T>(path: string, body: object, visitor = admin) =>
    (await visitor.ask<T>(path, { method: 'POST', body })).body
  const { id: workspaceId } = await make<{ id: string }>('/workspaces', { name: 'Team' })
  const { code } = await make<{ code: string }>(`/workspaces/${workspaceId}/invites`, { role: 'editor' })
  await make('/workspaces/join', { code }, ben)
  const salaries = await make<Notebook>('/notebooks', { name: 'Salaries', workspaceId })
  // Ben may edit in the workspace, but this rule takes away his access to the one folder
  // "Salaries".
  const rule = `/notebooks/${salaries.id}/permission-overrides/${me.id}`
  await admin.ask(rule, { method: 'PUT', body: { permission: 'none' } })
  const note = { title: 'Mine', content: 'a', contentFormat: 'markdown', contentText: '', notebookPath: ['Salaries'] }
  const { notes } = await make<Filed>(`/export/import?workspaceId=${workspaceId}`, { notes: [note] }, ben)
  // Ben's import succeeds, but its note must land in another folder than the one he can't open.
  // The admin then checks that "Salaries" is still empty.
  expect((await ben.ask<Note>(`/notes/${notes[0]?.id}`)).body.notebookId).not.toBe(salaries.id)
  expect((await admin.ask<Note[]>(`/notes?notebookId=${salaries.id}&workspaceId=${workspaceId}`)).body).toEqual([])
})

test('every route for imports and exports respects the switches for the personal space', async () => {
  const kim = await server.register('kim')
  const { id } = (await kim.ask<{ id: string }>('/me')).body
  const { id: workspaceId } = (
    await kim.ask<{ id: string }>('/workspaces', { method: 'POST', body: { name: 'Choir' } })
  ).body
  // Both switches are turned off by the admin for Kim alone, and concern her personal space, not
  // the workspace she has created.
  const off = { personalImportEnabled: false, personalExportEnabled: false }
  expect((await admin.ask(`/users/${id}`, { method: 'PATCH', body: off })).status).toBe(200)

  const headers = { 'Content-Type': 'application/json' }
  const post = (body: object) => ({ method: 'POST', headers, body: JSON.stringify(body) })
  // Asks each route in turn and collects `true` for success or else the error code, so that one
  // comparison covers all four.
  async function codesOf(workspaceId: string) {
    const answers: unknown[] = []
    // The first two routes bring notes in, the last two take them out. `/notes` counts as an
    // import because of `isImport`.
    for (const [path, request] of [
      ['/export/import', post({ notes: [{ title: 'a', content: 'a', contentText: 'a', contentFormat: 'markdown' }] })],
      ['/notes', post({ title: 'From a document', workspaceId, isImport: true })],
      ['/export/notes'],
      ['/settings/import-batches/package'],
    ] as const) {
      const response = await kim.fetch(`/api${path}?workspaceId=${workspaceId}`, request)
      answers.push(response.ok || ((await response.json()) as { code: string }).code)
    }
    return answers
  }
  expect(await codesOf(workspaceId)).toEqual([true, true, true, true])
  const [inward, outward] = ['PERSONAL_IMPORT_DISABLED', 'PERSONAL_EXPORT_DISABLED']
  expect(await codesOf('personal')).toEqual([inward, inward, outward, outward])
  // Writing a note by hand must still work while imports are off, as this request has no
  // `isImport`.
  expect((await kim.ask('/notes', { method: 'POST', body: { title: 'Written here' } })).status).toBe(200)
})

test('keeps the order of notes that are sent in several lists', async () => {
  const note = (title: string, sortOrder?: number) => ({
    title,
    content: title,
    contentText: title,
    contentFormat: 'markdown',
    notebookPath: ['Parts'],
    sortOrder,
  })
  // The first request sends one note but asks for room for three. The others then take the
  // positions after it: if the first gets 7, they are sent with 8 and 9.
  const first = (await send({ notes: [note('1')], room: 3 })) as Filed & { notes: { sortOrder: number }[] }
  const order = first.notes[0]?.sortOrder ?? 0
  await send({ notes: [note('2', order + 1), note('3', order + 2)] })
  const { body: notes } = await admin.ask<Note[]>(`/notes?notebookId=${first.notebookId}`)
  expect(notes.map(({ title }) => title)).toEqual(['1', '2', '3'])
})

test('merges the archive of a folder into that folder, and other notes into an unlocked one', async () => {
  const rest = { content: 'x', contentText: 'x', contentFormat: 'markdown' }
  const loose = await send({ notes: [{ title: 'Loose', ...rest }] })
  const find = async (id: string) =>
    (await admin.ask<Notebook[]>('/notebooks')).body.find((notebook) => notebook.id === id) as Notebook
  // Notes without a path are collected in a folder of this name.
  expect((await find(loose.notebookId)).name).toBe('Imported notes')
  // The path begins with the name of the target folder itself. It must be merged into that folder,
  // not create a second one of the same name inside it.
  const inside = await send({
    notebookId: loose.notebookId,
    notes: [{ title: 'In', ...rest, notebookPath: ['Imported notes'] }],
  })
  expect(inside.notebookId).toBe(loose.notebookId)
  // Once the folder has a password, the next notes without a path must go to a different one.
  await admin.ask(`/notebooks/${loose.notebookId}/password`, { method: 'PUT', body: { password: 'secret-1' } })
  if ((await find(loose.notebookId)).isPasswordProtected) {
    expect((await send({ notes: [{ title: 'Next', ...rest }] })).notebookId).not.toBe(loose.notebookId)
  }
})

test('creates each note once if a list is sent again after a lost response', async () => {
  const note = (title: string, id: string) => ({
    id,
    title,
    content: title,
    contentText: title,
    contentFormat: 'markdown',
    notebookPath: ['Lost answers'],
  })
  const [one, two, three] = [randomUUID(), randomUUID(), randomUUID()]
  // Note 2 is in both requests, as when a client repeats a list because it never got the answer.
  await send({ notes: [note('1', one), note('2', two)] })
  const again = (await send({ notes: [note('2', two), note('3', three)] })) as Filed & { notes: { id: string }[] }
  // The answer to the repeated list also contains the note that already existed, so the client
  // learns the ids of its whole list.
  expect(again.notes.map(({ id }) => id)).toEqual([two, three])
  const { body: notes } = await admin.ask<Note[]>(`/notes?notebookId=${again.notebookId}`)
  // Sorted, since this test is about duplicates and not about the order.
  expect(notes.map(({ title }) => title).sort()).toEqual(['1', '2', '3'])
})

/**
 * A note whose texts all equal its title. The id is left undefined unless a test needs to control
 * it.
 */
const plain = (title: string, folder: string, id?: string) => ({
  id,
  title,
  content: title,
  contentText: title,
  contentFormat: 'markdown',
  notebookPath: [folder],
})

test('imports a long list in its order, completely or not at all, without blocking other users', async () => {
  const other = await server.register('other')
  const titles = Array.from({ length: 950 }, (_, index) => `${index}`)
  const ended: string[] = []
  // Not awaited yet, so that another user's request can run meanwhile. `ended` records which of
  // the two finishes first.
  const sent = send({ notes: titles.map((title) => plain(title, 'Long')) }).finally(() => ended.push('import'))
  // Polls until the new folder is visible, which shows that the import has begun to store its
  // data.
  while (!(await admin.ask<Notebook[]>('/notebooks')).body.some(({ name }) => name === 'Long'));
  await other.ask('/notes').then(() => ended.push('other'))
  const { notebookId } = await sent
  // The other user was answered while the import was still running.
  expect(ended).toEqual(['other', 'import'])
  const { body: notes } = await admin.ask<Note[]>(`/notes?notebookId=${notebookId}`)
  expect(notes.map(({ title }) => title)).toEqual(titles)

  const twice = randomUUID()
  // The indexes 0 and 900 share one id. The conflict thus appears only after hundreds of notes
  // have been handled, when there is much to undo.
  const failing = titles.map((title, index) => plain(title, 'Failing', index % 900 === 0 ? twice : undefined))
  const picture = { ...plain('Picture', 'Failing'), content: `![](data:image/png;base64,${dot})` }
  const files = async () => (await admin.ask<{ items: object[] }>('/files')).body.items.length
  const filesBefore = await files()
  // The picture goes first, so that its file is part of what has to be undone. Afterwards the
  // folder, the note and the file must all be gone.
  const { status } = await admin.ask('/export/import', { method: 'POST', body: { notes: [picture, ...failing] } })
  expect(status).toBe(409)
  expect((await admin.ask<Notebook[]>('/notebooks')).body.map(({ name }) => name)).not.toContain('Failing')
  expect((await admin.ask<Note[]>('/notes')).body.some(({ title }) => title === 'Picture')).toBe(false)
  expect(await files()).toBe(filesBefore)
})

test('rolls back an interrupted import at the next start of the server, except notes that were edited', async () => {
  const picture = { ...plain('Touched', 'Kept'), content: `![](data:image/png;base64,${dot})` }
  // "Kept" holds the note that is edited below and an untouched one, "Gone" only an untouched one.
  // This tells apart a folder that must survive from one that must not.
  const { notes } = await send({ notes: [picture, plain('Untouched', 'Kept'), plain('Untouched', 'Gone')] })
  const { body: touched } = await admin.ask<Note>(`/notes/${notes[0]?.id}`)
  // The change that counts as an edit. It sends the version that was just read.
  await admin.ask(`/notes/${touched.id}`, { method: 'PUT', body: { title: 'Renamed', version: touched.version } })
  const { dataFolder } = server
  await server.stop()
  const db = openDatabase(dataFolder)
  // Marks the files, folders and notes as still arriving, which is the state that an import leaves
  // if the server stops midway. The server is stopped first, so that its next start finds these
  // rows.
  db.exec(
    `INSERT INTO arriving_things (thing) SELECT 'file:' || id FROM attachments;
     INSERT INTO arriving_things (thing) SELECT 'notebook:' || id FROM notebooks WHERE name IN ('Kept', 'Gone');
     INSERT INTO arriving_things (thing) SELECT 'note:' || id FROM notes WHERE title IN ('Renamed', 'Untouched')`,
  )
  db.close()
  server = await startTestServer({ dataFolder })
  admin = await server.signIn()
  const { body: folders } = await admin.ask<Notebook[]>('/notebooks')
  // "Kept" stays because the edited note is in it, while "Gone" is removed.
  expect(folders.map(({ name }) => name).filter((name) => name === 'Kept' || name === 'Gone')).toEqual(['Kept'])
  const { body: left } = await admin.ask<Note[]>('/notes')
  expect(left.filter(({ title }) => /Renamed|Untouched/.test(title)).map(({ title }) => title)).toEqual(['Renamed'])
  const [, file] = /\/attachments\/([\w-]+)/.exec(touched.content) ?? []
  // The picture was marked as arriving too, but must survive with the edited note that shows it.
  expect((await admin.fetch(`/api/attachments/${file}`)).status).toBe(200)
})
