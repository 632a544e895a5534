import { realtimeClient } from '@/api/realtime'
import { on } from '@/lib/events'
import { onceLoaded } from '@/lib/onceLoaded'
import { whenWordsMayLeave } from '@/offline'
import { countPostedMoments, listTeams } from './kept'

const loadSending = onceLoaded(() => import('./sending'))
const loadClosedSpaces = onceLoaded(() => import('./closedSpaces'))

/** Moments that were posted without the server need no visit to the daily records. */
export function startMoments(): void {
  whenWordsMayLeave(() => {
    if (countPostedMoments() > 0) loadSending().then(({ sendPosted }) => sendPosted(), console.error)
    leaveClosed()
  })
  on('sorna:workspace-changed', leaveClosed)
  // Somebody who was writing there may only read by now.
  realtimeClient.on('workspace:updated', leaveClosed)
}

function leaveClosed(): void {
  if (listTeams().length > 0) loadClosedSpaces().then(({ leaveClosedSpaces }) => leaveClosedSpaces(), console.error)
}
