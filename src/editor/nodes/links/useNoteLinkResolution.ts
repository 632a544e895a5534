import { useEffect, useState } from 'react'
import { api } from '@/api'
import type { NoteLinkResolution } from '@/api/routes/blocks'

export interface NoteLinkResolutionState {
  isLoading: boolean
  data: NoteLinkResolution | null
  hasFailed: boolean
}

const nothing: NoteLinkResolutionState = { isLoading: false, data: null, hasFailed: false }

/** What stands behind a note link now. Every view asks for itself, so that a card never shows an old title. */
export function useNoteLinkResolution(href: string): NoteLinkResolutionState {
  const [state, setState] = useState<NoteLinkResolutionState>({ ...nothing, isLoading: href !== '' })
  useEffect(() => {
    if (!href) {
      setState(nothing)
      return
    }
    let isCurrent = true
    setState({ ...nothing, isLoading: true })
    api.resolveNoteLink(href).then(
      (data) => isCurrent && setState({ ...nothing, data }),
      () => isCurrent && setState({ ...nothing, hasFailed: true }),
    )
    return () => {
      isCurrent = false
    }
  }, [href])

  return state
}
