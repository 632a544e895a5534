/*
 * Splits a note at its headings and undoes such a split. Both calls go through
 * `postNoteSplitRequest`, which turns refusals by the server and timeouts into a `NoteSplitError`,
 * so callers can decide by `code`.
 */
import { resolvedLanguage, t } from '@/i18n'
import { callServer, isAbort } from '../callServer'
import type { Note, NoteSplitRequest, NoteSplitResult } from '../records'
import { route } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import '../texts'

const requestTimeout = 60_000

export class NoteSplitError extends Error {
  override readonly name = 'NoteSplitError'

  constructor(
    message: string,
    readonly code?: string,
    /** undefined after a timeout. */
    readonly status?: number,
    readonly currentVersion?: number,
    readonly blockLinkCount?: number,
  ) {
    super(message)
  }
}

export function splitNoteByHeadings(noteId: string, request: NoteSplitRequest): Promise<NoteSplitResult> {
  return postNoteSplitRequest(route`/notes/${noteId}/split`, request)
}

/**
 * `operationId` names the split to undo. The empty object keeps the body valid JSON.
 */
export function undoNoteSplit(noteId: string, operationId: string): Promise<{ sourceNote: Note }> {
  return postNoteSplitRequest(route`/notes/${noteId}/split/${operationId}/undo`, {})
}

/** Never queued: by the time it is sent, the note may have changed. */
async function postNoteSplitRequest<T>(path: string, body: object): Promise<T> {
  const call = {
    method: 'POST',
    // The server creates titles for sections without one.
    headers: { 'Content-Type': 'application/json', 'Accept-Language': resolvedLanguage() },
    body: JSON.stringify(body),
    timeout: requestTimeout,
  }
  try {
    // `await` is needed here: without it, a rejected call would bypass the `catch` below and a
    // timeout would reach the caller untranslated.
    return await callServer(getBaseUrl() + path, call, async (response) => {
      // A body that isn't JSON, or is null, becomes `{}`. An HTML page with status 502 thus gives
      // the message 'HTTP 502' and no code.
      const answer = (await response.json().catch(() => null)) ?? {}
      if (response.ok) return answer as T
      const { error, code, currentVersion, blockLinkCount } = answer as Record<string, unknown>
      throw new NoteSplitError(
        typeof error === 'string' ? error : `HTTP ${response.status}`,
        typeof code === 'string' ? code : undefined,
        response.status,
        typeof currentVersion === 'number' ? currentVersion : undefined,
        typeof blockLinkCount === 'number' ? blockLinkCount : undefined,
      )
    })
  } catch (error) {
    // Other errors, including the `NoteSplitError` from above, pass unchanged.
    if (!isAbort(error)) throw error
    // The server may still have finished the work, so reload the note before trying again.
    throw new NoteSplitError(t('noteSplit.timeout'), 'NOTE_SPLIT_TIMEOUT')
  }
}
