/*
 * Runs two users against a real test server and checks that storing a text does not pass on rights
 * to the image it names. `beforeAll` sets up accounts, two teams and two notebooks that stay for
 * the whole run, while `beforeEach` replaces `secret` with a new private image. The helpers let
 * Mallory put the mention into a note or task, and each entry of `roads` then has the text stored
 * again in one particular way. A single parametrised test walks every road and asks for the image
 * as both users. The last tests cover the opposite case, where Ann places her own image and
 * readers must see it.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import type { Attachment, BackgroundJob, Note, Notebook, NoteListItem } from '@/api/records'
import type { NoteTransferPreview } from '@/api/routes/noteTransfers'
import type { NoteShare, NoteVersionPage } from '@/api/routes/sharing'
import type { Task, TaskTemplate } from '@/api/routes/tasks'
import type { MarkdownExportJob } from '@/api/routes/transfer'
import { buildTemplateItems } from '@/tasks/templates/items'
import { startTestServer, type TestClient, type TestServer } from './testServer'
import { openNote } from './testSharedNotes'

/*
 * Covers every way in which text is stored again by another user than its author. Mallory mentions a private image of Ann in
 * a shared text; whatever Ann does with that text, the image must stay private.
 */

let server: TestServer
let ann: TestClient
let mallory: TestClient
let teamId: string
let otherTeamId: string
let folder: Notebook
let own: Notebook
let secret: Attachment

/**
 * Posts as Ann unless told otherwise and insists on status 200. The path and the answer are part
 * of the assertion message, so a failed preparation step shows its cause instead of a later,
 * misleading result.
 */
const make = async <T>(path: string, body: object, visitor = ann) => {
  const answer = await visitor.ask<T>(path, { method: 'POST', body })
  expect(answer.status, `${path} ${JSON.stringify(answer.body)}`).toBe(200)
  return answer.body
}

/**
 * Ann creates the workspace and Mallory enters it by an editor code, so both can write there.
 * Mallory needs that right to plant the mention in notes and tasks.
 */
const team = async (name: string) => {
  const { id } = await make<{ id: string }>('/workspaces', { name })
  const { code } = await make<{ code: string }>(`/workspaces/${id}/invites`, { role: 'editor' })
  await make('/workspaces/join', { code }, mallory)
  return id
}

/**
 * Sends a form through `fetch`, which takes the whole path with `/api`; `ask` takes paths without
 * that prefix.
 */
async function upload(noteId: string, visitor = ann): Promise<Attachment> {
  const form = new FormData()
  form.append('noteId', noteId)
  form.append('file', new File(['waves'], 'photo.png', { type: 'image/png' }))
  return (await (await visitor.fetch('/api/attachments', { method: 'POST', body: form })).json()) as Attachment
}

/**
 * Reads the note first because the update must carry its current version. This lets callers save
 * after somebody else has written without keeping track of versions themselves.
 */
async function save(id: string, fields: object, visitor = ann): Promise<Note> {
  const { version } = (await visitor.ask<Note>(`/notes/${id}`)).body
  const answer = await visitor.ask<Note>(`/notes/${id}`, { method: 'PUT', body: { ...fields, version } })
  expect(answer.status).toBe(200)
  return answer.body
}

const write = (id: string, text: string, visitor = ann) => save(id, { content: text, contentText: text }, visitor)
/**
 * Only status 200 counts as seeing the file; a refusal and a missing file both give false. The
 * default `secret` is evaluated at each call, so it is the image of the running test.
 */
const sees = async (visitor: TestClient, file = secret) =>
  (await visitor.fetch(`/api/attachments/${file.id}`)).status === 200

beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
  mallory = await server.register('mallory')
  teamId = await team('Team')
  otherTeamId = await team('Other')
  // `folder` belongs to the team and is open to Mallory; `own` has no workspace and stays Ann's
  // private place for the originals.
  folder = await make<Notebook>('/notebooks', { name: 'Plans', workspaceId: teamId })
  own = await make<Notebook>('/notebooks', { name: 'Mine' })
})
afterAll(() => server.close())

