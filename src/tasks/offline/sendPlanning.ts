import { classifyFailure } from '@/api/failures'
import { t } from '@/i18n'
import { pageId } from '@/offline'
import { taskOffline } from './install'
import { holdsLocalIds, sendPlan, type WaitingPlan, waitingPlans } from './planning'
import '../texts'

/**
 * `id`: a later change under the same one takes its place, and grows from what the first one grew from. `meanwhile`: the
 * answer while it waits.
 */
export async function sendPlanning<T>(id: string, change: WaitingPlan, meanwhile: T): Promise<T> {
  const { base, writer } = waitingPlans().read(id)?.body ?? {}
  const waiting = base ? { ...change, body: { ...change.body, base, writer } } : change
  const others = waitingPlans()
    .list(id)
    .filter(({ page }) => page !== pageId)
  try {
    // Kept first: the page may be closed before the answer comes.
    const isKept = waitingPlans().keep(id, waiting)
    const mustWait = holdsLocalIds(waiting) || others.length > 0
    if (mustWait && !isKept) throw new Error(t('tasks.storageFull'))
    if (!mustWait) {
      const answer = await sendPlan<T>(waiting)
      waitingPlans().drop(id)
      return answer
    }
  } catch (error) {
    if (classifyFailure(error) === 'rejected') {
      waitingPlans().drop(id)
      throw error
    }
    if (!waitingPlans().read(id)) throw error
  }
  // From here on, it tries again until the server is back.
  void taskOffline()?.then(({ flush }) => flush())
  return meanwhile
}
