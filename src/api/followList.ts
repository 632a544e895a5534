import { createRetryBackoff } from '@/lib/retryBackoff'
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

  const stopReconnects = realtimeClient.on('open', readAgain)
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

/** Whether a change concerns the followed workspace and wasn't made by this page. */
export function isRemoteChange(
  { workspaceId, actorConnectionId }: RealtimeMessages['moments:changed'],
  followedWorkspace = getCurrentWorkspace(),
): boolean {
  const isFromThisPage = !!actorConnectionId && actorConnectionId === realtimeClient.getConnectionId()
  return (workspaceId ?? personalWorkspace) === followedWorkspace && !isFromThisPage
}
