import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import type { AiProfile, AiReference, Note, Notebook } from '@/api/records'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import { startTestProvider, type TestProvider } from './testProvider'

let server: TestServer
let provider: TestProvider
let admin: TestClient

const post = (body: object) => ({ method: 'POST', body })
const put = (body: object) => ({ method: 'PUT', body })
/**
 * An empty key doesn't mean "delete": as tested below, a saved profile keeps its key if the
 * address stays the same.
 */
const form = (apiUrl: string, apiKey = '') => ({
  name: 'Test',
  provider: 'custom',
  apiUrl,
  apiKey,
  model: 'chat-small',
})

beforeAll(async () => {
  server = await startTestServer()
  provider = await startTestProvider()
  admin = await server.signIn()
})
afterAll(async () => {
  await server.close()
  await provider.close()
})
// The provider is shared, so a status that one test sets must not reach the next.
beforeEach(() => {
  provider.errorStatus = undefined
})

const enterProvider = (visitor: TestClient) =>
  visitor.ask<{ profile: AiProfile }>('/user-preferences/ai-profiles', post(form(provider.url, provider.key)))

/**
 * Reads a streamed answer to its end and takes it apart: `events` are the raw blocks, `said` is
 * the joined text, and `named` gets the data of the first event with that name, or undefined.
 */
