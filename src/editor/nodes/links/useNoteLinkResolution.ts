import { useEffect, useState } from 'react'
import { api } from '@/api'
import type { NoteLinkResolution } from '@/api/routes/blocks'

export interface NoteLinkResolutionState {
  loading: boolean
  data: NoteLinkResolution | null
  error: boolean
}

const nothing: NoteLinkResolutionState = { loading: false, data: null, error: false }

/** What stands behind a note link now. Every view asks for itself, so that a card never shows an old title. */
export function useNoteLinkResolution(href: string): NoteLinkResolutionState {
  const [state, setState] = useState<NoteLinkResolutionState>({ ...nothing, loading: href !== '' })
  useEffect(() => {
    if (!href) {
      setState(nothing)
      return
    }
    let isCurrent = true
    setState({ ...nothing, loading: true })
    api.resolveNoteLink(href).then(
      (data) => isCurrent && setState({ ...nothing, data }),
      () => isCurrent && setState({ ...nothing, error: true }),
    )
    return () => {
      isCurrent = false
    }
  }, [href])
  return state
}
