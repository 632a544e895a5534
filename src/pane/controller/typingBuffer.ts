import { loadOnce } from '@/lib/loadOnce'
import { randomUuid } from '@/lib/randomUuid'
import { isOtherPageOpen, onSendOpportunity, openUnsentStore, pageId, type UnsentRecord } from '@/offline'
import type { BufferedTyping } from './deliverBufferedTyping'
import type { Caret, TitleCaret } from './readCaret'

/*
 * What somebody types while their note has no editor lies on this device until one is there. Whoever leaves the note
 * before that, or the page, finds it in the note all the same.
 */

const shelf = openUnsentStore<BufferedTyping>('keys')
/** Those for which an editor is still awaited here. */
const awaited = new Set<string>()
const loadBringing = loadOnce(() => import('./deliverBufferedTyping'))

export const startTypingBufferDelivery = () => onSendOpportunity(bring)

function bring(): void {
  if (listLeft().length > 0)
    loadBringing().then(({ deliverBufferedTyping }) => deliverBufferedTyping(shelf, listLeft), console.error)
}

/** What nobody looks after any more. */
function listLeft(): UnsentRecord<BufferedTyping>[] {
  return shelf.list().filter(({ id, page }) => (page === pageId ? !awaited.has(id) : !isOtherPageOpen(page)))
}

export function openTypingBuffer(noteId: string, caret: Caret | TitleCaret) {
  const id = randomUuid()
  awaited.add(id)
  return {
    keep: (typed: string) => void (typed ? shelf.keep(id, { noteId, caret, typed }) : shelf.drop(id)),
    /** The editor has them. */
    drop: () => shelf.drop(id),
    end: () => {
      awaited.delete(id)
      if (shelf.read(id)) bring()
    },
  }
}