// A new image for each test keeps access gained in one test from affecting the next, although the
// accounts and notebooks are reused. The diary mentions the image too, so it is in use in Ann's
// own note.
beforeEach(async () => {
  const diary = await make<Note>('/notes', { notebookId: own.id, title: 'Diary', contentFormat: 'markdown' })
  secret = await upload(diary.id)
  await write(diary.id, `![](${secret.url})`)
})

/**
 * A function, because `secret` changes before each test. The two headings of level 1 give the
 * split below its sections 0 and 1, with the image in the first.
 */
const trap = () => `# One\n\n![](${secret.url})\n\n# Two\n\nwords`

/**
 * The order matters: Ann creates and fills the note, then Mallory writes the final text. The
 * mention therefore comes from Mallory's save, and the returned note has the version after it.
 */
async function sharedNote(text = trap()): Promise<Note> {
  const note = await make<Note>('/notes', { notebookId: folder.id, title: 'Ours', contentFormat: 'markdown' })
  await write(note.id, 'Our plans')
  return write(note.id, text, mallory)
}

/**
 * Mallory puts the mention in the title of Ann's task. Ann then reads the task again, so callers
 * work with what her own client would send back.
 */
async function trappedTask(): Promise<Task> {
  const { id } = await make<Task>(`/tasks?workspaceId=${teamId}`, { title: 'Paint' })
  const title = `Paint ![](/api/task-attachments/${secret.id})`
  expect((await mallory.ask(`/tasks/${id}`, { method: 'PUT', body: { title } })).status).toBe(200)
  return (await ann.ask<Task>(`/tasks/${id}`)).body
}

/**
 * Starts the import into the other team and waits for its background job. Mallory belongs to that
 * team as well, so access gained through the imported notes would show in the final check.
 */
