/*
 * Keeps one status for all components that use it, in a module-level observable value. The first
 * subscriber attaches the event listeners and loads the status; the last one to leave removes them
 * and resets the value. Successful answers go through setAiStatus, which plans the next poll while
 * index jobs are waiting, so polling is a chain of single timers rather than an interval.
 */
import { useEffect } from 'react'
import type { AiReliableStatus } from '@/api/records'
import { getAiReliableStatus } from '@/api/reliableStream'
import { on } from '@/lib/events'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'
import { trackLatestRequest } from '@/lib/trackLatestRequest'

interface AiStatusState {
  status: AiReliableStatus | null
  isLoading: boolean
  failure: unknown
}

const pollDelay = 5000
const unknownStatus: AiStatusState = { status: null, isLoading: true, failure: null }
const state = createObservableValue(unknownStatus)
const beginRequest = trackLatestRequest()
let pollTimer: ReturnType<typeof setTimeout> | undefined
let listenerController: AbortController | null = null
let subscriberCount = 0

/** The status of AI models and the search index. It is shared and updated while any component uses it. */
export function useAiStatus(): AiStatusState {
  useEffect(subscribe, [])
  return useObservableValue(state)
}

/** Reloads the status. `silent` shows neither a loading state nor errors. */
export async function refreshAiStatus({ silent = false } = {}): Promise<void> {
  const isLatest = beginRequest()
  if (!silent) state.change({ isLoading: true, failure: null })
  try {
    const status = await getAiReliableStatus()
    if (isLatest()) setAiStatus(status)
  } catch (error) {
    if (!isLatest()) return
    // A silent failure leaves the last status in place, so polling goes on if that status had
    // waiting jobs.
    state.change(silent ? {} : { failure: error, isLoading: false })
    pollWhileIndexing()
  }
}

/** Sets the status from the response to another request. */
export function setAiStatus(status: AiReliableStatus): void {
  // Outdates the requests under way, so that an older answer can't replace this status.
  beginRequest()
  state.change({ status, isLoading: false, failure: null })
  pollWhileIndexing()
}

export function countWaitingJobs(status: AiReliableStatus | null): number {
  return status ? status.index.pending + status.index.processing : 0
}

function pollWhileIndexing(): void {
  clearTimeout(pollTimer)
  // With 3 pending and 2 processing jobs the count is 5, so a silent reload follows in five
  // seconds. At 0, or without subscribers, the chain ends.
  if (subscriberCount > 0 && countWaitingJobs(state.get().status) > 0) {
    pollTimer = setTimeout(() => void refreshAiStatus({ silent: true }), pollDelay)
  }
}

function subscribe(): () => void {
  subscriberCount += 1
  if (subscriberCount === 1) {
    listenerController = new AbortController()
    const { signal } = listenerController
    const refresh = () => void refreshAiStatus()
    on('sorna:ai-settings-changed', refresh, signal)
    on('sorna:ai-profiles-changed', refresh, signal)
    on('sorna:workspace-changed', refresh, signal)
    refresh()
  }
  return () => {
    subscriberCount -= 1
    if (subscriberCount > 0) return
    listenerController?.abort()
    clearTimeout(pollTimer)
    // An answer that arrives after this must not overwrite the reset value.
    beginRequest()
    state.set(unknownStatus)
  }
}
