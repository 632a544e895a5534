import { useEffect, useState } from 'react'
import { isAbort } from '@/api/callServer'
import type { SearchHit } from '@/api/records'
import { t } from '@/i18n'
import { isServerOffline } from '@/lib/serverOffline'
import { searchNotes } from './searchNotes'
import './texts'

interface Found {
  hits: SearchHit[]
  /** The words that they were looked for by. */
  foundBy: string
  isLoading: boolean
  error: string
}

const nothing: Found = { hits: [], foundBy: '', isLoading: false, error: '' }

/**
 * What the server finds for a text. The hits before stay until the new ones are there; `isLoading` says so from the
 * first letter that they weren't found by.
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
        // The newer search answers for this one.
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