async function imported(file: Blob): Promise<void> {
  const form = new FormData()
  form.append('file', file, 'space.sorna.zip')
  const path = `/api/settings/import-batches/package?workspaceId=${otherTeamId}&mode=merge`
  const { job } = (await (await ann.fetch(path, { method: 'POST', body: form })).json()) as { job: BackgroundJob }
  // Asks every 20 ms until the job reports a result or an error. The loop has no limit of its own;
  // the time limit of the test ends it if the job never finishes.
  for (;;) {
    const { body } = await ann.ask<{ result?: object; failed?: { error: string } }>(`/jobs/${job.id}`)
    if (body.failed) throw new Error(body.failed.error)
    if (body.result) return
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
}

/**
 * The keys become test names. The returned values are ignored, so expectations inside a road serve
 * to prove that the text really took the intended way; otherwise a road that did nothing would
 * pass.
 */
const roads: Record<string, () => Promise<unknown>> = {
  save: async () => write((await sharedNote()).id, `${trap()} and more`),
  title: async () => save((await sharedNote()).id, { title: 'Ours!' }),
  'words in a note that both write in': async () => {
    // Mallory types at position 0 of "Hello", and Ann must receive that update before typing at 0
    // herself. Her words then stand directly before the trap, as the expected string requires.
    const note = await sharedNote('Hello')
    const [hers, mine] = [await openNote(note, mallory), await openNote(note, ann)]
    await hers.type(0, trap())
    await mine.receiveUpdate()
    await mine.type(0, 'How nice: ')
    expect((await ann.ask<Note>(`/notes/${note.id}`)).body.content).toContain(`How nice: ${trap()}`)
  },
  'another format': async () =>
    save((await sharedNote()).id, { content: `<img src="${secret.url}">`, contentText: '', contentFormat: 'html' }),
  'a paragraph cut and put back': async () => {
    const { id } = await sharedNote()
    // Removes the mention first, so that it is Ann's next save that adds it. In the plain `save`
    // road the text already held the mention before she wrote.
    await write(id, 'words')
    await write(id, trap())
  },
  restore: async () => {
    const { id } = await sharedNote()
    await write(id, 'words')
    // Takes the second version in the list. The check for the id in the restored text confirms
    // that this is the one with the mention and not the plain words.
    const [, old] = (await ann.ask<NoteVersionPage>(`/shares/note/${id}/versions`)).body.versions
    expect((await make<Note>(`/shares/note/${id}/versions/${old?.id}/restore`, {})).content).toContain(secret.id)
  },
  'a guest’s text': async () => {
    const { id, version } = await sharedNote('Hello')
    const { shareToken } = await make<NoteShare>('/shares', { noteId: id, permission: 'edit' })
    // The same session header goes with all three requests, so the server sees one guest who opens
    // the note, writes into it and then asks for image addresses.
    const headers = { 'x-share-session': 'a-guest-at-the-door' }
    await server.visitor().ask(`/shared/${shareToken}/content`, { headers })
    const body = { content: trap(), contentText: 'words', version, guestName: 'M' }
    const answer = await server.visitor().ask(`/shared/${shareToken}/content`, { method: 'PUT', headers, body })
    expect(answer.status).toBe(200)
    // Ann saves after the guest has written, which stores the guest's text again under her name.
    // The guest must still receive no address for the image.
    await save(id, { title: 'Ours!' })
    const access = await server
      .visitor()
      .ask<{ urls: object }>(`/attachments/share-access?token=${shareToken}`, { headers })
    expect(access.body.urls).toEqual({})
  },
  copy: async () => {
    const { id, content } = await sharedNote()
    const copy = { notebookId: folder.id, title: 'Copy', content, contentText: '', contentFormat: 'markdown' }
    await make('/notes', { ...copy, copyOf: id })
  },
  'a copy of a note that is gone': async () => {
    const { id, content } = await sharedNote()
    // Mallory deletes the source before Ann creates the copy, so `copyOf` refers to a note that is
    // no longer in place. The text comes from the answer kept in memory.
    await mallory.ask(`/notes/${id}`, { method: 'DELETE' })
    const copy = { notebookId: folder.id, title: 'Copy', content, contentText: '', contentFormat: 'markdown' }
    await make('/notes', { ...copy, copyOf: id })
  },
  split: async () => {
    const { id, version } = await sharedNote()
    const body = { operationId: randomUUID(), version, headingLevel: 1, sectionIndexes: [0, 1] }
    await make(`/notes/${id}/split`, body)
  },
  transfer: async () => {
    const { id } = await sharedNote()
    const target = await make<Notebook>('/notebooks', { name: 'There', workspaceId: otherTeamId })
    const request = {
      sourceNoteIds: [id],
      targetWorkspaceId: otherTeamId,
      targetNotebookId: target.id,
      mode: 'copy',
      includeAttachments: true,
      includeTags: true,
    }
    // The preview must count no attachments even though they are requested, since the one image
    // named in the note does not belong to it. Its versions are handed back as the expected ones
    // for the transfer.
    const { attachmentCount, sourceVersions } = await make<NoteTransferPreview>('/note-transfers/preview', request)
    expect(attachmentCount).toBe(0)
    await make('/note-transfers', { ...request, expectedVersions: sourceVersions })
  },
  import: () =>
    make(`/export/import?workspaceId=${teamId}`, {
      notebookId: folder.id,
      notes: [{ title: 'From a file', content: trap(), contentText: '', contentFormat: 'markdown' }],
    }),
  'export and import': async () => {
    await sharedNote()
    const exported = await ann.fetch(`/api/settings/import-batches/package?workspaceId=${teamId}`)
    expect(exported.status).toBe(200)
    await imported(await exported.blob())
    // Mallory must find notes in the other team. Without this check, an import that brought
    // nothing would also leave the image hidden and pass.
    const { body } = await mallory.ask<NoteListItem[]>(`/notes?workspaceId=${otherTeamId}`)
    expect(body.length).toBeGreaterThan(0)
  },
  'ticked task': async () => {
    const task = await make<Task>(`/tasks?workspaceId=${teamId}`, { title: 'Paint', workspaceId: teamId })
    const title = `Paint ![](/api/task-attachments/${secret.id})`
    await mallory.ask(`/tasks/${task.id}`, { method: 'PUT', body: { title } })
    // Ann ticks the task but sends the title along unchanged, as a form with all fields would.
    // Sending the mention back must not count as adding it.
    await ann.ask(`/tasks/${task.id}`, { method: 'PUT', body: { title, description: 'all of it', isCompleted: 1 } })
  },
  'a task saved as a template': async () => {
    const task = await trappedTask()
    // Builds the items from the task with the application's own function, then applies the
    // template, so the mention is stored twice more in requests by Ann.
    const body = { name: 'House', items: buildTemplateItems(task, [task]) }
    const { id } = await make<TaskTemplate>(`/task-templates?workspaceId=${teamId}`, body)
    await make(`/task-templates/${id}/apply`, {})
  },
  'a task of a backup': async () => {
    const { id, title, description } = await trappedTask()
    // Copies the task once to the other team while the original exists, and once to the same team
    // after it was deleted.
    await make<Task>(`/tasks?workspaceId=${otherTeamId}`, { title, description, copyOf: id })
    await ann.ask(`/tasks/${id}`, { method: 'DELETE' })
    await make<Task>(`/tasks?workspaceId=${teamId}`, { title, description, copyOf: id })
  },
  'an archive of tasks with their pictures': async () => {
    const { id } = await trappedTask()
    // With `taskId` the picture is requested as part of the task, so even Ann gets 404, though she
    // can open her file directly.
    expect((await ann.fetch(`/api/task-attachments/${secret.id}?taskId=${id}`)).status).toBe(404)
  },
  'an archive of notes as Markdown': async () => {
    const { id, title, content } = await sharedNote()
    const notes = [{ id, title, markdown: content, inlineAssets: [] }]
    let { job } = await make<{ job: MarkdownExportJob }>('/export/markdown-package/jobs', { notes })
    // Any state other than waiting or building ends the loop, so a failed job reaches the
    // expectation below and is reported there. The note's one image has no inline asset and the
    // job must finish with one warning.
    while (job.state === 'queued' || job.state === 'building') {
      const answer = await ann.ask<{ job: MarkdownExportJob }>(`/export/markdown-package/jobs/${job.id}`)
      job = answer.body.job
    }
    expect(job).toMatchObject({ state: 'done', warnings: 1 })
  },
  'words of a note captured as a task': async () => {
    const { id } = await sharedNote()
    const capture = { title: 'One', description: trap(), excerpt: trap(), noteId: id, workspaceId: teamId }
    await make('/user-preferences/task-inbox/capture', capture)
  },
  'task template': async () => {
    const inTeam = `workspaceId=${teamId}`
    const item = { title: 'Paint', priority: 2 }
    const { id } = await make<TaskTemplate>(`/task-templates?${inTeam}`, { name: 'House', items: [item] })
    const items = [{ ...item, title: `Paint ![](/api/task-attachments/${secret.id})` }]
    // The elements are awaited in order: Mallory stores the mention first, then Ann sends the same
    // items with a new name. Both must succeed before the template is applied.
    const answers = [
      await mallory.ask(`/task-templates/${id}`, { method: 'PUT', body: { items } }),
      await ann.ask(`/task-templates/${id}`, { method: 'PUT', body: { name: 'Houses', items } }),
    ]
    expect(answers.map(({ status }) => status)).toEqual([200, 200])
    await make(`/task-templates/${id}/apply`, {})
  },
}

it.each(Object.entries(roads))('mentioning a file gives no access to it: %s', async (_, walk) => {
  await walk()
  // Ann's access is checked as well, because Mallory would also be refused if the image had simply
  // disappeared.
  expect([await sees(ann), await sees(mallory)]).toEqual([true, false])
})

it('shows files added by their owner to all readers, also in copies and after a restore', async () => {
  const note = await sharedNote('Hello')
  const photo = await upload((await make<Note>('/notes', { notebookId: own.id, title: 'Album' })).id)
  expect(await sees(mallory, photo)).toBe(false)
  const { content } = await write(note.id, `Hello ![](${photo.url})`)
  expect(await sees(mallory, photo)).toBe(true)
  await make(
    '/notes',
    { notebookId: folder.id, title: 'Copy', content, contentFormat: 'markdown', copyOf: note.id },
    mallory,
  )
  // The original goes last, after Mallory has made her copy, so from here on her access can come
  // only from that copy.
  await ann.ask(`/notes/${note.id}`, { method: 'DELETE' })
  expect(await sees(mallory, photo)).toBe(true)
})

it('keeps files visible in copies after the original note or task was deleted', async () => {
  const album = await make<Note>('/notes', { notebookId: own.id, title: 'Album' })
  const [photo, map] = [await upload(album.id), await upload(album.id)]
  const note = await write((await sharedNote('Hello')).id, `Hello ![](${photo.url})`)
  const task = await make<Task>(`/tasks?workspaceId=${teamId}`, { title: `Paint ![](${map.url})` })
  await ann.ask(`/notes/${note.id}`, { method: 'DELETE' })
  await ann.ask(`/tasks/${task.id}`, { method: 'DELETE' })
  // Both images must be hidden once their note and task are deleted. This makes sure that the
  // access found at the end comes from the new copies.
  expect([await sees(mallory, photo), await sees(mallory, map)]).toEqual([false, false])
  const { content, contentFormat } = note
  await make('/notes', { notebookId: folder.id, title: 'Copy', content, contentFormat, copyOf: note.id })
  await make(`/tasks?workspaceId=${teamId}`, { title: task.title, copyOf: task.id })
  expect([await sees(mallory, photo), await sees(mallory, map)]).toEqual([true, true])
})

// Each case creates a new task from Ann's content and deletes the original task, so the new one
// must give Mallory access by itself.
it.each<[string, (task: Task) => Promise<unknown>]>([
  [
    'template',
    async (task) => {
      const body = { name: 'House', items: buildTemplateItems(task, [task]) }
      const { id } = await make<TaskTemplate>(`/task-templates?workspaceId=${teamId}`, body)
      await ann.ask(`/tasks/${task.id}`, { method: 'DELETE' })
      // Mallory applies the template, but Ann built it from her own task. The picture must show
      // although the person who creates the final task does not own it.
      return make(`/task-templates/${id}/apply`, {}, mallory)
    },
  ],
  [
    'backup',
    async ({ id, title }) => {
      await make(`/tasks?workspaceId=${teamId}`, { title, copyOf: id })
      return ann.ask(`/tasks/${id}`, { method: 'DELETE' })
    },
  ],
  [
    'note',
    async ({ id, title }) => {
      // The note lies in Ann's private notebook, where Mallory cannot read it. Her access must
      // therefore come from the task captured in the team.
      const { id: noteId } = await make<Note>('/notes', { notebookId: own.id, content: title, contentText: '' })
      await ann.ask(`/tasks/${id}`, { method: 'DELETE' })
      return make('/user-preferences/task-inbox/capture', { title, excerpt: title, noteId, workspaceId: teamId })
    },
  ],
])('shows the pictures of whoever makes tasks of a %s', async (_, copy) => {
  const task = await make<Task>(`/tasks?workspaceId=${teamId}`, { title: `Paint ![](${secret.url})` })
  await copy(task)
  expect(await sees(mallory)).toBe(true)
})
