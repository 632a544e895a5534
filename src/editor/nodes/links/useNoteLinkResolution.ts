import { useEffect, useState } from 'react'
import { api } from '@/api'
import type { NoteLinkResolution } from '@/api/routes/blocks'
import { on } from '@/lib/events'

export interface NoteLinkResolutionState {
  isLoading: boolean
  data: NoteLinkResolution | null
  hasFailed: boolean
}

const nothing: NoteLinkResolutionState = { isLoading: false, data: null, hasFailed: false }

/**
 * Loads the current title and text of a link's target. Not cached, so that a card never shows an old title. Loads again
 * when a folder is locked or unlocked.
 */
export function useNoteLinkResolution(href: string): NoteLinkResolutionState {
  const [state, setState] = useState<NoteLinkResolutionState>({ ...nothing, isLoading: href !== '' })
  const [unlocks, setUnlocks] = useState(0)
  useEffect(() => on('sorna:knowledge-tree-password-session-changed', () => setUnlocks((count) => count + 1)), [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: `unlocks` asks again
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
  }, [href, unlocks])

  return state
}
