import type { LocalizedText } from '../../refusal'

/** What the server asks the thread that keeps the vectors, and what it is answered. */
export interface IndexRequests {
  /** Follows the space's notes from now on; what is there already is made anew. */
  rebuild: { asks: { userId: string; workspaceId: string | null }; gives: null }
  search: {
    asks: { userId: string; question: string; notes: { where: string; values: string[] } }
    /** `isStale`: the index lacks some of these notes, which only words find until then. */
    gives: { near: NearNote[]; isStale: boolean }
  }
  status: { asks: { userId: string; workspaceId: string | null }; gives: IndexStatus }
  /** Settings have changed: look now. */
  wake: { asks: null; gives: null }
  close: { asks: null; gives: null }
}

export type IndexRequest = {
  [Name in keyof IndexRequests]: { id: number; name: Name; asks: IndexRequests[Name]['asks'] }
}[keyof IndexRequests]

export interface IndexAnswer {
  id: number
  gives?: unknown
  error?: string
}

/** A note whose meaning is near to the question's, with its nearest pieces. */
export interface NearNote {
  noteId: string
  hashes: string[]
}

export interface IndexStatus {
  dimension: number
  indexed: number
  total: number
  pending: number
  processing: number
  failed: number
  lastIndexedAt: string | null
  /** Why all wait. */
  trouble: LocalizedText | null
}
