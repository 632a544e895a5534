import type { LocalizedText } from '../../httpError'

export interface IndexRequests {
  /** Starts to index a space, and rebuilds existing vectors. */
  rebuild: { asks: { userId: string; workspaceId: string | null }; gives: null }
  search: {
    asks: { userId: string; question: string; notes: { where: string; values: string[] } }
    /** `isStale`: some of these notes aren't indexed yet and are only found by the full-text search. */
    gives: { near: SimilarNote[]; isStale: boolean }
  }
  status: { asks: { userId: string; workspaceId: string | null }; gives: IndexStatus }
  /** Settings have changed, so the indexer should check immediately. */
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
