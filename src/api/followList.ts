import { createRetryBackoff } from '@/lib/retryBackoff'
import { type FollowedList, type RealtimeMessages, realtimeClient } from './realtime'
import { getCurrentWorkspace, personalWorkspace } from './session'
import { onUnconfirmedWrite } from './unconfirmedWrites'

/**
 * Calls `read` whenever others have changed something in that list of the open space, or of the one that is named, or may
 * have while the line was away, or this page without hearing of it: one call after the other, and later once more where it answers false, since nobody tells of
 * it again. On the server, `publishList` tells those who may see the list, without what it says.
 */
export function followList(name: FollowedList, read: () => Promise<boolean>, workspaceId?: string): () => void {
  const tries = createRetryBackoff()
  let isReading = false
  let isStale = false
  let isOver = false

  async function readAgain(): Promise<void> {
    isStale = true
    if (isReading) return
    isReading = true
    try {
      while (isStale && !isOver) {
        isStale = false
        const hasSucceeded = await read()
        if (hasSucceeded) tries.end()
        else if (!isOver) tries.tryLater(readAgain)
      }
    } finally {
      isReading = false
    }
  }

  const stopOpening = realtimeClient.on('open', readAgain)
  const stopDoubting = onUnconfirmedWrite(readAgain)
  const stopFollowing = realtimeClient.on(`${name}:changed`, (change) => {
    if (isRemoteChange(change, workspaceId)) void readAgain()
  })
  return () => {
    isOver = true
    stopOpening()
    stopDoubting()
    stopFollowing()
    tries.end()
  }
}

/** Whether others have changed something in the open space, or this user in another window. */
export function isRemoteChange(
  { workspaceId, actorConnectionId }: RealtimeMessages['moments:changed'],
  followed = getCurrentWorkspace(),
): boolean {
  const isOwn = !!actorConnectionId && actorConnectionId === realtimeClient.getConnectionId()
  return (workspaceId ?? personalWorkspace) === followed && !isOwn
}
