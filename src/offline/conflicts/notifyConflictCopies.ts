import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { subscribeToasts, toast } from '@/shell/feedback'
import { discoverOtherPages, isOtherPageOpen, onPageClosed, pageId } from '../device/page'
import { withWindowLock } from '../device/withWindowLock'
import { isVersionConflictItem, loadOfflineQueue, subscribeOfflineQueue } from '../queue/items'
import { type CopyNotice, copyNotices } from './copyNotices'

/* Tells the author in the window where the text was written or, if that is closed, in the next one that is used. */

interface Message {
  id: number
  timer?: ReturnType<typeof setTimeout>
}

/** Groups the queue changes that one copy causes (ms). */
const checkDelay = 300
/** If the page closes earlier (ms), the next one shows the message again. */
const minDisplayTime = 2000
/** Time in which the user can use the message's button (ms). */
const displayTime = 12_000
/** Duration of a toast that isn't closed automatically. */
const noTimeout = 0
/** Messages shown on this page, by copy id. */
const shownMessages = new Map<string, Message>()
/** Copies that may still be extended, and whose message the user has closed. */
const dismissedCopies = new Set<string>()

/** Whether a message about a copy is shown or about to be: no other one is needed then. */
export const hasPendingCopyNotice = () => shownMessages.size > 0 || copyNotices.list().length > 0

/** Shows a message for each new conflict copy. Call while a user is signed in. Returns a function that stops it. */
export function startCopyNotices(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const scheduleCheck = () => {
    // Typing changes the queue constantly: the timer isn't restarted, so that the message still appears.
    timer ??= setTimeout(() => {
      timer = undefined
      void showCopyNotices()
    }, checkDelay)
  }
  void discoverOtherPages().then(scheduleCheck)
  document.addEventListener('visibilitychange', scheduleCheck)
  const unsubscribers = [subscribeOfflineQueue(scheduleCheck), onPageClosed(scheduleCheck)]
  return () => {
    clearTimeout(timer)
    document.removeEventListener('visibilitychange', scheduleCheck)
    for (const unsubscribe of unsubscribers) unsubscribe()
  }
}

async function showCopyNotices(): Promise<void> {
  if (document.visibilityState === 'hidden' || copyNotices.list().length === 0) return
  await withWindowLock('sorna-copy-notices', async () => {
    for (const record of copyNotices.list()) {
      const { id, content: notice, page } = record
      if (isOtherPageOpen(notice.page)) continue
      // From here on, only this window (`notice.page`) shows the message. `page`: the window that owns the record.
      const isOwn = page === pageId && notice.page === pageId
      if (!isOwn && copyNotices.save(id, { ...notice, page: pageId }) && page !== pageId) copyNotices.delete(id, record)
      if (dismissedCopies.has(id)) copyNotices.delete(id)
      else if (shownMessages.has(id)) restartTimer(id, notice)
      else showMessage(id, notice)
      if (!hasQueuedText(notice.noteId)) dismissedCopies.delete(id)
    }
  })
}

/** Whether more text of the note is waiting to be added to the copy. */
function hasQueuedText(noteId: string): boolean {
  return loadOfflineQueue().some((item) => item.noteId === noteId && isVersionConflictItem(item))
}

function showMessage(copyId: string, notice: CopyNotice): void {
  const { noteId, title, message } = notice
  const text = t(`offline.conflict.${message}`, { title: title || t('offline.conflict.untitled') })
  const action = offersAddToNote(notice)
    ? {
        label: t('offline.conflict.addToNote'),
        run: async () => (await import('./addToNote')).addToNote(noteId, copyId),
      }
    : { label: t('offline.conflict.openCopy'), run: () => announce('sorna:open-note', { noteId: copyId }) }
  const messageId = toast.info(text, noTimeout, action)
  shownMessages.set(copyId, { id: messageId })
  restartTimer(copyId, notice)
  const unsubscribe = subscribeToasts((toasts) => {
    if (toasts.some(({ id }) => id === messageId)) return
    if (hasQueuedText(noteId)) dismissedCopies.add(copyId)
    clearTimeout(shownMessages.get(copyId)?.timer)
    shownMessages.delete(copyId)
    copyNotices.delete(copyId)
    unsubscribe()
  })
}

const offersAddToNote = ({ message }: CopyNotice) => message === 'keptElsewhere'

/** Restarts the message's timer while the user keeps typing. A message with an offer stays until it is answered. */
function restartTimer(copyId: string, notice: CopyNotice): void {
  const message = shownMessages.get(copyId)
  if (!message || offersAddToNote(notice)) return
  clearTimeout(message.timer)
  message.timer = setTimeout(() => {
    // Text that is still queued would cause the same message again.
    if (hasQueuedText(notice.noteId)) restartTimer(copyId, notice)
    else toast.dismiss(message.id)
  }, displayTime)
  setTimeout(() => copyNotices.delete(copyId), minDisplayTime)
}
