import { realtimeClient } from '@/api/realtime'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { createLaterTries } from '@/lib/laterTries'

/** Tells which tasks of the open space others have changed, or this user in another window. */
export function onChangedElsewhere(listener: (taskIds: readonly string[]) => void): () => void {
  return realtimeClient.on('tasks:changed', ({ workspaceId, taskIds, actorConnectionId }) => {
    const isHere = (workspaceId ?? personalWorkspace) === getCurrentWorkspace()
    const isOwn = !!actorConnectionId && actorConnectionId === realtimeClient.getConnectionId()
    if (isHere && !isOwn) listener(taskIds)
  })
}

/** Reads after each of these changes, and when the line is back: one reading at a time, and again after a failure (`false`). */
export function followElsewhere(read: () => Promise<boolean>): () => void {
  const tries = createLaterTries()
  let isFree = true
  let isWanted = false
  let isOver = false
  async function follow(): Promise<void> {
    isWanted = true
    if (!isFree) return
    isFree = false
    while (isWanted && !isOver) {
      isWanted = false
      if (await read()) tries.end()
      else if (!isOver) tries.tryLater(follow)
    }
    isFree = true
  }

  const stops = [onChangedElsewhere(follow), realtimeClient.on('open', follow)]
  return () => {
    isOver = true
    tries.end()
    for (const stop of stops) stop()
  }
}
