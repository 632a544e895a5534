/*
 * Starts a test server and checks through its HTTP routes how links between notes are recorded,
 * listed as backlinks and drawn as a graph. Small helpers create notes and read the results as a
 * chosen user, by default Ann; the tests compare them with links written in Markdown or rich text.
 * All tests share one server, one database and Ann's account, so notes of earlier tests are still
 * there in later ones. Expectations therefore start from a note that the test has just created, or
 * allow further entries.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import type { KnowledgeGraph, NoteBlock } from '@/api/routes/blocks'
import type { NoteBacklink, NoteHeading } from '@/api/routes/notes'
import { noteLinkRel } from '@/content/noteLink'
import { openDatabase } from '../data/db'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import type { Database } from '../types'

let server: TestServer
/**
 * Opened on the server's own data folder, for states that a test sets up directly in the tables.
 * The folder is known only once the server has started.
 */
let db: Database
let ann: TestClient

beforeAll(async () => {
  server = await startTestServer()
  db = openDatabase(server.dataFolder)
  ann = await server.register('ann')
})
afterAll(async () => {
  db.close()
  await server.close()
})

/**
 * `fields` is spread last, so it can replace the Markdown format, as the rich-text notes below do.
 */
const create = async (title: string, content = '', fields: Partial<Note> = {}, by = ann) =>
  (await by.ask<Note>('/notes', { method: 'POST', body: { title, content, contentFormat: 'markdown', ...fields } }))
    .body

const backlinks = async ({ id }: Note, by = ann, headers = {}) =>
  (await by.ask<{ backlinks: NoteBacklink[] }>(`/notes/${id}/backlinks?limit=200`, { headers })).body.backlinks

const graph = async (query = '', by = ann) => (await by.ask<KnowledgeGraph>(`/blocks/graph${query}`)).body
/**
 * Sorted, since the routes order by time or by number of links. `map` makes a new array, so the
 * sort leaves the response as it was.
 */
const titles = (links: { title: string }[]) => links.map(({ title }) => title).sort()

it('lists the links to a note with their context, until they are deleted', async () => {
  // The marker `^blk_aaaaaa` gives the paragraph a known id, which the embed in the next note
  // addresses.
  const target = await create('Target', 'text ^blk_aaaaaa')
  // Mentions the target three times, but only two count: the link in the first list item and the
  // embed in the second. The third is inline code. With the one link of the rich-text note, that
  // makes the 3 backlinks expected below.
  const markdown = await create(
    'Markdown',
    `Not this.\n\n- See [[note:${target.id}|the target]] first\n- then ![[note:${target.id}#blk:blk_aaaaaa]] ^blk_bbbbbb\n\n\`[[note:${target.id}]]\``,
  )
  const link = { type: 'link', attrs: { href: `note:${target.id}` } }
  // One link split over two text nodes, because only the second is bold. It must be listed once,
  // with the joined text "this one".
  const content = [
    { type: 'text', text: 'Also ' },
    { type: 'text', text: 'this ', marks: [link] },
    { type: 'text', text: 'one', marks: [{ type: 'bold' }, link] },
  ]
  const paragraph = { type: 'paragraph', attrs: { blockId: 'blk_cccccc' }, content }
  const document = JSON.stringify({ type: 'doc', content: [paragraph] })
  await create('Rich text', document, { contentFormat: 'tiptap-json' })

  const found = await backlinks(target)
  expect(found).toHaveLength(3)
  expect(found).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ title: 'Markdown', linkType: 'note', excerpt: 'See the target first' }),
      expect.objectContaining({ sourceNoteId: markdown.id, linkType: 'block', sourceBlockId: 'blk_bbbbbb' }),
      expect.objectContaining({ linkText: 'this one', excerpt: 'Also this one', sourceBlockId: 'blk_cccccc' }),
    ]),
  )
  // The rich-text note links to the whole note, not to this block, so it must be missing here.
  const ofBlock = await ann.ask<{ backlinks: NoteBacklink[] }>(`/blocks/${target.id}/blk_aaaaaa/backlinks`)
  expect((await ann.ask(`/blocks/note/${target.id}/linked`)).body).toEqual({ blockIds: ['blk_aaaaaa'] })
  expect(titles(ofBlock.body.backlinks)).toEqual(['Markdown'])

  // Saving a text without links must remove both links of this note. Only the edge from "Rich
  // text" to the target is left.
  await ann.ask(`/notes/${markdown.id}`, { method: 'PUT', body: { content: 'no link', version: markdown.version } })
  expect(titles(await backlinks(target))).toEqual(['Rich text'])
  expect((await graph(`?noteId=${target.id}`)).edges).toHaveLength(1)
})