async function stream(visitor: TestClient, path: string, body: object, language = 'en', more = {}) {
  const headers = { 'Content-Type': 'application/json', 'Accept-Language': language, ...more }
  const answer = await visitor.fetch(`/api${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
  // If the server closes the connection midway, reading fails although the status was already
  // sent. The fixed text lets tests compare this case.
  const text = await answer.text().catch(() => 'broken line')
  // A blank line ends each event. Blocks that start with a colon are comments, which keep the
  // connection alive.
  const events = text.split('\n\n').filter((event) => event && !event.startsWith(':'))
  // Joins the text pieces: `data: {"t":"Behind the "}` and `data: {"t":"boiler [1]."}` give
  // "Behind the boiler [1].".
  const message = [...text.matchAll(/^data: (\{"t":.*)$/gm)].map(([, data = '']) => JSON.parse(data).t).join('')
  const named = (name: string) =>
    /\ndata: (.*)/.exec(events.find((event) => event.startsWith(`event: ${name}`)) ?? '')?.[1]
  return { status: answer.status, text, events, said: message, named }
}

/**
 * The same text serves as content and as plain text. `fields` comes last and can add to the body
 * or replace parts of it, such as the notebook.
 */
async function write(visitor: TestClient, title: string, contentText: string, fields: object = {}): Promise<Note> {
  const body = { title, content: contentText, contentText, contentFormat: 'markdown', ...fields }
  return (await visitor.ask<Note>('/notes', post(body))).body
}

it('answers with excerpts of notes without a model, and with the model once configured', async () => {
  const ann = await server.register('ann')
  await write(ann, 'Cellar', 'The spare keys hang behind the boiler.')
  await write(ann, 'Garden', 'Tulips want sun.')
  await write(ann, 'Desk', 'Keyboards want no dust.')
  // Nobody has entered a provider yet, so the answer consists of excerpts. "Keyboards" in the
  // third note begins like "keys", but must not count as a match.
  const alone = await stream(ann, '/ai/ask', { question: 'Where are my keys?' })
  expect(alone.said).toContain('Cellar')
  expect(alone.said).toContain('spare keys')
  expect(alone.said).not.toMatch(/Garden|Desk/)
  expect((await ann.ask('/ai/chat', post({ action: 'polish', text: 'x' }))).body.code).toBe('AI_NOT_CONFIGURED')

  // The provider has a private address, which users may use only after an administrator has
  // configured it. Later tests enter it for their users alone and depend on the administrator's
  // entry.
  await enterProvider(admin)
  await enterProvider(ann)
  // The thoughts are split over two pieces, so the server has to recognise their end across the
  // border. Of the four pieces only the last two are passed on, which are the two unnamed events
  // below.
  provider.queueAnswers({ pieces: ['<think>They ask', ' for keys.</think>\n', 'Behind the ', 'boiler [1].'] })
  const body = { question: 'Where are my keys?', history: [{ role: 'user', content: 'Hello' }], mode: 'knowledge' }
  const answered = await stream(ann, '/user-preferences/ai-reliable/ask', body)
  expect(answered.said).toBe('Behind the boiler [1].')
  expect(answered.events.map((event) => /^event: (\w+)/.exec(event)?.[1])).toEqual([
    'references',
    'diagnostics',
    undefined,
    undefined,
    'done',
  ])
  expect((JSON.parse(answered.named('references') ?? '') as AiReference[])[0]?.title).toBe('Cellar')
  expect(JSON.parse(answered.named('diagnostics') ?? '').context.truncated).toBe(false)
  // The system prompt, the one message of the history, and the question.
  expect(provider.lastMessages().map(({ role }) => role)).toEqual(['system', 'user', 'user'])

  await ann.ask('/user-preferences/ai-reliable/config-enabled', put({ enabled: false }))
  // Once switched off, questions are still answered with excerpts, but nothing may reach the
  // provider: the number of requests has to stay the same.
  const count = provider.requests.length
  expect((await stream(ann, '/ai/ask', { question: 'keys' })).said).toContain('Cellar')
  expect((await ann.ask('/ai/chat', post({ action: 'polish', text: 'x' }))).body.code).toBe('AI_DISABLED')
  expect(provider.requests.length).toBe(count)
})

it('stores a conversation message by message', async () => {
  const ben = await server.register('ben')
  const { conversation } = (await ben.ask<{ conversation: { id: string } }>('/ai/conversations', post({}))).body
  const conversationId = conversation.id
  const store = (message: object) => ben.ask('/ai/chat-history', post({ conversationId, ...message }))
  // Stores 150 messages, from u-100 to a-249: even numbers are the user's, odd ones the
  // assistant's.
  for (let clock = 100; clock < 250; clock += 1) {
    const role = clock % 2 ? 'assistant' : 'user'
    await store({ id: `${role[0]}-${clock}`, role, content: `${clock}` })
  }
  const read = async () => {
    const path = `/ai/chat-history?limit=500&conversationId=${conversationId}`
    return (await ben.ask<{ messages: { id: string; content: string }[] }>(path)).body.messages
  }
  expect((await read()).length).toBe(150)
  await ben.ask(`/ai/chat-history/u-120?conversationId=${conversationId}`, { method: 'DELETE' })
  // An id that exists already is overwritten in its place, not appended. With u-120 deleted, 149
  // messages are left, and u-130 is at index 130 - 100 - 1 = 29.
  await store({ id: 'u-130', role: 'user', content: 'edited' })
  const edited = await read()
  expect(edited.length).toBe(149)
  expect(edited[29]).toMatchObject({ id: 'u-130', content: 'edited' })
  // Removes a-201 and all after it, 49 messages, before adding the new one. 149 - 49 + 1 gives the
  // 101 that the list of conversations reports below.
  await store({ id: 'a-900', role: 'assistant', content: 'anew', replaceFrom: 'a-201' })
  expect((await read()).slice(-2).map(({ id }) => id)).toEqual(['u-200', 'a-900'])

  // For others the conversation looks as if it didn't exist, both for reading and for writing.
  const stranger = await server.register('stranger')
  expect((await stranger.ask(`/ai/chat-history?conversationId=${conversationId}`)).status).toBe(404)
  expect((await stranger.ask('/ai/chat-history', post({ id: 'u-1', content: 'x', conversationId }))).status).toBe(404)
  const { conversations } = (await ben.ask<{ conversations: object[] }>('/ai/conversations')).body
  expect(conversations).toMatchObject([
    { id: conversationId, messageCount: 101, lastMessage: 'anew', lastRole: 'assistant' },
  ])
})

it('applies a repeated change of a prompt once, and merges changes of others', async () => {
  const cora = await server.register('cora')
  const base = { name: 'Letter', prompt: 'Write a letter' }
  const { id } = (await cora.ask<{ id: string }>('/ai/prompts', post(base))).body
  // Each call sends the same `base`, the state before any change, so the server has to merge
  // against what is stored by now.
  const save = async (prompt: string, writer: string) =>
    (await cora.ask(`/ai/prompts/${id}`, put({ prompt, base, writer }))).body
  await save('Write a kind letter', 'one')
  await save('Write a letter in French', 'other')
  // The writer's second text contains "kind" again, which must not be inserted twice, while "in
  // French" from the other writer has to survive.
  expect(await save('Write a kind and short letter', 'one')).toMatchObject({
    name: 'Letter',
    prompt: 'Write a kind and short letter in French',
  })
})

it('never sends a key to another address, and never returns it', async () => {
  const other = await startTestProvider()
  // Redirects to the second provider. The key was entered for the first address only, so it must
  // not follow.
  const detour = createServer((_, response) => response.writeHead(307, { Location: `${other.url}/models` }).end())
  await new Promise<void>((resolve) => detour.listen(0, '127.0.0.1', resolve))
  const away = `http://127.0.0.1:${(detour.address() as AddressInfo).port}`
  await admin.ask('/user-preferences/ai-profiles/discover-models', post(form(away, 'sk-mine')))
  expect(other.requests.filter(({ key }) => key === 'sk-mine')).toEqual([])
  detour.close()
  const { profile } = (await enterProvider(admin)).body
  expect(profile).toMatchObject({ apiKey: '', apiKeySet: true })
  const path = `/user-preferences/ai-profiles/${profile.id}`
  // Names the stored profile, but with another address. The stored key must stay behind, so the
  // request arrives with an empty one.
  await admin.ask('/user-preferences/ai-profiles/discover-models', post({ ...form(other.url), profileId: profile.id }))
  expect(other.requests.at(-1)?.key).toBe('')
  // The same address keeps the stored key; the next line changes the address, which drops it.
  expect((await admin.ask<{ profile: AiProfile }>(path, put(form(provider.url)))).body.profile.apiKeySet).toBe(true)
  expect((await admin.ask<{ profile: AiProfile }>(path, put(form(other.url)))).body.profile.apiKeySet).toBe(false)
  // Makes the provider refuse with 401. The key contains the word "secret", by which the check
  // below notices if an error message quotes it.
  await admin.ask(path, put(form(provider.url, 'sk-wrong-and-secret')))
  await admin.ask(`${path}/activate`, { method: 'PUT' })
  const test = await admin.ask('/ai/test', { method: 'POST', headers: { 'Accept-Language': 'zh-CN' } })
  expect(test.body).toMatchObject({ success: false, upstreamStatus: 401 })
  expect(test.body.error).toMatch(/^AI 服务拒绝了密钥/)
  expect(JSON.stringify(test.body)).not.toContain('secret')
  // The test route reports the refusal in its body, whereas a real question fails with 502 and
  // passes the provider's status along.
  const chat = await admin.ask('/ai/chat', post({ action: 'polish', text: 'x' }))
  expect(chat).toMatchObject({ status: 502, body: { upstreamStatus: 401 } })
  // The administrator is shared, so the profile gets a working key again.
  await admin.ask(path, put(form(provider.url, provider.key)))
  await other.close()
})

