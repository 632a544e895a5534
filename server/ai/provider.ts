/*
 * Sends chat, model list and embedding requests to a provider and turns its failures into errors
 * that the user can read. Requests go through send, which hands back only 2xx responses; readJson
 * or the event parser then turns the body into plain records. What the provider itself reports
 * becomes an apiError, while trouble with the connection becomes a connectionError. Both have
 * status 502 and the same code, so isTooLong tells them apart by the upstream status and the
 * English text.
 */
import type { IncomingMessage } from 'node:http'
import { createParser } from 'eventsource-parser'
import type { AiModel } from '@/api/records'
import { isRecord } from '@/lib/isRecord'
import { HttpError, type LocalizedText } from '../httpError'
import { type ExternalResponse, requestExternal } from '../network/fetchExternal'
import { parseJson } from '../requests/json'
import type { Principal } from '../types'
import type { Configuration, Endpoint } from './configuration'
import { withoutReasoning } from './reasoning'

/*
 * Client for OpenAI-compatible APIs. Routes call `askModel` with messages from `prompts.ts`; the notes for a question
 * are selected by `findEvidence` (`evidence/`). Tests use `startTestProvider`.
 */

export interface ModelMessage {
  role: 'system' | 'user' | 'assistant'
  content: string
}

export type Provider = ReturnType<typeof createProvider>

/** Milliseconds. Long, because local models may have to be loaded first. */
const responseTimeout = 3 * 60_000
/** Milliseconds. */
const listTimeout = 30_000
/** Bytes. */
const maxResponseSize = 64 * 2 ** 20
/**
 * Characters of a provider's message that are kept in an error.
 */
const maxReasonLength = 500
/**
 * Also covers a timeout or an abort before the response has begun, because send catches these too.
 */
const unreachable = { en: 'The AI service cannot be reached.', zh: '无法连接 AI 服务' }
const tooSlow = { en: 'The AI service did not answer.', zh: 'AI 服务长时间没有响应' }
const interrupted = { en: 'The AI service broke off its answer.', zh: 'AI 服务中断了回答' }

export function createProvider(configuration: Configuration) {
  /** Streams the answer without reasoning. Throws 409 without a model, 502 for provider errors. `break` cancels it. */
  async function* askModel(
    user: Pick<Principal, 'id'>,
    messages: readonly ModelMessage[],
    { signal }: { signal?: AbortSignal } = {},
  ): AsyncGenerator<string, void, undefined> {
    // A generator's body runs only when somebody reads from it. A missing model therefore shows at
    // the first piece, not at the call.
    const { endpoint, model } = configuration.requireChatModel(user.id)
    yield* withoutReasoning(streamChat(endpoint, model, messages, signal))
  }

  return { askModel }
}

/**
 * If the stream fails midway, the text received so far is lost and the error goes to the caller. A
 * stream without pieces gives an empty string.
 */
export async function collectAnswer(pieces: AsyncIterable<string>): Promise<string> {
  let answer = ''
  for await (const piece of pieces) answer += piece
  return answer
}

/**
 * Yields the raw answer, with reasoning still in it. It ends normally only after a sign of
 * completion: a whole JSON answer, a finish reason or [DONE].
 */
