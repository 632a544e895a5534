import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { subscribeToasts, toast } from '@/shell/feedback'
import { discoverOtherPages, isOtherPageOpen, onPageGone, pageId } from '../device/page'
import { withWindowLock } from '../device/withWindowLock'
import { isVersionConflictItem, loadOfflineQueue, subscribeOfflineQueue } from '../queue/items'
import { type CopyNotice, copyNotices } from './copyNotices'

/*
 * Words that became a copy have left the screen, and their writer has to hear of it: in the window where they were
 * written, and when that is gone, in whichever is looked at next.
 */

interface Message {
  id: number
  timer?: ReturnType<typeof setTimeout>
}

/** One copy is worth several changes of the queue. */
const lookDelay = 300
/** A page that goes earlier leaves the message to the next one. */
const readingDelay = 2000
const choosingDelay = 12_000
const untilAnswered = 0
/** The messages on this page, by the copies that they tell of. */
const standing = new Map<string, Message>()
/** Copies that still grow, and whose message was closed by its reader. */
const known = new Set<string>()

/** A message stands, or is about to: it says all that its reader has to know. */
export const hasPendingCopyNotice = () => standing.size > 0 || copyNotices.list().length > 0

/** For as long as somebody is signed in. */
export function followCopyNotices(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const look = () => {
    // Whoever types on changes the queue again and again, and hears of the copy all the same.
    timer ??= setTimeout(() => {
      timer = undefined
      void tellOfCopies()
    }, lookDelay)
  }
  void discoverOtherPages().then(look)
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
  await withWindowLock('sorna-copy-notices', async () => {
    for (const record of copyNotices.list()) {
      const { id, words: notice, page } = record
      if (isOtherPageOpen(notice.page)) continue
      // From here on, other windows leave it to this one.
      const isOwn = page === pageId && notice.page === pageId
      if (!isOwn && copyNotices.keep(id, { ...notice, page: pageId }) && page !== pageId) copyNotices.drop(id, record)
      if (known.has(id)) copyNotices.drop(id)
      else if (standing.has(id)) giveTime(id, notice)
      else tell(id, notice)
      if (!isWrittenOn(notice.noteId)) known.delete(id)
    }
  })
}

/** The copy is about to take in more. */
function isWrittenOn(noteId: string): boolean {
  return loadOfflineQueue().some((item) => item.noteId === noteId && isVersionConflictItem(item))
}

function tell(copyId: string, notice: CopyNotice): void {
  const { noteId, title, message } = notice
  const text = t(`offline.conflict.${message}`, { title: title || t('offline.conflict.untitled') })
  const action = isOffer(notice)
    ? {
        label: t('offline.conflict.addToNote'),
        run: async () => (await import('./addToNote')).addToNote(noteId, copyId),
      }
    : { label: t('offline.conflict.openCopy'), run: () => announce('sorna:open-note', { noteId: copyId }) }
  const messageId = toast.info(text, untilAnswered, action)
  standing.set(copyId, { id: messageId })
  giveTime(copyId, notice)
  const stop = subscribeToasts((toasts) => {
    if (toasts.some(({ id }) => id === messageId)) return
    if (isWrittenOn(noteId)) known.add(copyId)
    clearTimeout(standing.get(copyId)?.timer)
    standing.delete(copyId)
    copyNotices.drop(copyId)
    stop()
  })
}

const isOffer = ({ message }: CopyNotice) => message === 'keptElsewhere'

/** Whoever writes on adds to the copy, and reads of it once they are done. An offer stays until it is answered. */
function giveTime(copyId: string, notice: CopyNotice): void {
  const message = standing.get(copyId)
  if (!message || isOffer(notice)) return
  clearTimeout(message.timer)
  message.timer = setTimeout(() => {
    // On a bad line, the last words take longer, and another message would say the same of them.
    if (isWrittenOn(notice.noteId)) giveTime(copyId, notice)
    else toast.dismiss(message.id)
  }, choosingDelay)
  setTimeout(() => copyNotices.drop(copyId), readingDelay)
}
