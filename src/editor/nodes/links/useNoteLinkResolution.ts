import { useEffect, useState } from 'react'
import { api } from '@/api'
import type { NoteLinkResolution } from '@/api/routes/blocks'
import { on } from '@/lib/events'

export interface NoteLinkResolutionState {
  isLoading: boolean
  data: NoteLinkResolution | null
  hasFailed: boolean
}

const emptyState: NoteLinkResolutionState = { isLoading: false, data: null, hasFailed: false }

/** Title and text of a link's target, not cached, so that cards are never old. Reloads when folders are unlocked. */
export function useNoteLinkResolution(href: string): NoteLinkResolutionState {
  const [state, setState] = useState<NoteLinkResolutionState>({ ...emptyState, isLoading: href !== '' })
  const [reloadCount, setReloadCount] = useState(0)
  useEffect(() => on('sorna:knowledge-tree-password-session-changed', () => setReloadCount((count) => count + 1)), [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: `reloadCount` repeats the request
  useEffect(() => {
    if (!href) {
      setState(emptyState)
      return
    }
    let isCurrent = true
    setState({ ...emptyState, isLoading: true })
    api.resolveNoteLink(href).then(
      (data) => isCurrent && setState({ ...emptyState, data }),
      () => isCurrent && setState({ ...emptyState, hasFailed: true }),
    )
    return () => {
      isCurrent = false
    }
  }, [href, reloadCount])

  return state
}