it('shows the current titles of links without a custom text', async () => {
  const target = await create('Plan 2026')
  // The id of no note, so no title can be found for it. The Markdown link then shows the general
  // label "Linked note", while the rich-text link keeps its stored text "Lost".
  const lost = `note:${randomUUID()}`
  await create('Markdown', `See [[note:${target.id}]] and [[${lost}]]`)
  // The `rel` value marks the text as a title that was filled in automatically, not typed. Such a
  // text is replaced by the current title when links are listed.
  const link = (text: string, href: string) => ({
    type: 'text',
    text,
    marks: [{ type: 'link', attrs: { href, rel: noteLinkRel('auto') } }],
  })
  const line = [{ type: 'text', text: 'See ' }, link('Plan 2026', `note:${target.id}`), link(' Lost', lost)]
  const content = JSON.stringify({ type: 'doc', content: [{ type: 'paragraph', content: line }] })
  await create('Rich text', content, { contentFormat: 'tiptap-json' })
  // Changes only the target. The linking notes aren't saved again and the rich text still contains
  // "Plan 2026", so the new title must come from reading, not from their stored text.
  await ann.ask(`/notes/${target.id}`, { method: 'PUT', body: { title: 'Plan 2027', version: 1 } })
  const found = (await backlinks(target)).map(({ excerpt, linkText }) => [excerpt, linkText]).sort()
  // The default sort compares UTF-16 codes, so the capital "L" of "Lost" comes before the small
  // "a" of "and".
  expect(found).toEqual([
    ['See Plan 2027 Lost', 'Plan 2027'],
    ['See Plan 2027 and Linked note', 'Plan 2027'],
  ])
})

it('lists the blocks of a rich-text note that no editor has opened yet', async () => {
  // Has no `blockId` attribute, so the server must provide an id itself.
  const paragraph = { type: 'paragraph', content: [{ type: 'text', text: 'brought along' }] }
  const text = { content: JSON.stringify({ type: 'doc', content: [paragraph] }), contentFormat: 'tiptap-json' }
  const { id } = (await ann.ask<Note>('/notes', { method: 'POST', body: { title: 'Imported', ...text } })).body
  const [block] = (await ann.ask<{ blocks: NoteBlock[] }>(`/blocks/note/${id}`)).body.blocks
  expect(block).toMatchObject({ blockType: 'paragraph', plainText: 'brought along' })
  // The id must still lead to the same block in a later request. Without the encoding, `#` would
  // start the URL's fragment and cut off the block id.
  const link = encodeURIComponent(`note:${id}#blk:${block?.blockId}`)
  expect((await ann.ask<{ block: NoteBlock }>(`/blocks/resolve?link=${link}`)).body.block).toEqual(block)
})

