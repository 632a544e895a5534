import { createRetryBackoff } from '@/lib/retryBackoff'
import { isServerOffline } from '@/lib/serverOffline'
import { type FollowedList, type RealtimeMessages, realtimeClient } from './realtime'
import { getCurrentWorkspace, personalWorkspace } from './session'
import { onUnconfirmedWrite } from './unconfirmedWrites'

/**
 * Calls `read` after changes by others, after a reconnect and after an unconfirmed write, one call at a time. `read`
 * returns false to be called again later. The server notifies by `publishList`, without any content.
 */
export function followList(name: FollowedList, read: () => Promise<boolean>, workspaceId?: string): () => void {
  const retries = createRetryBackoff()
  let isReading = false
  let isStale = false
  let isStopped = false

  async function readAgain(): Promise<void> {
    isStale = true
    if (isReading) return
    isReading = true
    try {
      while (isStale && !isStopped) {
        isStale = false
        const hasSucceeded = await read()
        if (hasSucceeded) retries.end()
        else if (!isStopped) retries.tryLater(readAgain)
      }
    } finally {
      isReading = false
    }
  }

  const stopReconnects = onServerReturn(readAgain)
  const stopUnconfirmed = onUnconfirmedWrite(readAgain)
  const stopChanges = realtimeClient.on(`${name}:changed`, (change) => {
    if (isRemoteChange(change, workspaceId)) void readAgain()
  })
  return () => {
    isStopped = true
    stopReconnects()
    stopUnconfirmed()
    stopChanges()
    retries.end()
  }
}

/** Calls the listener when the server is reachable again, also if a proxy blocks WebSockets. May call it twice. */
export function onServerReturn(listener: () => void): () => void {
  const stopReconnects = realtimeClient.on('open', listener)
  const stopReturns = isServerOffline.subscribe(() => isServerOffline.get() || listener())
  return () => {
    stopReconnects()
    stopReturns()
  }
}

/** Whether a change concerns the followed workspace and wasn't made by this page. */
export function isRemoteChange(
  { workspaceId, actorConnectionId }: RealtimeMessages['moments:changed'],
  followedWorkspace = getCurrentWorkspace(),
): boolean {
  const isFromThisPage = !!actorConnectionId && actorConnectionId === realtimeClient.getConnectionId()
  return (workspaceId ?? personalWorkspace) === followedWorkspace && !isFromThisPage
}
