import type { SearchHit } from '@/api/records'
import { parseServerDate, parseServerTimestamp } from '@/lib/serverTime'

export type SearchField = 'all' | 'title' | 'content'
export type SearchOrder = 'relevance' | 'recent'

/** Hits come in the order of their relevance. */
export function arrangeHits(hits: readonly SearchHit[], field: SearchField, order: SearchOrder): SearchHit[] {
  const found = hits.filter(({ matchedField = 'title+content' }) => field === 'all' || matchedField.includes(field))
  if (order === 'relevance') return found
  return found.sort((a, b) => parseServerTimestamp(b.updatedAt) - parseServerTimestamp(a.updatedAt))
}

export function formatSearchResultDate(text: string, language: string): string {
  const locale = language.toLowerCase().startsWith('zh') ? 'zh-CN' : undefined
  const options = { year: 'numeric', month: 'short', day: 'numeric' } as const
  return parseServerDate(text)?.toLocaleDateString(locale, options) ?? text ?? ''
}
