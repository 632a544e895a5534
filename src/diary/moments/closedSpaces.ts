import { personalWorkspace } from '@/api/session'
import { convertChangeToNewMoment } from './momentChange'
import { openNewMoment } from './newMoment'
import { isBeingSent, notifyMomentListeners, sendQueuedMoments, withMomentLock } from './sending'
import { listChanges, listUnsentMoments, moveToNewMoment, newMoments } from './unsentMomentStore'

/** Moves unsent moments: drafts stay drafts, posted ones are posted there, changes of existing ones become drafts. */
export async function moveToPersonalSpace(workspaceId: string): Promise<boolean> {
  const composer = openNewMoment(workspaceId)
  // If the device's storage is full, the text exists only in the composer.
  if (!composer.get().isStorageFull) composer.startNew()
  const count = await withMomentLock(async () => {
    const moments = listUnsentMoments(workspaceId).filter(({ id }) => !isBeingSent(id))
    const changes = listChanges(workspaceId)
    for (const record of moments) await moveToNewMoment(newMoments, record, personalWorkspace)
    for (const { id } of changes) await convertChangeToNewMoment(id, personalWorkspace)
    return moments.length + changes.length
  })
  notifyMomentListeners()
  void sendQueuedMoments()
  return count > 0
}
