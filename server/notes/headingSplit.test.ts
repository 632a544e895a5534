/*
 * Exercises splitting a note at its headings and undoing that, through HTTP requests to one test
 * server that is started once and shared by all tests. Since notes pile up on that server, each
 * test creates its own and passes the returned object on. That object carries the version the
 * split request sends, so an object kept from before a change stands for a client with an outdated
 * copy. The operation id links a split to its undo.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Attachment, Note, NoteListItem, NoteSplitRequest, NoteSplitResult } from '@/api/records'
import type { NoteComment } from '@/api/routes/sharing'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let ann: TestClient

beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
})
afterAll(() => server.close())

const create = async (content: string, fields: Partial<Note> = {}) =>
  (
    await ann.ask<Note>('/notes', {
      method: 'POST',
      body: { title: 'Long', content, contentFormat: 'markdown', ...fields },
    })
  ).body

const open = async ({ id }: { id: string }) => (await ann.ask<Note>(`/notes/${id}`)).body
/**
 * `more` is spread last, so a test can replace any default, even `sectionIndexes`. Section indexes
 * count headings from 0; text before the first heading has no index.
 */
const split = (note: Note, sectionIndexes: number[], more: Partial<NoteSplitRequest> = {}, by = ann) => {
  const body = { operationId: 'one', version: note.version, headingLevel: 1, sectionIndexes, ...more }
  return by.ask<NoteSplitResult & Record<string, unknown>>(`/notes/${note.id}/split`, { method: 'POST', body })
}

const undo = ({ id }: Note, operation = 'one') =>
  ann.ask<{ sourceNote: Note; code?: string }>(`/notes/${id}/split/${operation}/undo`, { method: 'POST', body: {} })

it('splits a note with its pictures once, and undoes it', async () => {
  // The note starts empty because the upload needs its id, and the content needs the URL of the
  // uploaded file.
  const note = await create('')
  const form = new FormData()
  form.append('noteId', note.id)
  form.append('file', new File(['x'], 'x.png', { type: 'image/png' }))
  const file = (await (await ann.fetch('/api/attachments', { method: 'POST', body: form })).json()) as Attachment
  const content = `Intro\n\n# A\n\n![](${file.url})\n\n# B\n\ntwo\n\n# C\n\nthree`
  // 'all' differs from what the content would give, so finding it after the undo shows that the
  // stored text came back instead of being derived again.
  const body = { content, contentText: 'all', version: note.version }
  const long = (await ann.ask<Note>(`/notes/${note.id}`, { method: 'PUT', body })).body

  const { body: first } = await split(long, [0, 1])
  expect(first).toMatchObject({ retainedSectionCount: 1, createdNotes: [{ title: 'A' }, { title: 'B' }] })
  const [a, b] = first.createdNotes as [{ id: string; title: string }, { id: string; title: string }]
  // The links take the place of the sections that moved, between the untouched intro and C.
  expect(first.sourceNote.content).toBe(`Intro\n\n- [[note:${a.id}|A]]\n- [[note:${b.id}|B]]\n\n# C\n\nthree`)
  expect(await open(b)).toMatchObject({ title: 'B', content: 'two', contentText: 'two', notebookId: long.notebookId })
  expect(JSON.stringify((await ann.ask(`/attachments/access/urls?noteId=${a.id}`)).body)).toContain(file.id)
  const listed = (await ann.ask<NoteListItem[]>('/notes')).body.map(({ title }) => title)
  expect(listed.slice(0, 3)).toEqual(['A', 'B', 'Long'])

  // Repeats the request with the same operation id and the now outdated version. It must return
  // the first result, neither a version conflict nor two more notes.
  const again = await split(long, [0, 1])
  expect(again.body).toEqual(first)
  expect((await ann.ask<NoteListItem[]>('/notes')).body).toHaveLength(listed.length)

  expect((await undo(long)).body.sourceNote).toMatchObject({ content, contentText: 'all' })
  expect([(await open(a)).isTrashed, (await open(b)).isTrashed]).toEqual([1, 1])
  expect((await undo(long)).body.sourceNote.version).toBe((await open(long)).version)
})

const heading = (text: string) => ({ type: 'heading', attrs: { level: 1 }, content: [{ type: 'text', text }] })
const paragraph = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text }] })
const richText = [paragraph('the plan'), heading('Tea'), paragraph('the plan'), heading('Rum'), paragraph('the plan')]

