import { loadOnce } from '@/lib/loadOnce'
import { randomUuid } from '@/lib/randomUuid'
import { isOtherPageOpen, onSendOpportunity, openUnsentStore, pageId, type UnsentRecord } from '@/offline'
import type { BufferedTyping } from './deliverBufferedTyping'
import type { Caret, TitleCaret } from './readCaret'

/* Stores text typed while a note's editor is being replaced, so that leaving the note or the page doesn't lose it. */

const store = openUnsentStore<BufferedTyping>('keys')
/** Ids of records that this page is still waiting to insert into an editor. */
const pendingIds = new Set<string>()
const loadDelivery = loadOnce(() => import('./deliverBufferedTyping'))

export const startTypingBufferDelivery = () => onSendOpportunity(deliverOrphaned)

function deliverOrphaned(): void {
  if (listOrphaned().length > 0)
    loadDelivery().then(({ deliverBufferedTyping }) => deliverBufferedTyping(store, listOrphaned), console.error)
}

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
