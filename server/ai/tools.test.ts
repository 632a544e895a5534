/*
 * Tests the AI tools through the HTTP API: formatting notes, suggesting folders and subtasks,
 * drawing diagrams, and reading and importing documents. A test usually writes notes, decides what
 * the model answers, calls the route, and then checks the stored notes or the messages that
 * reached the model. The tests share one server, one user and one provider. Notes therefore pile
 * up from test to test, and a default answer stays until another replaces it, while queued answers
 * are used once. Work in the background is awaited by polling its job.
 */
import { zipSync } from 'fflate'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { BackgroundJob, Note, Notebook } from '@/api/records'
import type { BatchCounts, NotebookSuggestion } from '@/api/routes/ai'
import type { SuggestedSubtask, Task } from '@/api/routes/tasks'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import { startTestProvider, type TestProvider } from './testProvider'

let server: TestServer
let provider: TestProvider
let admin: TestClient

const post = (body: object) => ({ method: 'POST', body })

beforeAll(async () => {
  server = await startTestServer()
  provider = await startTestProvider()
  admin = await server.signIn()
  // The address and key come from the running provider, so it has to start before the profile is
  // saved.
  const profile = { name: 'Test', provider: 'custom', apiUrl: provider.url, apiKey: provider.key, model: 'chat-small' }
  await admin.ask('/user-preferences/ai-profiles', post(profile))
})
afterAll(async () => {
  await server.close()
  await provider.close()
})

/**
 * The content also serves as plain text. The extra fields come last, so a test can replace the
 * content and format while the plain text stays as given.
 */
const write = async (title: string, content: string, fields: object = {}) =>
  (
    await admin.ask<Note>(
      '/notes',
      post({ title, content, contentText: content, contentFormat: 'markdown', ...fields }),
    )
  ).body

const read = async (id: string) => (await admin.ask<Note>(`/notes/${id}`)).body

/** Extracts the text between the delimiters. */
const quoted = (text = '') => /^<[^>]+>\n([\s\S]*)\n<\/[^>]+>$/.exec(text)?.[1] ?? ''

/**
 * Formats all given notes in one job and waits for its counts.
 */
async function format(...notes: Note[]): Promise<BatchCounts> {
  const { body } = await admin.ask<{ job: BackgroundJob }>(
    '/ai/batch-format',
    post({ noteIds: notes.map(({ id }) => id) }),
  )
  return resultOf(body.job)
}

async function resultOf({ id }: BackgroundJob): Promise<BatchCounts> {
  // The result is undefined while the job runs, which is what the polling waits on.
  const look = async () => (await admin.ask<{ result?: BatchCounts }>(`/jobs/${id}`)).body.result
  await expect.poll(look, { timeout: 20_000 }).toBeDefined()
  // Asks once more, because the poll only asserts and returns no value.
  return (await look())!
}

it('formats notes without losing text, and skips notes that would lose something', async () => {
  // Undefined marks vanish when the document is turned into JSON, so plain text has no such field.
  const paragraph = (text: string, marks?: object[]) => ({
    type: 'paragraph',
    content: [{ type: 'text', text, marks }],
  })
  const rich = (...content: object[]) => ({
    contentFormat: 'tiptap-json',
    content: JSON.stringify({ type: 'doc', content }),
  })
  const link = { type: 'link', attrs: { href: 'https://example.org/plan' } }
  // The only note expected to succeed: its link can be written in Markdown and must still be there
  // afterwards.
  const plan = await write('Plan', 'Plan', rich(paragraph('Plan of the week'), paragraph('Buy seeds', [link])))
  const list = await write('List', 'Milk and bread\nTwo eggs')
  // Markdown has no colours, so formatting this note would lose something.
  const red = { type: 'textStyle', attrs: { color: '#ff0000' } }
  const colored = await write('Coloured', 'Stop', rich(paragraph('Stop', [red])))
  const locked = await write('Locked', 'Stay', { isLocked: 1 })
  provider.defaultAnswer = (messages) => {
    const text = quoted(messages.at(-1)?.content)
    // The fence around the whole answer must be removed, or the first block would not become a
    // heading. Removing "Two eggs" changes only the list, which makes it the note with lost words.
    return { pieces: ['```markdown\n# ', text.replace('Two eggs', ''), '\n```'] }
  }
  // One text names the reasons of all three failures, and the pattern also fixes their order.
  const reason = expect.stringMatching(/changed words.*colours.*locked/)
  expect(await format(plan, list, colored, locked)).toEqual({ success: 1, failed: 3, reason })
  const empty = await write('Empty', '', { contentFormat: 'tiptap-json', content: '' })
  expect(await format(empty)).toMatchObject({ failed: 1, reason: 'Some notes have no text.' })
  const formatted = await read(plan.id)
  expect(formatted.contentFormat).toBe('tiptap-json')
  expect(JSON.parse(formatted.content).content[0]).toMatchObject({ type: 'heading' })
  expect(formatted.content).toContain('https://example.org/plan')
  // Notes that failed must be exactly as they were written.
  for (const note of [list, colored, locked]) expect((await read(note.id)).content).toBe(note.content)
  const { versions } = (await admin.ask<{ versions: { changeSummary: string }[] }>(`/shares/note/${plan.id}/versions`))
    .body
  // Formatting adds a version with a summary of its own; the one listed after it has none.
  expect(versions.map(({ changeSummary }) => changeSummary)).toEqual(['Formatted by AI', null])
})