it.each([
  ['markdown', 'markdown', 'the plan\n\n# Tea\n\nthe plan\n\n# Rum\n\nthe plan'],
  ['rich text', 'tiptap', JSON.stringify({ type: 'doc', content: richText })],
] as const)('moves comments with their sections, and back (%s)', async (_, editor, content) => {
  const contentFormat = editor === 'markdown' ? 'markdown' : 'tiptap-json'
  const note = await create(content, { contentFormat })
  // Anchors count characters of this text. In rich text, blocks follow each other without a
  // separator, so 'the plan' starts at 0, 11 and 22; in Markdown, where the source itself counts,
  // at 0, 17 and 34.
  const text = editor === 'markdown' ? content : 'the planTeathe planRumthe plan'
  const comments = (id: string) => `/shares/note/${id}/comments`
  const addComment = async (id: string, quote: string, start: number, more = {}) => {
    const anchor = { version: 1, kind: 'text', editor, quote, prefix: '', suffix: '', start, createdAt: 1 }
    const anchorData = JSON.stringify({ ...anchor, end: start + quote.length })
    // The content records the quote and its original start, which identifies a comment after its
    // anchor has moved.
    const body = { content: `${quote} ${start}`, anchorData, ...more }
    return (await ann.ask<NoteComment>(comments(id), { method: 'POST', body })).body
  }
  const [first, second, third] = [...text.matchAll(/the plan/g)].map(({ index }) => index) as [number, number, number]
  await addComment(note.id, 'the plan', first)
  const { id: parentId } = await addComment(note.id, 'the plan', second)
  // A reply has no anchor of its own: `undefined` overrides the default and drops out of the JSON.
  // It has to follow its parent.
  await addComment(note.id, 'Yes.', 0, { parentId, anchorData: undefined })
  await addComment(note.id, 'plan', third + 4)
  await addComment(note.id, 'Rum', text.indexOf('Rum'))
  const commentsOf = async (id: string) =>
    (await ann.ask<NoteComment[]>(comments(id))).body.map(({ content, anchorNow }) => {
      return [content, anchorNow ? (JSON.parse(anchorNow) as { start: number }).start : null]
    })

  const [tea, rum] = (await split(note, [0, 1])).body.createdNotes as [
    { id: string; title: string },
    { id: string; title: string },
  ]
  expect(await commentsOf(note.id)).toEqual([[`the plan ${first}`, first]])
  expect(await commentsOf(tea.id)).toEqual([
    [`the plan ${second}`, 0],
    ['Yes. 0', null],
  ])
  // Starts are now relative to the new note, so `third + 4` becomes 4. The heading became the
  // title and is no longer in the content, so the comment on 'Rum' moves along but has no
  // position.
  expect(await commentsOf(rum.id)).toEqual([
    [`plan ${third + 4}`, 4],
    [`Rum ${text.indexOf('Rum')}`, null],
  ])

  // Added after the split, so the undo must also bring back comments it finds in the created
  // notes: 4 becomes `second + 4`, which is 21 in Markdown and 15 in rich text.
  await addComment(tea.id, 'plan', 4)
  await undo(note)
  expect(await commentsOf(note.id)).toEqual([
    [`the plan ${first}`, first],
    [`the plan ${second}`, second],
    ['Yes. 0', null],
    [`plan ${third + 4}`, third + 4],
    [`Rum ${text.indexOf('Rum')}`, text.indexOf('Rum')],
    ['plan 4', second + 4],
  ])
})

it('asks before block links break, and refuses to undo a split after further edits', async () => {
  const note = await create('# A\n\ntext ^blk_aaaaaa\n\n# B')
  await create(`[[note:${note.id}#blk:blk_aaaaaa]]`)
  const refused = await split(note, [0, 1])
  expect([refused.status, refused.body]).toMatchObject([
    409,
    { code: 'BLOCK_LINKS_REQUIRE_CONFIRMATION', blockLinkCount: 1 },
  ])
  // Section 1 doesn't contain the linked block, so this split needs no confirmation.
  expect((await split(note, [1], { operationId: 'other' })).status).toBe(200)
  const changed = await open(note)
  // `note` still has the version from before that split. Section 0 contains the linked block too,
  // but the version conflict is what gets reported.
  expect((await split(note, [0])).body).toMatchObject({ code: 'VERSION_CONFLICT', currentVersion: changed.version })
  await ann.ask(`/notes/${note.id}`, { method: 'PUT', body: { content: 'on', version: changed.version } })
  const kept = await undo(note, 'other')
  expect([kept.status, kept.body.code]).toEqual([409, 'NOTE_SPLIT_CHANGED'])
  expect((await open(note)).content).toBe('on')
})

it.each<[string, Partial<Note>, Partial<NoteSplitRequest>, number]>([
  ['a locked note', { isLocked: 1 }, {}, 409],
  ['an HTML note', { contentFormat: 'html' }, {}, 400],
  ['sections that are not there', {}, { sectionIndexes: [7] }, 400],
  ['no sections', {}, { sectionIndexes: [] }, 400],
])('refuses %s', async (_, fields, more, status) => {
  const note = await create('# A\n# B', fields)
  expect((await split(note, [0], more)).status).toBe(status)
  expect((await open(note)).content).toBe('# A\n# B')
})

it('needs the right to write', async () => {
  const note = await create('# A\n# B')
  const bob = await server.register('bob')
  // 404 instead of 403 doesn't tell bob that the note exists.
  expect((await split(note, [0], {}, bob)).status).toBe(404)
})

it('creates at most 1000 notes at once', async () => {
  const note = await create('# h\n\nx\n\n'.repeat(1001))
  const all = Array.from({ length: 1001 }, (_, index) => index)
  expect((await split(note, all)).status).toBe(400)
  // Leaving out section 0 gives exactly 1000. The same version and operation id still work, as the
  // refused request changed nothing.
  expect((await split(note, all.slice(1))).body.createdNotes).toHaveLength(1000)
})
