import type { Note } from '@/api/records'

export interface CodedError extends Error {
  code?: string
  status?: number
  /** The server's version of the note. */
  currentVersion?: number
  /** The server's text is another than the one this edit began with. */
  baseContentMismatch?: boolean
  /** The change waits in the offline queue: there is no need to queue it again. */
  queued?: boolean
  noteId?: string
  /** The note as the server has it. */
  server?: Note
  /** The version that the failed request was sent with. */
  saveBaseVersion?: number
}

export function makeCodedError(code: string, message: string, fields: Partial<CodedError> = {}): CodedError {
  return Object.assign(new Error(message), { code, ...fields })
}
