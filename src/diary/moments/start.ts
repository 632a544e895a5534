/*
 * Connects the moment stores to the offline module at startup, while the sending code stays
 * unloaded until it is needed.
 */
import { loadOnce } from '@/lib/loadOnce'
import { onSendOpportunity, registerUnsentContent } from '@/offline'
import { changedMoments, countQueuedMoments, newMoments } from './unsentMomentStore'

const loadSending = loadOnce(() => import('./sending'))

/** Sends moments posted offline, even if the daily records aren't opened. */
export function startMoments(): void {
  onSendOpportunity(() => {
    // The count comes from the store module, so an empty queue costs no import.
    if (countQueuedMoments() > 0) loadSending().then(({ sendQueuedMoments }) => sendQueuedMoments(), console.error)
  })
  registerUnsentContent({
    listContainers: () =>
      [newMoments, changedMoments].flatMap((store) => store.list().map(({ content: draft }) => draft.workspaceId)),
    load: () => import('./closedSpaces'),
  })
}
