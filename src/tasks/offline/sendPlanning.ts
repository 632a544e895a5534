import { classifyFailure } from '@/api/failures'
import { t } from '@/i18n'
import { isEqual } from '@/lib/mergeChange'
import { pageId } from '@/offline'
import { taskOffline } from './install'
import { hasLocalIds, openPlanQueue, type QueuedPlanChange, sendPlan } from './planning'
import '../texts'

/** A later change with the same `id` replaces a queued one and keeps its merge base. */
export async function sendOrQueuePlanChange<T>(id: string, change: QueuedPlanChange, resultIfQueued: T): Promise<T> {
  const { base, writer } = openPlanQueue().read(id)?.body ?? {}
  const queuedChange = base ? { ...change, body: { ...change.body, base, writer } } : change
  const otherPagesRecords = openPlanQueue()
    .list(id)
    .filter(({ page }) => page !== pageId)
  try {
    // Stored first, because the page may be closed before the response.
    const isStored = openPlanQueue().save(id, queuedChange)
    const mustWait = hasLocalIds(queuedChange) || otherPagesRecords.length > 0
    if (mustWait && !isStored) throw new Error(t('tasks.storageFull'))
    if (!mustWait) {
      const answer = await sendPlan<T>(queuedChange)
      // Unless a later change has replaced it in the meantime.
      if (isEqual(openPlanQueue().read(id), queuedChange)) openPlanQueue().delete(id)
      return answer
    }
  } catch (error) {
    if (classifyFailure(error) === 'rejected') {
      openPlanQueue().delete(id)
      throw error
    }
    if (!openPlanQueue().read(id)) throw error
  }
  // Starts retrying until the server is reachable.
  void taskOffline()?.then(({ flush }) => flush())
  return resultIfQueued
}
