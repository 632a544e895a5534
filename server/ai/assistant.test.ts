import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import type { AiProfile, AiReference, Note } from '@/api/records'
import { startTestServer, type Visitor } from '../testServer'
import { startTestProvider } from './testProvider'

let server: Awaited<ReturnType<typeof startTestServer>>
let provider: Awaited<ReturnType<typeof startTestProvider>>
let admin: Visitor

const post = (body: object) => ({ method: 'POST', body })
const put = (body: object) => ({ method: 'PUT', body })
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
beforeEach(() => {
  provider.refusal = undefined
})

const enterProvider = (visitor: Visitor) =>
  visitor.ask<{ profile: AiProfile }>('/user-preferences/ai-profiles', post(form(provider.url, provider.key)))

async function stream(visitor: Visitor, path: string, body: object, language = 'en') {
  const headers = { 'Content-Type': 'application/json', 'Accept-Language': language }
  const answer = await visitor.fetch(`/api${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
  const text = await answer.text().catch(() => 'broken line')
  const events = text.split('\n\n').filter((event) => event && !event.startsWith(':'))
  const said = [...text.matchAll(/^data: (\{"t":.*)$/gm)].map(([, data = '']) => JSON.parse(data).t).join('')
  const named = (name: string) =>
    /\ndata: (.*)/.exec(events.find((event) => event.startsWith(`event: ${name}`)) ?? '')?.[1]
  return { status: answer.status, text, events, said, named }
}

async function write(visitor: Visitor, title: string, contentText: string, fields: object = {}): Promise<Note> {
  const body = { title, content: contentText, contentText, contentFormat: 'markdown', ...fields }
  return (await visitor.ask<Note>('/notes', post(body))).body
}

it('answers from notes without a model, and from the model once there is one', async () => {
  const ann = await server.register('ann')
  await write(ann, 'Cellar', 'The spare keys hang behind the boiler.')
  await write(ann, 'Garden', 'Tulips want sun.')
  const alone = await stream(ann, '/ai/ask', { question: 'Where are my keys?' })
  expect(alone.said).toContain('Cellar')
  expect(alone.said).toContain('spare keys')
  expect(alone.said).not.toContain('Garden')
  expect((await ann.ask('/ai/chat', post({ action: 'polish', text: 'x' }))).body.code).toBe('AI_NOT_CONFIGURED')

  await enterProvider(admin)
  await enterProvider(ann)
  provider.answer({ pieces: ['<think>They ask', ' for keys.</think>\n', 'Behind the ', 'boiler [1].'] })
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
  expect(provider.lastMessages().map(({ role }) => role)).toEqual(['system', 'user', 'user'])

  await ann.ask('/user-preferences/ai-reliable/config-enabled', put({ enabled: false }))
  const count = provider.requests.length
  expect((await stream(ann, '/ai/ask', { question: 'keys' })).said).toContain('Cellar')
  expect((await ann.ask('/ai/chat', post({ action: 'polish', text: 'x' }))).body.code).toBe('AI_DISABLED')
  expect(provider.requests.length).toBe(count)
})