export async function* streamChat(
  endpoint: Endpoint,
  model: string,
  messages: readonly ModelMessage[],
  signal?: AbortSignal,
): AsyncGenerator<string, void, undefined> {
  // Limits the silence, not the whole duration: each chunk restarts the timer, so a long answer
  // may take more than three minutes. AbortSignal.timeout could not be restarted.
  const idleController = new AbortController()
  let timer = setTimeout(() => idleController.abort(), responseTimeout)
  function restartTimer(): void {
    clearTimeout(timer)
    timer = setTimeout(() => idleController.abort(), responseTimeout)
  }
  const combinedSignal = signal ? AbortSignal.any([signal, idleController.signal]) : idleController.signal
  // Declared outside the try block so that the last step can close the connection.
  let body: IncomingMessage | undefined
  let isComplete = false
  try {
    const response = await send(endpoint, '/chat/completions', { model, messages, stream: true }, combinedSignal)
    body = response.body
    if (!response.headers['content-type']?.includes('event-stream')) {
      // Some providers don't support streaming.
      const completion = await readJson(response, endpoint)
      isComplete = true
      const text = contentOf(completion, 'message')
      // An empty string counts as an answer; only missing content is an error.
      if (text === undefined) throw apiError(endpoint, completion)
      yield text
      return
    }
    // The parser's callback can't yield, so it collects the texts here and the loop below hands
    // them out after each chunk.
    let received: string[] = []
    let failure: HttpError | undefined
    const parser = createParser({
      onEvent({ data }) {
        if (data.trim() === '[DONE]') {
          isComplete = true
          return
        }
        const value = parseRecord(data)
        // Only the first error is kept. It is thrown after the texts of the same chunk have been
        // passed on.
        if (value.error) failure ??= apiError(endpoint, value)
        const text = contentOf(value, 'delta')
        if (text) received.push(text)
        // A finish reason is enough, so a provider may close the stream without [DONE].
        if (firstChoice(value)?.finish_reason) isComplete = true
      },
    })
    // In streaming mode the decoder keeps the bytes of a character that is split between two
    // chunks, such as a Chinese one of three bytes.
    const decoder = new TextDecoder()
    for await (const chunk of body as AsyncIterable<Buffer>) {
      // Counts bytes, not events, so even a comment line that keeps the connection alive restarts
      // the timer.
      restartTimer()
      parser.feed(decoder.decode(chunk, { stream: true }))
      const pieces = received
      received = []
      for (const piece of pieces) yield piece
      if (failure) throw failure
    }
    // Not an HttpError, so the catch block turns it into the message about a broken-off answer.
    if (!isComplete) throw new Error('cut off')
  } catch (error) {
    if (error instanceof HttpError) throw error
    // Without the idle timeout, the cause is a broken connection, a cut-off answer or the caller's
    // own abort.
    throw idleController.signal.aborted ? connectionError(tooSlow) : connectionError(interrupted)
  } finally {
    // Also runs when the reader leaves its loop early. Destroying the body ends the request, and
    // without clearing the timer it would stay pending for up to three minutes.
    clearTimeout(timer)
    body?.destroy()
  }
}

/** Lists the models of a provider. Embedding models are recognized by their names, since the API doesn't mark them. */
export async function listModels(endpoint: Endpoint, signal?: AbortSignal): Promise<AiModel[]> {
  const response = await send(endpoint, '/models', undefined, withTimeout(listTimeout, signal))
  const { data } = await readJson(response, endpoint)
  // A 2xx answer without a list counts as a provider without models.
  if (!Array.isArray(data)) return []
  return data.flatMap(({ id, name }: { id?: unknown; name?: unknown }) => {
    if (typeof id !== 'string' || !id) return []
    return { id, name: typeof name === 'string' && name ? name : id, recommended: isEmbeddingModel(id) }
  })
}

/**
 * "bge-m3" is recognized by the short name, which must stand as a word of its own. "bge-reranker"
 * has it too, but is excluded.
 */
const isEmbeddingModel = (model: string) => /embed|\b(bge|gte|e5|m3e)\b/i.test(model) && !/rerank/i.test(model)

/**
 * Returns one vector for each text, in the order of the texts and all of one length, or throws.
 */
export async function embedTexts(
  endpoint: Endpoint,
  model: string,
  texts: readonly string[],
  signal?: AbortSignal,
): Promise<number[][]> {
  const response = await send(endpoint, '/embeddings', { model, input: texts }, withTimeout(responseTimeout, signal))
  const value = await readJson(response, endpoint)
  const data = Array.isArray(value.data) ? (value.data as { index?: number; embedding?: unknown }[]) : []
  const vectors: number[][] = []
  // The provider's index decides the place, so entries may arrive in another order. Without an
  // index, the position in the list counts.
  for (const [position, { index = position, embedding }] of data.entries()) {
    if (Array.isArray(embedding) && embedding.length > 0) vectors[index] = embedding
  }
  const [first] = vectors
  // An empty or missing vector leaves a gap in the list, which fails here like a differing length.
  // Without texts nothing is checked.
  if (texts.some((_, position) => !first || vectors[position]?.length !== first.length)) throw apiError(endpoint, value)
  return vectors
}

async function send(
  endpoint: Endpoint,
  path: string,
  body: object | undefined,
  signal: AbortSignal,
): Promise<ExternalResponse> {
  const url = new URL(endpoint.url)
  // Appends to the endpoint's own path, which resolving a path with a leading slash would replace:
  // "/v1/" and "/models" give "/v1/models".
  url.pathname = url.pathname.replace(/\/+$/, '') + path
  let response: ExternalResponse
  try {
    response = await requestExternal(url.href, {
      method: body ? 'POST' : 'GET',
      headers: {
        Accept: 'application/json, text/event-stream',
        ...(body && { 'Content-Type': 'application/json' }),
        ...(endpoint.key && { Authorization: `Bearer ${endpoint.key}` }),
      },
      body: body && JSON.stringify(body),
      signal,
      allowPrivateNetwork: endpoint.allowPrivateNetwork,
    })
  } catch (error) {
    // A refused private address keeps its own error; other failures all read as unreachable.
    throw error instanceof HttpError && error.code === 'PRIVATE_ADDRESS' ? error : connectionError(unreachable)
  }
  if (response.status >= 200 && response.status < 300) return response
  // If the error's body can't be read, the status alone is still reported.
  throw apiError(endpoint, await readJson(response, endpoint).catch(() => ({})), response.status)
}

