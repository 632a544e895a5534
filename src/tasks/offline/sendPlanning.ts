import { classifyFailure } from '@/api/failures'
import { t } from '@/i18n'
import { pageId } from '@/offline'
import { taskOffline } from './install'
import { holdsLocalIds, sendPlan, type WaitingPlan, waitingPlans } from './planning'
import '../texts'

/**
 * Sends a change or queues it. A later change with the same `id` replaces a pending one and keeps its merge base.
 * `meanwhile`: the result if the change is queued.
 */
export async function sendPlanning<T>(id: string, change: WaitingPlan, meanwhile: T): Promise<T> {
  const { base, writer } = waitingPlans().read(id)?.body ?? {}
  const waiting = base ? { ...change, body: { ...change.body, base, writer } } : change
  const others = waitingPlans()
    .list(id)
    .filter(({ page }) => page !== pageId)
  try {
    // Stored first, because the page may be closed before the response.
    const isKept = waitingPlans().save(id, waiting)
    const mustWait = holdsLocalIds(waiting) || others.length > 0
    if (mustWait && !isKept) throw new Error(t('tasks.storageFull'))
    if (!mustWait) {
      const answer = await sendPlan<T>(waiting)
      waitingPlans().delete(id)
      return answer
    }
  } catch (error) {
    if (classifyFailure(error) === 'rejected') {
      waitingPlans().delete(id)
      throw error
    }
    if (!waitingPlans().read(id)) throw error
  }
  // Starts retrying until the server is reachable.
  void taskOffline()?.then(({ flush }) => flush())
  return meanwhile
}
