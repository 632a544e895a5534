import { loadOnce } from '@/lib/loadOnce'
import { randomUuid } from '@/lib/randomUuid'
import { isOtherPageOpen, onSendOpportunity, openUnsentStore, pageId, type UnsentRecord } from '@/offline'
import type { BufferedTyping } from './deliverBufferedTyping'
import type { Caret, TitleCaret } from './readCaret'

/*
 * Stores text on this device that is typed while the note's editor is being replaced. If the user leaves the note or
 * the page before the new editor is ready, the text is still added to the note.
 */

const store = openUnsentStore<BufferedTyping>('keys')
/** Ids of records that this page is still waiting to insert into an editor. */
const pendingIds = new Set<string>()
const loadDelivery = loadOnce(() => import('./deliverBufferedTyping'))

export const startTypingBufferDelivery = () => onSendOpportunity(deliverOrphaned)

function deliverOrphaned(): void {
  if (listOrphaned().length > 0)
    loadDelivery().then(({ deliverBufferedTyping }) => deliverBufferedTyping(store, listOrphaned), console.error)
}

/** Orphaned records: no open page is waiting to insert them. */
function listOrphaned(): UnsentRecord<BufferedTyping>[] {
  return store.list().filter(({ id, page }) => (page === pageId ? !pendingIds.has(id) : !isOtherPageOpen(page)))
}

export function openTypingBuffer(noteId: string, caret: Caret | TitleCaret) {
  const id = randomUuid()
  pendingIds.add(id)
  return {
    save: (typed: string) => void (typed ? store.save(id, { noteId, caret, typed }) : store.delete(id)),
    /** Call when the editor has received the text. */
    discard: () => store.delete(id),
    close: () => {
      pendingIds.delete(id)
      if (store.read(id)) deliverOrphaned()
    },
  }
}
