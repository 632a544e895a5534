/*
 * Edits a note section by section through Yjs, the way a client with a long note would. Each
 * section is a Yjs document whose text is the JSON of its blocks, and each write carries the
 * generation of the manifest it is based on. The test goes through one note in strict order:
 * normal edits keep the generation, while a replaced text or a changed section id makes the old
 * one useless.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import * as Y from 'yjs'
import type { Note } from '@/api/records'
import type { SubdocumentCommit, SubdocumentManifest } from '@/api/routes/notes'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let user: TestClient

beforeAll(async () => {
  server = await startTestServer()
  user = await server.signIn()
})
afterAll(() => server.close())

/**
 * The block id is derived from the text, so section ids can be predicted: chapter leads to
 * section-blk_chapter.
 */
const block = (type: string, text: string) => ({
  type,
  attrs: { blockId: `blk_${text}`, ...(type === 'heading' && { level: 2 }) },
  content: [{ type: 'text', text }],
})

it('edits a long note by sections, and starts again after other changes', async () => {
  const blocks = [block('paragraph', 'before'), block('heading', 'chapter'), block('paragraph', 'within')]
  const content = JSON.stringify({ type: 'doc', content: blocks })
  const { body: note } = await user.ask<Note>('/notes', { method: 'POST', body: { title: 'Long', content } })
  const path = `/notes/${note.id}/yjs/subdocuments`
  const readManifest = async () => (await user.ask<SubdocumentManifest>(path)).body
  const openSection = async (id: string) => {
    const { body } = await user.ask<{ guid: string; stateBase64: string }>(`${path}/${id}`)
    const doc = new Y.Doc()
    Y.applyUpdate(doc, Buffer.from(body.stateBase64, 'base64'))
    return doc
  }
  // Replaces the first occurrence of a piece of JSON. The state vector is taken before the edit,
  // so the update holds only the new changes and not the whole section.
  const write = async (id: string, generation: number, from: string, to: string) => {
    const doc = await openSection(id)
    const known = Y.encodeStateVector(doc)
    const text = doc.getText('content')
    const at = text.toString().indexOf(from)
    text.delete(at, from.length)
    text.insert(at, to)
    const updateBase64 = Buffer.from(Y.encodeStateAsUpdate(doc, known)).toString('base64')
    return user.ask<SubdocumentCommit>(`${path}/${id}`, { method: 'POST', body: { updateBase64, generation } })
  }

  const { generation, sections } = await readManifest()
  // The end is exclusive and a heading opens a new section: block 0 stands alone, and blocks 1 and
  // 2 belong to the chapter.
  expect(sections.map(({ id, startBlock, endBlock }) => [id, startBlock, endBlock])).toEqual([
    ['section-blk_before', 0, 1],
    ['section-blk_chapter', 1, 3],
  ])
  // The quotes are part of the search, so the text is hit and the id blk_within stays untouched.
  const saved = await write('section-blk_chapter', generation, '"within"', '"within it"')
  expect(saved.body).toMatchObject({ version: 2, generation, contentText: 'before\nchapter\nwithin it' })
  expect(saved.body.content).toBe(content.replace('"within"', '"within it"'))
  // Removing the first closing brackets leaves broken JSON, which the server has to refuse.
  expect((await write('section-blk_chapter', generation, ']}', '')).status).toBe(400)

  // Changing the title keeps the sections; adding a heading changes them.
  await user.ask(`/notes/${note.id}`, { method: 'PUT', body: { title: 'Longer', version: 2 } })
  // The old generation still works after the new title. The first section becomes a heading but
  // starts and ends where it did, so the generation stays.
  const cut = await write('section-blk_before', generation, '"type":"paragraph"', '"type":"heading"')
  expect(cut.body.generation).toBe(generation)
  // Takes the version from the last commit, so that this save of the whole content is based on the
  // current state.
  const text = { content, contentText: '', version: cut.body.version }
  await user.ask(`/notes/${note.id}`, { method: 'PUT', body: text })
  const late = await write('section-blk_before', generation, '"before"', '"late"')
  expect(late).toMatchObject({ status: 409, body: { code: 'SUBDOCUMENT_GENERATION_CONFLICT' } })
  const manifest = await readManifest()
  expect(manifest.generation).toBeGreaterThan(generation)
  // Renames the heading's block id, which the section id is built from, so even a write to a
  // single section brings a new generation.
  const chapter = await write('section-blk_chapter', manifest.generation, 'blk_chapter', 'blk_another')
  expect(chapter.body.generation).toBeGreaterThan(manifest.generation)
})