/**
 * Unlike the timer in streamChat, arriving data doesn't extend this limit.
 */
function withTimeout(milliseconds: number, signal?: AbortSignal): AbortSignal {
  const timeout = AbortSignal.timeout(milliseconds)
  return signal ? AbortSignal.any([signal, timeout]) : timeout
}

async function readJson({ body }: ExternalResponse, endpoint: Endpoint): Promise<Record<string, unknown>> {
  const chunks: Buffer[] = []
  let size = 0
  try {
    for await (const chunk of body as AsyncIterable<Buffer>) {
      size += chunk.length
      // Caught just below, so an oversized body reads as a broken-off answer.
      if (size > maxResponseSize) throw new Error('too large')
      chunks.push(chunk)
    }
  } catch {
    throw connectionError(interrupted)
  }
  const text = Buffer.concat(chunks).toString()
  const value = parseRecord(text)
  if (Object.keys(value).length > 0) return value
  // A body that holds no JSON object, or an empty one, is passed on as an error text for apiError
  // to quote. An HTML page would tell the user nothing, so it leaves no reason.
  return { error: /^\s*</.test(text) ? '' : cleanErrorText(text, endpoint) }
}

function parseRecord(text: string): Record<string, unknown> {
  const value = parseJson(text)
  return isRecord(value) ? value : {}
}

/**
 * The fields come from outside and the cast checks nothing, so contentOf tests the type before
 * use.
 */
interface Choice {
  delta?: { content?: unknown }
  message?: { content?: unknown }
  finish_reason?: unknown
}

function firstChoice({ choices }: Record<string, unknown>): Choice | undefined {
  return Array.isArray(choices) ? (choices[0] as Choice | undefined) : undefined
}

function contentOf(value: Record<string, unknown>, name: 'delta' | 'message'): string | undefined {
  const content = firstChoice(value)?.[name]?.content
  return typeof content === 'string' ? content : undefined
}

/**
 * The key is replaced before the text is cut; otherwise a part of it could remain at the end.
 */
function cleanErrorText(text: string, { key }: Endpoint): string {
  return (key ? text.replaceAll(key, '•••') : text).replace(/\s+/g, ' ').trim().slice(0, maxReasonLength)
}

function apiError(
  endpoint: Endpoint,
  { error, message, detail }: Record<string, unknown>,
  status: number | null = null,
): HttpError {
  const nested = isRecord(error) ? error.message : error
  // Providers put their message in different places; the first text that isn't empty wins. Status
  // 429 with the message "Slow down" gives "The AI service is over its limit (429): Slow down".
  const reason = [nested, message, detail].find((text) => typeof text === 'string' && text !== '') as string | undefined
  const reasonText =
    reason === undefined
      ? { en: '.', zh: '' }
      : { en: `: ${cleanErrorText(reason, endpoint)}`, zh: `：${cleanErrorText(reason, endpoint)}` }
  const summary =
    status === 401 || status === 403
      ? { en: 'The AI service refused the key', zh: 'AI 服务拒绝了密钥' }
      : status === 429
        ? { en: 'The AI service is over its limit', zh: 'AI 服务已达到使用限额' }
        : { en: 'The AI service answered with an error', zh: 'AI 服务返回错误' }
  const statusText = status === null ? { en: '', zh: '' } : { en: ` (${status})`, zh: `（${status}）` }
  return new HttpError(
    502,
    'AI_PROVIDER_FAILED',
    { en: summary.en + statusText.en + reasonText.en, zh: summary.zh + statusText.zh + reasonText.zh },
    { upstreamStatus: status },
  )
}

const connectionError = (text: LocalizedText) =>
  new HttpError(502, 'AI_PROVIDER_FAILED', text, { upstreamStatus: null })

/** Whether the provider has rejected a text because of its length. */
export function isTooLong(error: unknown): boolean {
  if (!(error instanceof HttpError) || error.code !== 'AI_PROVIDER_FAILED') return false
  const { upstreamStatus } = error.details
  // This status is clear by itself. The others have many causes, so the message must also speak of
  // length or tokens. Connection errors have the status null, which becomes 0 and never matches.
  if (upstreamStatus === 413) return true
  return (
    [400, 422, 500].includes(Number(upstreamStatus)) && /context|token|too (long|large)|length/i.test(error.text.en)
  )
}