it('rejects an outdated change of a provider, but accepts the same key again', async () => {
  const dora = await server.register('dora')
  const opened = (await enterProvider(dora)).body.profile
  // What the form showed when it was opened. It stays the same for all saves below and is
  // therefore outdated after the first.
  const base = { ...form(provider.url), connection: opened.connection }
  const save = (fields: object) =>
    dora.ask(`/user-preferences/ai-profiles/${opened.id}`, put({ ...form(provider.url), base, ...fields }))
  const statuses: number[] = []
  // The second save asks for what is already stored and passes, as after a repeated request. The
  // third would replace a key that its base doesn't know, hence 409.
  for (const apiKey of ['sk-new', 'sk-new', 'sk-other']) statuses.push((await save({ apiKey })).status)
  expect(statuses).toEqual([200, 200, 409])
  expect((await save({ apiUrl: 'https://two.example/v1' })).body.code).toBe('CONNECTION_CHANGED')
  // A new name doesn't touch the connection, so it is accepted even with the outdated base, and
  // the key remains.
  expect((await save({ name: 'At home' })).body.profile).toMatchObject({ name: 'At home', apiKeySet: true })
})

it('allows users only those private addresses that an administrator has configured', async () => {
  const eve = await server.register('eve')
  // A second provider that no administrator has entered. Its list of requests must still be empty
  // at the end, which shows that the refusal comes before anything is sent.
  const hidden = await startTestProvider()
  const ask = (url: string) => eve.ask('/user-preferences/ai-profiles/discover-models', post(form(url, 'sk-test')))
  expect((await ask(provider.url)).status).toBe(200)
  expect((await ask(hidden.url)).body.code).toBe('PRIVATE_ADDRESS')
  // Link-local addresses are refused even to an administrator.
  const linkLocal = post(form('http://169.254.169.254/latest', 'x'))
  expect((await admin.ask('/user-preferences/ai-profiles/discover-models', linkLocal)).body.code).toBe(
    'PRIVATE_ADDRESS',
  )
  expect(hidden.requests.length).toBe(0)
  await hidden.close()
})

