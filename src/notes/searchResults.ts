import type { SearchHit } from '@/api/records'
import { parseServerTimestamp } from '@/lib/serverTime'

export type SearchField = 'all' | 'title' | 'content'
export type SearchOrder = 'relevance' | 'recent'

/** Filters and sorts hits, which the server returns in order of relevance. */
export function arrangeHits(hits: readonly SearchHit[], field: SearchField, order: SearchOrder): SearchHit[] {
  const found = hits.filter(({ matchedField = 'title+content' }) => field === 'all' || matchedField.includes(field))
  if (order === 'relevance') return found
  return found.sort((a, b) => parseServerTimestamp(b.updatedAt) - parseServerTimestamp(a.updatedAt))
}
