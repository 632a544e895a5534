import type { Note } from '@/api/records'

export interface CodedError extends Error {
  code?: string
  status?: number
  /** The server's version of the note. */
  currentVersion?: number
  /** The server's text differs from the one that this edit is based on. */
  baseContentMismatch?: boolean
  /** The change is already in the offline queue: don't queue it again. */
  queued?: boolean
  noteId?: string
  server?: Note
  /** The version that the failed request was sent with. */
  saveBaseVersion?: number
}

export function makeCodedError(code: string, message: string, fields: Partial<CodedError> = {}): CodedError {
  return Object.assign(new Error(message), { code, ...fields })
}
