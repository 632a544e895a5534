import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { subscribeToasts, toast } from '@/shell/feedback'
import { discoverOtherPages, isOtherPageOpen, onPageGone, pageId } from '../device/page'
import { withWindowLock } from '../device/withWindowLock'
import { isVersionConflictItem, loadOfflineQueue, subscribeOfflineQueue } from '../queue/items'
import { type CopyNotice, copyNotices } from './copyNotices'

/*
 * Notifies the author when their text was moved to a conflict copy: in the window where it was written or, if that is
 * closed, in the next window that is used.
 */

interface Message {
  id: number
  timer?: ReturnType<typeof setTimeout>
}

/** Groups the queue changes that one copy causes (ms). */
const lookDelay = 300
/** If the page closes earlier (ms), the next one shows the message again. */
const readingDelay = 2000
const choosingDelay = 12_000
const untilAnswered = 0
/** Messages shown on this page, by copy id. */
const standing = new Map<string, Message>()
/** Copies that may still be extended, and whose message the user has closed. */
const known = new Set<string>()

/** Whether a message about a copy is shown or about to be: no other one is needed then. */
export const hasPendingCopyNotice = () => standing.size > 0 || copyNotices.list().length > 0

/** Call while a user is signed in. Returns a function that stops it. */
export function followCopyNotices(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const look = () => {
    // Typing changes the queue constantly: the timer isn't restarted, so that the message still appears.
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
      // From here on, only this window shows the message.
      const isOwn = page === pageId && notice.page === pageId
      if (!isOwn && copyNotices.keep(id, { ...notice, page: pageId }) && page !== pageId) copyNotices.drop(id, record)
      if (known.has(id)) copyNotices.drop(id)
      else if (standing.has(id)) giveTime(id, notice)
      else tell(id, notice)
      if (!isWrittenOn(notice.noteId)) known.delete(id)
    }
  })
}

/** Whether more text of the note is waiting to be added to the copy. */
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

/** Restarts the message's timer while the user keeps typing. A message with an offer stays until it is answered. */
function giveTime(copyId: string, notice: CopyNotice): void {
  const message = standing.get(copyId)
  if (!message || isOffer(notice)) return
  clearTimeout(message.timer)
  message.timer = setTimeout(() => {
    // On a slow connection, the last text takes longer, and would cause the same message again.
    if (isWrittenOn(notice.noteId)) giveTime(copyId, notice)
    else toast.dismiss(message.id)
  }, choosingDelay)
  setTimeout(() => copyNotices.drop(copyId), readingDelay)
}