it('reports an interrupted provider, and cancels its request when the client disconnects', async () => {
  const finn = await server.register('finn')
  await enterProvider(finn)
  provider.queueAnswers({ pieces: ['Half an ans'], isCutOff: true })
  // This route supports events, so the text so far is followed by an `error` event in the user's
  // language. The chat route below has none and can only break the connection.
  const cut = await stream(finn, '/user-preferences/ai-reliable/ask', { question: 'Why?' }, 'zh')
  expect(cut.said).toBe('Half an ans')
  expect(cut.named('error')).toBe('AI 服务中断了回答')
  provider.queueAnswers({ pieces: ['Half an ans'], isCutOff: true })
  expect((await stream(finn, '/ai/chat', { action: 'explain', text: 'x' })).text).toBe('broken line')

  // The next question is answered.
  const question = { action: 'explain', text: 'again' }
  // Both requests carry the same key. The broken answer must not be repeated for the second one,
  // which has to reach the provider again.
  const key = { 'X-Request-Key': 'a-question-that-is-asked-twice' }
  provider.queueAnswers({ pieces: ['Half an ans'], isCutOff: true }, { pieces: ['A whole answer'] })
  expect((await stream(finn, '/ai/chat', question, 'en', key)).text).toBe('broken line')
  expect((await stream(finn, '/ai/chat', question, 'en', key)).said).toBe('A whole answer')

  provider.queueAnswers({ pieces: ['First'], isKeptOpen: true })
  const leaving = new AbortController()
  const init = { method: 'POST', signal: leaving.signal, headers: { 'Content-Type': 'application/json' } }
  const answer = await finn.fetch('/api/ai/chat', { ...init, body: JSON.stringify({ action: 'explain', text: 'x' }) })
  // Waits for the first piece, so that the client leaves in the middle of an answer.
  await answer.body?.getReader().read()
  leaving.abort()
  await expect.poll(() => provider.requests.at(-1)?.wasAborted).toBe(true)
  // Without pieces the provider says nothing, so here the client leaves before the answer has
  // begun.
  provider.queueAnswers({ isKeptOpen: true })
  const silent = new AbortController()
  const waiting = finn.fetch('/api/ai/chat', {
    ...init,
    signal: silent.signal,
    body: '{"action":"explain","text":"y"}',
  })
  // Without this wait, the client could leave before the provider has a request that can be
  // cancelled.
  await expect.poll(() => provider.lastMessages().at(-1)?.content).toContain('y')
  silent.abort()
  await expect(waiting).rejects.toThrow()
  await expect.poll(() => provider.requests.at(-1)?.wasAborted).toBe(true)
})

