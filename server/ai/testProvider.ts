/*
 * Imitates a model provider in the same process, with answers that the test decides. The returned
 * object and the request handler share their state: a test changes fields or queues answers at run
 * time, and the handler reads them at each request. A request is recorded first, then checked for
 * a forced error and the key, and only then answered by its path. Chat answers are streamed as
 * events, and can be slow, cut off or left open. Embeddings are computed from the words, so that
 * similarity is repeatable.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { toIndexedText } from '../notes/searchText'
import type { ModelMessage } from './provider'

/**
 * A status takes precedence over everything else, and isKeptOpen over isCutOff. With no fields
 * set, the answer is complete but empty.
 */
export interface TestAnswer {
  pieces?: string[]
  /** Milliseconds before each piece. */
  pause?: number
  /** Closes the connection after the last chunk. */
  isCutOff?: boolean
  /**
   * Sends the pieces but no end, and leaves the connection open.
   */
  isKeptOpen?: boolean
  status?: number
  /**
   * Only used together with a status.
   */
  error?: string
}

export interface TestRequest {
  path: string
  key: string
  body: { model?: string; messages?: ModelMessage[]; input?: string[] }
  /** The client disconnected before the answer was complete. */
  wasAborted: boolean
}

/**
 * A function sees the messages of the request, so that its answer can depend on them.
 */
type ConfiguredAnswer = TestAnswer | ((messages: readonly ModelMessage[]) => TestAnswer)
export type TestProvider = Awaited<ReturnType<typeof startTestProvider>>

/** Synonyms, so that texts without common words can be similar. */
const synonyms = [
  ['holiday', 'vacation', 'trip', '假期', '旅行'],
  ['car', 'vehicle', 'automobile', '汽车', '车辆'],
  ['salary', 'wage', 'pay', '工资', '薪水'],
  ['doctor', 'physician', '医生', '大夫'],
]

/** An OpenAI-compatible server on a free port: for tests, journeys and measurements. */
export async function startTestProvider({ port = 0, key = 'sk-test' }: { port?: number; key?: string } = {}) {
  const requests: TestRequest[] = []
  const answers: ConfiguredAnswer[] = []
  const provider = {
    url: '',
    key,
    requests,
    /** If set, every request fails with this status. */
    errorStatus: undefined as number | undefined,
    /** Delay of embedding requests in milliseconds. */
    embeddingDelay: 0,
    rejectedText: undefined as RegExp | undefined,
    defaultAnswer: { pieces: ['Hello ', 'world.'] } as ConfiguredAnswer,
    // Each queued answer serves one chat request, in order; after that, defaultAnswer applies
    // again.
    queueAnswers: (...next: ConfiguredAnswer[]) => void answers.push(...next),
    lastMessages: () => requests.findLast(({ path }) => path === '/chat/completions')?.body.messages ?? [],
    close: () =>
      new Promise<void>((resolve) => {
        // Answers that are kept open would otherwise hold up the close for good.
        server.closeAllConnections()
        server.close(() => resolve())
      }),
  }

  const server = createServer(async (request, response) => {
    const path = (request.url ?? '').replace(/^\/v1/, '')
    const body = await readBody(request)
    const sentKey = request.headers.authorization?.replace(/^Bearer /, '') ?? ''
    const recordedRequest: TestRequest = { path, key: sentKey, body, wasAborted: false }
    // Recorded before the checks, so refused requests are in the list as well.
    requests.push(recordedRequest)
    response.on('close', () => {
      // The event also comes after a complete answer; only the finished flag tells the two apart.
      recordedRequest.wasAborted = !response.writableFinished
    })
    if (provider.errorStatus) return refuse(response, provider.errorStatus, 'Not now.')
    // The message repeats the key that was sent, so cleanErrorText has something to hide.
    if (sentKey !== key) return refuse(response, 401, `Incorrect API key provided: ${sentKey}`)
    if (path === '/models') {
      const data = ['chat-small', 'text-embedding-test'].map((id) => ({ id, object: 'model' }))
      return send(response, { object: 'list', data })
    }
    if (path === '/embeddings') {
      // The input may be a single text or a list; flattening makes a list of both.
      const texts = [body.input ?? []].flat()
      if (provider.rejectedText && texts.some((text) => provider.rejectedText?.test(text))) {
        return refuse(response, 400, 'No.')
      }
      if (provider.embeddingDelay) await new Promise((resolve) => setTimeout(resolve, provider.embeddingDelay))
      return send(response, { data: texts.map((text, index) => ({ index, embedding: vectorOf(text) })) })
    }
    if (path !== '/chat/completions') return refuse(response, 404, 'Unknown path.')
    // Taken only here, so listing models or embedding texts uses up no queued answer.
    const next = answers.shift() ?? provider.defaultAnswer
    return stream(response, typeof next === 'function' ? next(body.messages ?? []) : next)
  })
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve))
  // With port 0 the system chooses a port, which is known only once the server listens.
  provider.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
  return provider
}