it('adds a block id once, only for users who may write, and without changing the time of the last edit', async () => {
  const note = await create('Marks', 'one\n\ntwo')
  const list = async () => (await ann.ask<{ blocks: NoteBlock[] }>(`/blocks/note/${note.id}`)).body.blocks
  const [, two] = await list()
  const bob = await server.register('bob-of-marks')
  const anchor = (blockId = '', by = ann) => by.ask<Note>(`/blocks/${note.id}/${blockId}/anchor`, { method: 'POST' })
  // Bob can't read the note, so he gets 404, as if it didn't exist, and not 403.
  expect((await anchor(two?.blockId, bob)).status).toBe(404)
  const marked = await anchor(two?.blockId)
  expect(marked.body).toMatchObject({ content: `one\n\ntwo ^${two?.blockId}`, updatedAt: note.updatedAt })
  // A second call finds the marker in place and must not create another version.
  expect((await anchor(two?.blockId)).body.version).toBe(marked.body.version)
  expect((await anchor('blk_00000000-0000')).status).toBe(404)
  // Only the second block got a marker. The first is still listed with a provisional id.
  expect(await list()).toEqual([
    expect.objectContaining({ isUnmarked: true }),
    expect.not.objectContaining({ isUnmarked: true }),
  ])
})

it('omits notes that are unreadable, in the recycle bin or locked', async () => {
  const bob = await server.register('bob')
  const workspaceId = randomUUID()
  db.prepare("INSERT INTO workspaces (id, name, createdAt) VALUES (?, 'Team', '')").run(workspaceId)
  // The placeholders are the workspace, the role and the username, from which the query looks up
  // the user's id.
  const members = db.prepare("INSERT INTO workspace_members SELECT ?, id, ?, '' FROM users WHERE username = ?")
  members.run(workspaceId, 'owner', 'ann')
  members.run(workspaceId, 'viewer', 'bob')
  const target = await create('Shared', '', { workspaceId })
  // Lies in Ann's personal space, so Bob must not see it, although he can read the note it links
  // to.
  await create('Own', `[[note:${target.id}]]`)
  await create('Beside', `[[note:${target.id}]]`, { workspaceId })
  const trashed = await create('Trashed', `[[note:${target.id}]]`, { workspaceId })
  await ann.ask(`/notes/${trashed.id}`, { method: 'PUT', body: { isTrashed: 1 } })
  const folder = (await ann.ask<Notebook>('/notebooks', { method: 'POST', body: { name: 'Closed' } })).body
  await create('Secret', `[[note:${target.id}]]`, { notebookId: folder.id })
  // Locks the folder only after the note is in it. Ann hasn't unlocked it, so even her own note
  // "Secret" must disappear from her lists.
  db.prepare("UPDATE notebooks SET passwordHash = 'x' WHERE id = ?").run(folder.id)

  expect(titles(await backlinks(target))).toEqual(['Beside', 'Own'])
  expect(titles(await backlinks(target, bob))).toEqual(['Beside'])
  // Without a query the graph starts from all recorded links, otherwise from the neighbours of one
  // note. Both must leave out the same notes.
  for (const query of ['', `?noteId=${target.id}`]) {
    const ofAnn = titles((await graph(query)).nodes)
    expect(ofAnn).toEqual(expect.arrayContaining(['Beside', 'Own', 'Shared']))
    expect(ofAnn).not.toContain('Secret')
    expect(ofAnn).not.toContain('Trashed')
    const ofBob = await graph(query, bob)
    // An exact comparison works for Bob, who can read only this workspace. The one edge leads from
    // "Beside" to "Shared".
    expect([titles(ofBob.nodes), ofBob.edges.length]).toEqual([['Beside', 'Shared'], 1])
  }
})

it('lists the headings of a note', async () => {
  // The `# no` inside the code fence is no heading. A heading with a block marker is listed under
  // that id.
  const { id } = await create('Long', '# One\n\n```\n# no\n```\n\n### Two ^blk_dddddd')
  expect((await ann.ask<NoteHeading[]>(`/notes/${id}/headings`)).body).toEqual([
    { id: '0', level: 1, text: 'One' },
    { id: 'blk_dddddd', level: 3, text: 'Two' },
  ])
})
