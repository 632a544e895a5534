import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { subscribeToasts, toast } from '@/shell/feedback'
import { inOneWindow } from '../cellarLock'
import { isOtherPageOpen, joinOtherPages, onPageGone, pageId } from '../page'
import { isVersionConflictItem, loadOfflineQueue, subscribeOfflineQueue } from '../queue/items'
import { type CopyNotice, copyNotices } from './copyNotices'

/*
 * Words that became a copy have left the screen, and their writer has to hear of it: in the window where they were
 * written, and when that is gone, in whichever is looked at next.
 */

/** By then, whoever has typed on has said so. */
const settlingDelay = 300
/** A page that goes earlier leaves the message to the next one. */
const readingDelay = 2000
const longEnoughToChoose = 12_000
const untilAnswered = 0

/** The messages on this page, by the copies that they tell of. */
const standing = new Map<string, number>()

/** A message stands, or is about to: it says all that its reader has to know. */
export const isTellingOfCopies = () => standing.size > 0 || copyNotices.list().length > 0

/** For as long as somebody is signed in. */
export function followCopyNotices(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const look = () => {
    clearTimeout(timer)
    timer = setTimeout(() => void tellOfCopies(), settlingDelay)
  }
  void joinOtherPages().then(look)
  document.addEventListener('visibilitychange', look)
  const stops = [subscribeOfflineQueue(look), onPageGone(look)]
  return () => {
    clearTimeout(timer)
    document.removeEventListener('visibilitychange', look)
    for (const stop of stops) stop()
  }
}

async function tellOfCopies(): Promise<void> {
  if (document.visibilityState === 'hidden' || copyNotices.list().length === 0) return
  await inOneWindow('sorna-copy-notices', async () => {
    for (const record of copyNotices.list()) {
      const { id, words: notice, page } = record
      if (isOtherPageOpen(notice.page) || isWrittenOn(notice.noteId)) continue
      // From here on, other windows leave it to this one.
      const isOwn = page === pageId && notice.page === pageId
      if (!isOwn && copyNotices.keep(id, { ...notice, page: pageId }) && page !== pageId) copyNotices.drop(id, record)
      if (!standing.has(id)) tell(id, notice)
    }
  })
}

/** The copy is about to take in more. */
function isWrittenOn(noteId: string): boolean {
  return loadOfflineQueue().some((item) => item.noteId === noteId && isVersionConflictItem(item))
}

function tell(copyId: string, { noteId, title, message }: CopyNotice): void {
  const isOffer = message === 'keptElsewhere'
  const text = t(`offline.conflict.${message}`, { title: title || t('offline.conflict.untitled') })
  const action = isOffer
    ? {
        label: t('offline.conflict.addToNote'),
        run: async () => (await import('./addToNote')).addToNote(noteId, copyId),
      }
    : { label: t('offline.conflict.openCopy'), run: () => announce('sorna:open-note', { noteId: copyId }) }
  const messageId = toast.info(text, isOffer ? untilAnswered : longEnoughToChoose, action)
  standing.set(copyId, messageId)
  if (!isOffer) setTimeout(() => copyNotices.drop(copyId), readingDelay)
  const stop = subscribeToasts((toasts) => {
    if (toasts.some(({ id }) => id === messageId)) return
    standing.delete(copyId)
    copyNotices.drop(copyId)
    stop()
  })
}