async function readBody(request: IncomingMessage): Promise<TestRequest['body']> {
  let text = ''
  for await (const chunk of request) text += chunk
  // Requests without a body, such as the one for the models, give an empty object.
  return text ? JSON.parse(text) : {}
}

function send(response: ServerResponse, value: object, status = 200): void {
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(value))
}

function refuse(response: ServerResponse, status: number, message: string): void {
  send(response, { error: { message, type: 'test' } }, status)
}

async function stream(
  response: ServerResponse,
  { pieces = [], pause = 0, isCutOff, isKeptOpen, status, error = 'The model failed.' }: TestAnswer,
): Promise<void> {
  if (status) {
    refuse(response, status, error)
    return
  }
  // Sends the headers at once, so that the client has its response even while the first piece is
  // paused.
  response.writeHead(200, { 'Content-Type': 'text/event-stream' }).flushHeaders()
  const write = (value: object) => response.write(`data: ${JSON.stringify(value)}\n\n`)
  for (const content of pieces) {
    if (pause) await new Promise((resolve) => setTimeout(resolve, pause))
    // The client may have left during the pause.
    if (response.destroyed) return
    write({ choices: [{ index: 0, delta: { content }, finish_reason: null }] })
  }
  if (isKeptOpen) return
  if (isCutOff) {
    // The short delay lets the written pieces go out first. No finish reason is sent, so the
    // client can notice the cut.
    setTimeout(() => response.destroy(), 20)
    return
  }
  write({ choices: [{ index: 0, delta: {}, finish_reason: 'stop' }] })
  response.end('data: [DONE]\n\n')
}

const dimension = 128

/** Creates similar vectors for texts with equal or synonymous words. */
function vectorOf(text: string): number[] {
  const vector = new Array<number>(dimension).fill(0)
  const plain = text.toLowerCase()
  // Looks for parts of words, so "payment" also counts as "pay". "Holiday" and "trip" both give
  // "meaning0".
  const meanings = synonyms.flatMap((words, index) =>
    words.some((word) => plain.includes(word)) ? `meaning${index}` : [],
  )
  // A shared meaning weighs six times as much as a shared word, so synonyms outweigh different
  // wording.
  for (const [weight, words] of [
    [1, toIndexedText(plain).match(/[\p{L}\p{N}]+/gu) ?? []],
    [6, meanings],
  ] as const) {
    for (const word of words) {
      let hash = 7
      // The shift keeps the hash an unsigned 32-bit number. For "a" it is 7 * 31 + 97 = 314, which
      // raises place 58 (314 % 128) by 1 and lowers place 1 (314 >>> 8) by a half.
      for (const character of word) hash = (hash * 31 + character.charCodeAt(0)) >>> 0
      const [up, down] = [hash % dimension, (hash >>> 8) % dimension]
      vector[up] = (vector[up] ?? 0) + weight
      vector[down] = (vector[down] ?? 0) - weight / 2
    }
  }
  // Vectors get the length 1, so their dot product is the cosine. A text without words stays all
  // zero instead of being divided by zero.
  const length = Math.hypot(...vector) || 1
  return vector.map((value) => value / length)
}
