import type { LocalizedText } from '../../httpError'

export interface IndexRequests {
  /** Starts to index a space, and rebuilds existing vectors. */
  rebuild: { params: { userId: string; workspaceId: string | null }; result: null }
  search: {
    params: { userId: string; question: string; notes: { where: string; values: string[] } }
    /** `isStale`: some of these notes aren't indexed yet and are only found by the full-text search. */
    result: { similarNotes: SimilarNote[]; isStale: boolean }
  }
  status: { params: { userId: string; workspaceId: string | null }; result: IndexStatus }
  /** Settings have changed, so the indexer should check immediately. */
  wake: { params: null; result: null }
  close: { params: null; result: null }
}

export type IndexRequest = {
  [Name in keyof IndexRequests]: { id: number; name: Name; params: IndexRequests[Name]['params'] }
}[keyof IndexRequests]

export interface IndexAnswer {
  id: number
  result?: unknown
  error?: string
}

/** A note similar to the question, with its most similar pieces. */
export interface SimilarNote {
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
  /** The reason if indexing is paused. */
  problem: LocalizedText | null
}
