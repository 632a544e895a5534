import { useEffect, useState } from 'react'
import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import type { NoteLinkResolution } from '@/api/routes/blocks'
import { statusOf } from '@/lib/errors'
import { on } from '@/lib/events'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { isServerOffline } from '@/lib/serverOffline'

export interface NoteLinkResolutionState {
  isLoading: boolean
  data: NoteLinkResolution | null
  /** The target was deleted, or the user may not read it. */
  hasFailed: boolean
  /** The server gave no usable answer, and is asked again later. */
  isWaiting: boolean
}

const emptyState: NoteLinkResolutionState = { isLoading: false, data: null, hasFailed: false, isWaiting: false }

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
    let isWaiting = false
    const retries = createRetryBackoff()
    const load = async () => {
      isWaiting = false
      try {
        const data = await api.resolveNoteLink(href)
        if (isCurrent) setState({ ...emptyState, data })
      } catch (error) {
        if (!isCurrent) return
        isWaiting = !isFinal(error)
        setState({ ...emptyState, hasFailed: !isWaiting, isWaiting })
        if (isWaiting && !isServerOffline.get()) retries.tryLater(load)
      }
    }
    // Until the server is reachable again, no link asks.
    const stop = isServerOffline.subscribe(() => {
      if (!isWaiting || isServerOffline.get()) return
      retries.end()
      void load()
    })
    setState({ ...emptyState, isLoading: true })
    void load()
    return () => {
      isCurrent = false
      retries.end()
      stop()
    }
  }, [href, reloadCount])

  return state
}

/** Guests without an account always get 401: asking again wouldn't help them. */
const isFinal = (error: unknown) => classifyFailure(error) === 'rejected' || statusOf(error) === 401
