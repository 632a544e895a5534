import { t } from '@/i18n'
import { callServer } from './callServer'
import { saveBlobToDevice } from './downloadLink'
import { readEvents } from './eventStream'
import { folderUnlockHeaders } from './folderUnlock'
import type { AiDiagnostics, AiReference, AiReliableStatus, ReliableAskRequest } from './records'
import { directJson, readErrorResponse, requestFailed, withQuery, workspaceQuery } from './routeHelpers'
import { getBaseUrl } from './serverAddress'
import { withBase } from './updateBody'
import './texts'

/* The stream also has references and diagnostics. Its events are named, unlike those of `answerStream.ts`. */

export function getAiReliableStatus(): Promise<AiReliableStatus> {
  return directJson<AiReliableStatus>(reliablePath('/status'), { cache: 'no-store', failure: requestFailed })
}

const reliablePath = (path: string) => withQuery(`/user-preferences/ai-reliable${path}`, workspaceQuery())

/** false: no text is sent to any AI provider. */
export function setAiConfigEnabled(enabled: boolean): Promise<AiReliableStatus> {
  return directJson<AiReliableStatus>(reliablePath('/config-enabled'), {
    method: 'PUT',
    body: withBase({ enabled }, 'one value'),
    failure: requestFailed,
  })
}

interface ReliableAskCallbacks {
  onChunk?(text: string): void
  onReferences?(references: AiReference[]): void
  onDiagnostics?(diagnostics: AiDiagnostics): void
}

/** Returns the whole answer; `onChunk` gets each part as it arrives. */
export function reliableAsk(
  request: ReliableAskRequest,
  callbacks: ReliableAskCallbacks = {},
  signal?: AbortSignal,
): Promise<string> {
  const call = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...folderUnlockHeaders() },
    body: JSON.stringify(request),
    signal,
  }
  return callServer(getBaseUrl() + reliablePath('/ask'), call, async (response) => {
    if (!response.ok) throw await readErrorResponse(response, requestFailed)
    return readAnswer(response, callbacks)
  })
}

async function readAnswer(response: Response, callbacks: ReliableAskCallbacks): Promise<string> {
  let answer = ''
  await readEvents(response, ({ event, data }) => {
    if (event === 'done' || data.trim() === '[DONE]') return true
    if (event === 'references') passParsed(data, callbacks.onReferences)
    else if (event === 'diagnostics') passParsed(data, callbacks.onDiagnostics)
    else if (event === 'error') throw new Error(data || t('answerStream.aiRequestFailed'))
    else {
      const text = extractStreamText(data)
      answer += text
      if (text) callbacks.onChunk?.(text)
    }
    return false
  })
  return answer
}

/** Ignores invalid JSON, since the answer is useful without references and diagnostics. */
function passParsed<T>(json: string, receive?: (value: T) => void): void {
  try {
    receive?.(JSON.parse(json))
  } catch {
    // Shown without them.
  }
}

/** Text is sent as JSON to preserve spaces and line breaks. Anything else is plain text. */
export function extractStreamText(data: string): string {
  let value: unknown
  try {
    value = JSON.parse(data)
  } catch {
    return data
  }
  if (typeof value === 'string') return value
  const { t: text, content } = (value ?? {}) as Record<string, unknown>
  if (typeof text === 'string') return text
  return typeof content === 'string' ? content : ''
}

export function downloadAiDiagnostics(diagnostics: AiDiagnostics): Promise<unknown> {
  const type = 'application/json;charset=utf-8'
  const file = new Blob([JSON.stringify(diagnostics, null, 2)], { type })
  return saveBlobToDevice(file, `sorna-ai-diagnostics-${diagnostics.requestId}.json`)
}
