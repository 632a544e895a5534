import { realtimeClient } from '@/api/realtime'
import { on } from '@/lib/events'
import { loadOnce } from '@/lib/loadOnce'
import { onSendOpportunity } from '@/offline'
import { countQueuedMoments, listTeamsWithUnsentMoments } from './unsentMoments'

const loadSending = loadOnce(() => import('./sending'))
const loadClosedSpaces = loadOnce(() => import('./closedSpaces'))

/** Moments that were posted without the server need no visit to the daily records. */
export function startMoments(): void {
  onSendOpportunity(() => {
    if (countQueuedMoments() > 0) loadSending().then(({ sendQueuedMoments }) => sendQueuedMoments(), console.error)
    leaveClosed()
  })
  on('sorna:workspace-changed', leaveClosed)
  // Somebody who was writing there may only read by now.
  realtimeClient.on('workspace:updated', leaveClosed)
}

function leaveClosed(): void {
  if (listTeamsWithUnsentMoments().length > 0)
    loadClosedSpaces().then(({ moveDraftsFromClosedSpaces }) => moveDraftsFromClosedSpaces(), console.error)
}
