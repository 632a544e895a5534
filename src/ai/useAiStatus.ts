import { useEffect } from 'react'
import type { AiReliableStatus } from '@/api/records'
import { getAiReliableStatus } from '@/api/reliableStream'
import { on } from '@/lib/events'
import { latest } from '@/lib/latest'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'

interface AiStatusState {
  status: AiReliableStatus | null
  isLoading: boolean
  failure: unknown
}

const pollDelay = 5000
const unknownStatus: AiStatusState = { status: null, isLoading: true, failure: null }
const state = createObservableValue(unknownStatus)
const ask = latest()
let timer: ReturnType<typeof setTimeout> | undefined
let stopListening: AbortController | null = null
let users = 0

/** The status of AI models and the search index. It is shared and updated while any component uses it. */
export function useAiStatus(): AiStatusState {
  useEffect(start, [])
  return useObservableValue(state)
}

/** Reloads the status. `silent` shows neither a loading state nor errors. */
export async function refreshAiStatus({ silent = false } = {}): Promise<void> {
  const isLatest = ask()
  if (!silent) state.change({ isLoading: true, failure: null })
  try {
    const status = await getAiReliableStatus()
    if (isLatest()) setAiStatus(status)
  } catch (error) {
    if (!isLatest()) return
    state.change(silent ? {} : { failure: error, isLoading: false })
    pollWhileIndexing()
  }
}

/** Sets the status from the response to another request. */
export function setAiStatus(status: AiReliableStatus): void {
  ask()
  state.change({ status, isLoading: false, failure: null })
  pollWhileIndexing()
}

export function waitingJobs(status: AiReliableStatus | null): number {
  return status ? status.index.pending + status.index.processing : 0
}

function pollWhileIndexing(): void {
  clearTimeout(timer)
  if (users > 0 && waitingJobs(state.get().status) > 0) {
    timer = setTimeout(() => void refreshAiStatus({ silent: true }), pollDelay)
  }
}

function start(): () => void {
  users += 1
  if (users === 1) {
    stopListening = new AbortController()
    const { signal } = stopListening
    const refresh = () => void refreshAiStatus()
    on('sorna:ai-settings-changed', refresh, signal)
    on('sorna:ai-profiles-changed', refresh, signal)
    on('sorna:workspace-changed', refresh, signal)
    refresh()
  }
  return () => {
    users -= 1
    if (users > 0) return
    stopListening?.abort()
    clearTimeout(timer)
    ask()
    state.set(unknownStatus)
  }
}
