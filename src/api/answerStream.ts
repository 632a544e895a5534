import { t } from '@/i18n'
import { callServer } from './callServer'
import { readEvents } from './eventStream'
import { folderUnlockHeaders } from './folderUnlock'
import type { AiReference, AiTurn } from './records'
import { readErrorResponse, withQuery, workspaceQuery } from './routeHelpers'
import { getBaseUrl } from './serverAddress'

export type { AiReference, AiTurn }

/** Runs an action of the writing assistant. Returns the whole text; `onChunk` gets each part as it arrives. */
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

type OnReferences = (references: AiReference[]) => void

function streamAnswer(
  path: string,
  question: object,
  signal?: AbortSignal,
  onChunk?: (chunk: string) => void,
  onReferences?: OnReferences,
): Promise<string> {
  const call = {
    method: 'POST',
    // Includes the notes of unlocked folders.
    headers: { 'Content-Type': 'application/json', ...folderUnlockHeaders() },
    body: JSON.stringify(question),
    signal,
  }
  return callServer(getBaseUrl() + path, call, async (response) => {
    if (!response.ok) throw await readErrorResponse(response, (status) => t('api.failed.ai', { status }))
    return readAnswer(response, onChunk, onReferences)
  })
}

async function readAnswer(
  response: Response,
  onChunk?: (chunk: string) => void,
  onReferences?: OnReferences,
): Promise<string> {
  let answer = ''
  await readEvents(response, ({ data }) => {
    if (data.trim() === '[DONE]') return true
    for (const chunk of readPayload(data, onReferences)) {
      if (!chunk) continue
      answer += chunk
      onChunk?.(chunk)
    }
    return false
  }).catch((error) => {
    // A `TypeError` would mean that the server is offline, but it had begun to answer.
    throw error instanceof TypeError ? new Error(t('api.aiBrokeOff'), { cause: error }) : error
  })
  return answer
}

/** The text parts of one payload. Payloads that don't follow the protocol are plain text. */
function readPayload(payload: string, onReferences?: OnReferences): string[] {
  const whole = readValue(payload, onReferences)
  if (whole) return whole
  const values = splitJsonValues(payload)
  return values.length > 1 ? values.flatMap((value) => readValue(value, onReferences) ?? [value]) : [payload]
}

/** Splits concatenated JSON values. Returns the trimmed payload if there are none. */
function splitJsonValues(payload: string): string[] {
  const text = payload.trim()
  if (!/^[{[]/.test(text)) return [text]
  const values: string[] = []
  let depth = 0
  let start = 0
  let isInString = false
  for (let index = 0; index < text.length; index += 1) {
    const character = text[index]
    if (isInString) {
      if (character === '\\') index += 1
      else if (character === '"') isInString = false
    } else if (character === '"') isInString = true
    else if (character === '{' || character === '[') {
      if (depth === 0) start = index
      depth += 1
    } else if (character === '}' || character === ']') {
      depth -= 1
      if (depth === 0) values.push(text.slice(start, index + 1))
    }
  }
  return values.length > 0 ? values : [text]
}

/** The text of a JSON value, empty for metadata. null: not part of the protocol. */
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

interface AiAskOptions {
  notebookId?: string
  includeChildren?: boolean
  signal?: AbortSignal
}

/** Asks the AI about the whole knowledge base, or about one notebook. */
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