it('keeps the indentation of code, and retries once with a shorter text', async () => {
  const gil = await server.register('gil')
  await enterProvider(gil)
  const text = 'if (a) {\n    b()\n}'
  // The context is the same text with its indentation collapsed to single spaces. The prompt must
  // contain the indented one.
  await stream(gil, '/ai/chat', { action: 'polish', text, context: text.replace(/ +/g, ' ') })
  expect(provider.lastMessages()[1]?.content).toContain(text)
  // With no text selected, the context is what the model has to work on.
  await stream(gil, '/ai/chat', { action: 'custom', text: '', context: 'the records', customPrompt: 'Report.' })
  expect(provider.lastMessages()[1]?.content).toContain('the records')

  // 30 characters, 2000 times: 60,000 characters, of which the second try must send far fewer.
  const long = await write(gil, 'Long', 'Many words about lighthouses. '.repeat(2000))
  provider.queueAnswers(
    { status: 400, error: "This model's maximum context length is 4096 tokens." },
    { pieces: ['Well.'] },
  )
  const question = { question: 'What is it about?', mode: 'current-note', currentNoteId: long.id }
  const answered = await stream(gil, '/user-preferences/ai-reliable/ask', question)
  expect(answered.said).toBe('Well.')
  expect(JSON.parse(answered.named('diagnostics') ?? '').context).toMatchObject({ truncated: true })
  // The last two requests are the refused try and its repetition, which must be less than 0.6
  // times as long.
  const [first, second] = provider.requests.slice(-2).map(({ body }) => JSON.stringify(body).length)
  expect(second).toBeLessThan(first! * 0.6)
})

it('never uses unreadable, trashed or locked notes', async () => {
  const owner = await server.register('owner')
  // The word is in all three titles, so a search finds each note unless it is excluded. The word
  // after it tells which one got into the answer.
  const word = 'Zitronenfalter'
  const makeFolder = async (name: string) => (await owner.ask<Notebook>('/notebooks', post({ name }))).body
  const locked = await makeFolder('Locked')
  await write(owner, `${word} locked`, word, { notebookId: locked.id })
  const trashed = await write(owner, `${word} trashed`, word)
  await owner.ask(`/notes/${trashed.id}`, put({ isTrashed: 1 }))
  await write(owner, `${word} open`, 'Seen in May.')
  await owner.ask(`/knowledge-tree/nodes/notebook:${locked.id}/password`, put({ newPassword: 'four-words' }))
  const ask = async (visitor: TestClient, question = word) =>
    (await stream(visitor, '/user-preferences/ai-reliable/ask', { question })).text
  // The second question doesn't contain the word, so the rule is also checked where notes aren't
  // found by their text.
  for (const question of [word, 'what is new']) {
    const answer = await ask(owner, question)
    expect(answer).toContain('open')
    expect(answer).not.toMatch(/locked|trashed/)
  }
  // The question is the word itself, so the answer may neither show the owner's notes nor repeat
  // the question.
  expect(await ask(await server.register('nobody'))).not.toContain(word)
})

it('finds text in attached files, for users who may download them', async () => {
  const hal = await server.register('hal')
  const note = await write(hal, 'Insurance', 'See the policy.')
  const form = new FormData()
  form.append('noteId', note.id)
  form.append('file', new File(['clause,sum\nHailstorm,900'], 'policy.csv'))
  const file = (await (await hal.fetch('/api/attachments', { method: 'POST', body: form })).json()) as { id: string }
  // The note has to link to the file in its content, in addition to the upload that names the
  // note.
  const content = `See the [policy](/api/attachments/${file.id}).`
  await hal.ask(`/notes/${note.id}`, put({ content, version: note.version }))
  const sources = async () => {
    const { text } = await stream(hal, '/ai/ask', { question: 'Does a hailstorm count?' })
    return JSON.parse(/^data: (\[.*)$/m.exec(text)?.[1] ?? '[]') as AiReference[]
  }
  // The file's text may be searchable only some time after the upload, so the question is repeated
  // until the source appears. Its `id` is that of the note, and the file has its own field.
  await expect
    .poll(sources, { timeout: 20_000 })
    .toMatchObject([{ kind: 'attachment', id: note.id, title: 'policy.csv', attachmentId: file.id }])
  expect((await stream(hal, '/ai/ask', { question: 'What is new?' })).said).toContain('Insurance')
})
