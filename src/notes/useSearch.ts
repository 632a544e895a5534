/*
 * Searches for the trimmed query and returns the hits with the query they belong to. The effect
 * stores an answer only while its text is current. Loading is never stored: it is derived during
 * rendering by comparing `hitsQuery` with the present text.
 */
import { useEffect, useState } from 'react'
import { isAbort } from '@/api/callServer'
import type { SearchHit } from '@/api/records'
import { t } from '@/i18n'
import { isServerOffline } from '@/lib/serverOffline'
import { searchNotes } from './searchNotes'
import './texts'

interface SearchState {
  hits: SearchHit[]
  hitsQuery: string
  isLoading: boolean
  error: string
}

const emptyState: SearchState = { hits: [], hitsQuery: '', isLoading: false, error: '' }

/** The previous hits stay until new ones arrive; `isLoading` is true while they belong to another query. */
export function useSearch(query: string): SearchState {
  const text = query.trim()
  const [state, setState] = useState(emptyState)
  useEffect(() => {
    if (!text) {
      setState(emptyState)
      return
    }
    let isCurrent = true
    const show = (next: Partial<SearchState>) => {
      // Starting from `emptyState` makes an error drop the old hits and a success drop the old
      // error.
      if (isCurrent) setState({ ...emptyState, hitsQuery: text, ...next })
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

  if (!text) return emptyState
  // After hits for "ab", typing "abc" returns those hits as loading.
  return state.hitsQuery === text ? state : { ...state, isLoading: true, error: '' }
}
