import { t } from '@/i18n'
import { toast } from '@/shell/feedback'
import '../texts'

const shownFor = 8000
let toldAt = Number.NEGATIVE_INFINITY

/** What was written for a team is in its writer's own space now. Several things may get there one after the other. */
export function notifyTasksMoved(): void {
  if (Date.now() - toldAt > 2 * shownFor) toast.info(t('tasks.movedOut'), shownFor)
  toldAt = Date.now()
}
