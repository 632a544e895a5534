import { useEffect, useState } from 'react'
import { isAbort } from '@/api/callServer'
import type { SearchHit } from '@/api/records'
import { t } from '@/i18n'
import { isServerOffline } from '@/lib/serverOffline'
import { searchNotes } from './searchNotes'
import './texts'

interface Found {
  hits: SearchHit[]
  /** The query that found the hits. */
  foundBy: string
  isLoading: boolean
  error: string
}

const nothing: Found = { hits: [], foundBy: '', isLoading: false, error: '' }

/**
 * Searches for a text. The previous hits stay until new ones arrive; `isLoading` is true while they belong to another
 * query.
 */
export function useSearch(query: string): Found {
  const text = query.trim()
  const [found, setFound] = useState(nothing)
  useEffect(() => {
    if (!text) {
      setFound(nothing)
      return
    }
    let isCurrent = true
    const show = (next: Partial<Found>) => {
      if (isCurrent) setFound({ ...nothing, foundBy: text, ...next })
    }
    searchNotes(text).then(
      (hits) => show({ hits }),
      (error) => {
        // A newer search has replaced this one.
        if (!isCurrent || isAbort(error)) return
        console.error('[SearchCenter] search failed:', error)
        show({ error: t(isServerOffline.get() ? 'api.serverAway' : 'search.failed') })
      },
    )
    return () => {
      isCurrent = false
    }
  }, [text])

  if (!text) return nothing
  return found.foundBy === text ? found : { ...found, isLoading: true, error: '' }
}