it('shows link titles to the model, and keeps the links unchanged', async () => {
  const jam = await write('Plum jam', 'Sugar and plums')
  // The token "sorna-title-auto" in rel belongs to a link whose text is expected to follow the
  // title of its note, as the checks after the renaming show.
  const marks = [
    { type: 'link', attrs: { href: `note:${jam.id}`, rel: 'noopener noreferrer nofollow sorna-title-auto' } },
  ]
  const content = [
    { type: 'text', text: 'First we cook ' },
    { type: 'text', text: 'Plum jam', marks },
  ]
  const rich = await write('Rich', 'First we cook Plum jam', {
    contentFormat: 'tiptap-json',
    content: JSON.stringify({ type: 'doc', content: [{ type: 'paragraph', content }] }),
  })
  // The same sentence in Markdown, where the link holds only the id and no title.
  const markdown = await write('Markdown', `First we cook [[note:${jam.id}]]`)
  // A change names the version that it is based on: 1 for the first renaming, 2 for the second.
  const rename = (title: string, version: number) =>
    admin.ask(`/notes/${jam.id}`, { method: 'PUT', body: { title, version } })
  await rename('Quince jam', 1)
  const asked: string[] = []
  provider.defaultAnswer = (messages) => {
    asked.push(quoted(messages.at(-1)?.content))
    // Gives the text back as a heading, including the link title that was added for the model.
    return { pieces: [`# ${asked.at(-1)}`] }
  }
  expect(await format(rich, markdown)).toEqual({ success: 2, failed: 0 })
  // The two notes are stored in different formats, but the model gets the same text for both, with
  // the new title "Quince jam" instead of "Plum jam".
  expect(asked).toEqual(Array(2).fill(`First we cook [[note:${jam.id}|Quince jam]]`))
  // The first part is the plain text before the link, which isn't checked. The link shows the new
  // title and has kept its token, so it can follow later titles too.
  expect(JSON.parse((await read(rich.id)).content).content[0]).toMatchObject({
    type: 'heading',
    content: [{}, { text: 'Quince jam', marks: [{ attrs: { rel: expect.stringContaining('sorna-title-auto') } }] }],
  })
  // The title was only for the model: the stored link is again without it.
  expect((await read(markdown.id)).content).toBe(`# First we cook [[note:${jam.id}]]`)
  provider.defaultAnswer = () => ({ pieces: ['Yes.'] })
  // Renames once more after the formatting, to show that the links in both notes still lead to the
  // current title.
  await rename('Fig jam', 2)
  for (const { id: currentNoteId } of [markdown, rich]) {
    const body = JSON.stringify({ question: 'What does this say?', mode: 'current-note', currentNoteId })
    const headers = { 'Content-Type': 'application/json' }
    // Reads the answer to its end, so that the request to the model is certain to be recorded
    // before the next line looks at it.
    await (await admin.fetch('/api/user-preferences/ai-reliable/ask', { method: 'POST', headers, body })).text()
    expect(JSON.stringify(provider.lastMessages())).toContain('First we cook Fig jam')
  }
})

