import { t } from '@/i18n'
import { callServer } from './callServer'
import { folderUnlockHeaders } from './folderUnlock'
import type { AiReference, AiTurn } from './records'
import { failedAnswer, withQuery, workspaceQuery } from './routeHelpers'
import { getBaseUrl } from './serverAddress'

export type { AiReference, AiTurn }

type OnReferences = (references: AiReference[]) => void

const isDone = (payload: string) => payload.trim() === '[DONE]'

function readDataLines(event: string): string[] {
  return event.split('\n').flatMap((line) => {
    const text = line.trimStart()
    // One blank after the colon belongs to the framing, further ones to the text.
    return text.startsWith('data:') ? text.slice(5).replace(/^ /, '') : []
  })
}

/** Cuts buffered text into the payloads of its complete events, and the unfinished rest for the next call. */
export function parseSseEvents(text: string): { events: string[]; rest: string } {
  // A line end may be cut in two: whether its "\r" stands alone shows only with the next piece.
  const held = text.endsWith('\r') ? '\r' : ''
  const pieces = text
    .slice(0, text.length - held.length)
    .replace(/\r\n?/g, '\n')
    .split('\n\n')
  const tail = pieces.pop() ?? ''
  const events = pieces.flatMap((event) => {
    const lines = readDataLines(event)
    return lines.length > 0 ? lines.join('\n') : []
  })
  // Some back ends separate events by single line breaks.
  if (events.length === 0 && tail.split('data:').length > 2) {
    const end = tail.lastIndexOf('\n')
    return { events: readDataLines(tail.slice(0, Math.max(end, 0))), rest: tail.slice(end + 1) + held }
  }
  return { events, rest: tail + held }
}

/** The JSON values that stand one after the other in a payload, or the trimmed payload alone. */
export function splitJsonValues(payload: string): string[] {
  const text = payload.trim()
  if (!/^[{[]/.test(text)) return [text]
  const values: string[] = []
  let depth = 0
  let start = 0
  let inString = false
  for (let index = 0; index < text.length; index += 1) {
    const character = text[index]
    if (inString) {
      if (character === '\\') index += 1
      else if (character === '"') inString = false
    } else if (character === '"') {
      inString = true
    } else if (character === '{' || character === '[') {
      if (depth === 0) start = index
      depth += 1
    } else if (character === '}' || character === ']') {
      depth -= 1
      if (depth === 0) values.push(text.slice(start, index + 1))
    }
  }
  return values.length > 0 ? values : [text]
}

/** The text of one JSON value; none when it only informs. `null`: not a value of the protocol. */
function readValue(json: string, onReferences?: OnReferences): string[] | null {
  let value: unknown
  try {
    value = JSON.parse(json)
  } catch {
    return null
  }
  if (Array.isArray(value)) {
    onReferences?.(value)
    return []
  }
  const { t, mode } = (value ?? {}) as Record<string, unknown>
  if (typeof t === 'string') return [t]
  return typeof mode === 'string' ? [] : null
}

/** The pieces of text in one payload. Whatever is not of the protocol is text as it stands. */
export function decodeSsePayload(payload: string, onReferences?: OnReferences): string[] {
  if (isDone(payload)) return []
  const whole = readValue(payload, onReferences)
  if (whole) return whole
  const values = splitJsonValues(payload)
  return values.length > 1 ? values.flatMap((value) => readValue(value, onReferences) ?? [value]) : [payload]
}

function streamAnswer(
  path: string,
  question: object,
  signal?: AbortSignal,
  onChunk?: (chunk: string) => void,
  onReferences?: OnReferences,
): Promise<string> {
  const call = {
    method: 'POST',
    // An opened folder may be asked about.
    headers: { 'Content-Type': 'application/json', ...folderUnlockHeaders() },
    body: JSON.stringify(question),
    signal,
  }
  return callServer(getBaseUrl() + path, call, async (response) => {
    if (!response.ok) throw await failedAnswer(response, (status) => t('api.failed.ai', { status }))
    return readAnswer(response, onChunk, onReferences)
  })
}

async function readAnswer(
  response: Response,
  onChunk?: (chunk: string) => void,
  onReferences?: OnReferences,
): Promise<string> {
  let answer = ''
  /** Tells whether the answer is complete. */
  const take = (payloads: string[]) => {
    for (const payload of payloads) {
      if (isDone(payload)) return true
      for (const chunk of decodeSsePayload(payload, onReferences)) {
        if (!chunk) continue
        answer += chunk
        onChunk?.(chunk)
      }
    }
    return false
  }

  if (!response.body) {
    take(parseSseEvents(`${await response.text()}\n\n`).events)
    return answer
  }
  const reader = response.body.getReader()
  const decoder = new TextDecoder()
  let buffer = ''
  try {
    while (true) {
      const { done, value } = await reader.read()
      buffer += done ? `${decoder.decode()}\n\n` : decoder.decode(value, { stream: true })
      const { events, rest } = parseSseEvents(buffer)
      buffer = rest
      if (take(events) || done) return answer
    }
  } finally {
    // After the end there is nothing left to cancel.
    reader.cancel().catch(() => {})
  }
}

/** The writing assistant. Gives the whole text; `onChunk` gets it piece by piece as it arrives. */
export function aiChat(
  action: string,
  text: string,
  context?: string,
  onChunk?: (chunk: string) => void,
  customPrompt?: string,
  signal?: AbortSignal,
): Promise<string> {
  return streamAnswer('/ai/chat', { action, text, context, customPrompt: customPrompt || undefined }, signal, onChunk)
}

export interface AiAskOptions {
  notebookId?: string
  includeChildren?: boolean
  signal?: AbortSignal
}

/** A question to the knowledge base, or to one notebook of it. */
export function aiAsk(
  question: string,
  history: readonly AiTurn[],
  onChunk?: (chunk: string) => void,
  onReferences?: OnReferences,
  { notebookId, includeChildren, signal }: AiAskOptions = {},
): Promise<string> {
  const body = { question, history, notebookId, includeChildren }
  return streamAnswer(withQuery('/ai/ask', workspaceQuery()), body, signal, onChunk, (references) => {
    if (references[0]?.id && references[0].title) onReferences?.(references)
  })
}
