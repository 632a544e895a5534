import { createLaterTries } from '@/lib/laterTries'
import { realtimeClient } from './realtime'
import { getCurrentWorkspace, personalWorkspace } from './session'

/**
 * Calls `read` whenever others have changed something in that list of the open space, or may have while the line was away:
 * one call after the other, and later once more where it answers false, since nobody tells of it again.
 */
export function followRoom(room: 'mindmaps' | 'moments', read: () => Promise<boolean>): () => void {
  const tries = createLaterTries()
  let isReading = false
  let isStale = false
  let isOver = false

  async function readAgain(): Promise<void> {
    isStale = true
    if (isReading) return
    isReading = true
    while (isStale && !isOver) {
      isStale = false
      const hasSucceeded = await read()
      if (hasSucceeded) tries.end()
      else if (!isOver) tries.tryLater(readAgain)
    }
    isReading = false
  }

  const stopOpening = realtimeClient.on('open', readAgain)
  const stopFollowing = realtimeClient.on(`${room}:changed`, ({ workspaceId, actorConnectionId }) => {
    const isHere = (workspaceId ?? personalWorkspace) === getCurrentWorkspace()
    const isOwn = !!actorConnectionId && actorConnectionId === realtimeClient.getConnectionId()
    if (isHere && !isOwn) void readAgain()
  })
  return () => {
    isOver = true
    stopOpening()
    stopFollowing()
    tries.end()
  }
}