it('removes delimiters repeated by a model', async () => {
  // "<3" starts like a delimiter but is text, so it must survive the removal.
  const note = await write('Marks', 'Milk <3\nTwo eggs')
  // Split between two chunks.
  provider.defaultAnswer = (messages) => ({ pieces: messages.at(-1)?.content.match(/[\s\S]{1,7}/g) ?? [] })
  // The model repeats its whole last message in pieces of seven characters. The opening mark with
  // its line break has 16, so it is spread over three pieces.
  expect(await format(note)).toEqual({ success: 1, failed: 0 })
  expect((await read(note.id)).content).toBe('Milk <3\nTwo eggs')
  const body = JSON.stringify({ action: 'polish', text: 'Milk' })
  const headers = { 'Content-Type': 'application/json' }
  const answer = await (await admin.fetch('/api/ai/chat', { method: 'POST', headers, body })).text()
  // The answer is a stream of events with a piece of text in each; only the joined pieces can be
  // compared.
  expect(Array.from(answer.matchAll(/"t":"([^"]*)"/g), ([, text]) => text).join('')).toBe('Milk')
})

it('keeps the ids of linked blocks', async () => {
  const id = 'blk_0b3e8c1a-1111-4111-8111-111111111111'
  // The id stands at the end of its line, after "^".
  const target = await write('Target', `First line\n\nSecond line ^${id}\n\nThird line`)
  // Another note refers to the block, so losing the id would break this link.
  await write('Source', `See [[note:${target.id}#blk:${id}]]`)
  provider.defaultAnswer = (messages) => ({ pieces: [quoted(messages.at(-1)?.content).replace('Second', '## Second')] })
  expect(provider.lastMessages().at(-1)?.content).not.toContain('^blk_')
  expect(await format(target)).toEqual({ success: 1, failed: 0 })
  // The model made the line a heading, and the id must still stand at the end of that same line.
  expect((await read(target.id)).content).toContain(`## Second line ^${id}`)
})

it('suggests only writable folders, and subtasks for a task', async () => {
  const make = async (name: string, parentId?: string) =>
    (await admin.ask<Notebook>('/notebooks', post({ name, parentId }))).body
  // The names form the path "Work / Reports" that the model sees and the suggestion returns.
  const work = await make('Work')
  const reports = await make('Reports', work.id)
  const closed = await make('Closed')
  // With a password of its own, this folder must not appear in the list for the model.
  await admin.ask(`/knowledge-tree/nodes/notebook:${closed.id}/password`, {
    method: 'PUT',
    body: { newPassword: 'four-words' },
  })
  const note = await write('Report', 'Numbers of May')
  provider.queueAnswers((messages) => {
    const list = messages[0]?.content ?? ''
    expect(list).not.toContain('Closed')
    // Reads the number from the prompt instead of assuming one, because the order of the folders
    // is not part of the test.
    const number = /(\d+): Work \/ Reports/.exec(list)?.[1]
    // Tests tolerance for a careless answer: words around the list, a confidence above the range
    // and a folder number that was not offered. The confidence 2 is expected back as 1, and folder
    // 99 is dropped.
    return { pieces: [`Here: [{"folder": ${number}, "confidence": 2, "reason": "fits"}, {"folder": 99}]`] }
  })
  const { suggestions } = (
    await admin.ask<{ suggestions: NotebookSuggestion[] }>('/ai/classify', post({ noteId: note.id }))
  ).body
  expect(suggestions).toEqual([
    { notebookId: reports.id, notebookName: 'Reports', path: 'Work / Reports', confidence: 1, reason: 'fits' },
  ])
  const task = (await admin.ask<Task>('/tasks', post({ title: 'Move house' }))).body
  // The second subtask has a blank title, so only "Pack" may come back.
  provider.queueAnswers({ pieces: ['[{"title": "Pack", "priority": 3, "dueDate": "2030-01-01"}, {"title": " "}]'] })
  const answer = await admin.ask<{ subtasks: SuggestedSubtask[] }>(
    `/tasks/${task.id}/ai-breakdown`,
    post({ lang: 'en' }),
  )
  expect(answer.body.subtasks).toMatchObject([{ title: 'Pack', priority: 3, dueDate: '2030-01-01' }])
  // The note is in the subfolder while the diagram is asked for its parent, so the text must be
  // collected from below as well.
  await write('Weekly', 'Sales rose.', { notebookId: reports.id })
  provider.queueAnswers({ pieces: ['```mermaid\nmindmap\n  Sales\n```'] })
  const drawn = await admin.ask<{ mermaid: string }>('/ai/notebook-mermaid', post({ notebookId: work.id }))
  // Only the source remains; the fence and its language are gone.
  expect(drawn.body.mermaid).toBe('mindmap\n  Sales')
  expect(provider.lastMessages().at(-1)?.content).toContain('Sales rose.')
})

/**
 * A minimal Word file: a zip archive with the content types, the relation that points to the main
 * document, and the document itself. Its heading names a style, but the archive has no part that
 * defines styles.
 */
const wordFile = () => {
  const text = (value: string) => new TextEncoder().encode(value)
  const types = 'application/vnd.openxmlformats'
  return zipSync({
    '[Content_Types].xml': text(
      `<?xml version="1.0"?><Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="rels" ContentType="${types}-package.relationships+xml"/><Override PartName="/word/document.xml" ContentType="${types}-officedocument.wordprocessingml.document.main+xml"/></Types>`,
    ),
    '_rels/.rels': text(
      '<?xml version="1.0"?><Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="r1" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/></Relationships>',
    ),
    'word/document.xml': text(
      '<?xml version="1.0"?><w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body><w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr><w:r><w:t>季度报告</w:t></w:r></w:p><w:p><w:r><w:rPr><w:b/></w:rPr><w:t>Sales</w:t></w:r><w:r><w:t xml:space="preserve"> rose.</w:t></w:r></w:p></w:body></w:document>',
    ),
  })
}

// Each row has a file name, the bytes and the expected Markdown. The Word heading may come out as
// a heading or as a plain paragraph. In the table, the byte order mark disappears, the bar in
// "a|b" is escaped and the line break within a cell becomes a <br>, since both would break the
// row. The embedded picture of the page leaves nothing behind. The bytes of the last file are not
// valid UTF-8, so its encoding has to be recognized.
it.each([
  ['report.DOCX', wordFile(), /^季度报告\s+\*\*Sales\*\* rose\.$|^# 季度报告\s+\*\*Sales\*\* rose\.$/],
  [
    'table.csv',
    new TextEncoder().encode('\ufeffname,"a|b"\r\nx,"1\n2"'),
    /^\| name \| a\\\|b \|\n\| --- \| --- \|\n\| x \| 1<br>2 \|$/,
  ],
  ['page.html', new TextEncoder().encode('<h2>Hi</h2><img src="data:image/png;base64,AAAA">'), /^## Hi$/],
  ['chinese.txt', new Uint8Array([0xd6, 0xd0, 0xce, 0xc4]), /^中文$/],
])('reads %s as Markdown', async (name, bytes, expected) => {
  // The file is created without a type, so its name is the only other hint to the format. The
  // first row has the extension in capitals for this reason.
  const form = new FormData()
  form.append('file', new File([bytes], name))
  const answer = await admin.fetch('/api/ai/parse-document', { method: 'POST', body: form })
  expect(((await answer.json()) as { markdown: string }).markdown).toMatch(expected)
})

it('says that a damaged document cannot be read', async () => {
  // Both files have the same content, so the extension makes the difference: a known format that
  // can't be read gives 422, an unsupported one 415.
  for (const [name, status] of [
    ['broken.docx', 422],
    ['sheet.xlsx', 415],
  ] as const) {
    const form = new FormData()
    form.append('file', new File(['no archive'], name))
    expect((await admin.fetch('/api/ai/parse-document', { method: 'POST', body: form })).status).toBe(status)
  }
})

it('imports documents as notes with their images', async () => {
  const form = new FormData()
  // The picture is embedded in the page as a data URL and must become a file of its own.
  const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
  form.append('files', new File([wordFile()], 'Report 2.docx'))
  form.append('files', new File([`<p>See <img src="data:image/png;base64,${dot}"></p>`], 'page.html'))
  // One damaged file must not stop the import of the other two.
  form.append('files', new File(['x'], 'broken.docx'))
  const answer = await admin.fetch('/api/ai/import-to-knowledge', { method: 'POST', body: form })
  // The upload is answered with a job, like the formatting of notes, so the same helper waits for
  // the counts.
  expect(await resultOf(((await answer.json()) as { job: BackgroundJob }).job)).toEqual({
    success: 2,
    failed: 1,
    reason: expect.stringContaining('damaged'),
  })
  const notes = (await admin.ask<Note[]>('/notes')).body
  // The title is the file name without its extension. If no note has it, the empty id makes the
  // following check fail.
  const page = await read(notes.find(({ title }) => title === 'page')?.id ?? '')
  // The data URL has been replaced by the address of an attachment, whose id has 36 characters.
  expect(page.content).toMatch(/!\[\]\(\/api\/attachments\/[0-9a-f-]{36}\)/)
  // The plain text of the note must contain the heading too, not only its formatted content.
  expect((await read(notes.find(({ title }) => title === 'Report 2')?.id ?? '')).contentText).toContain('季度报告')
})
