/*
 * Translates realtime messages into calls on `documents`, and their results into messages to the
 * same page. Binary data travels as base64 in both directions. The returned function looks up the
 * handler by type; joins and updates are answered from callbacks, the other messages directly or
 * not at all.
 */
import type { RealtimeMessages } from '@/api/realtime'
import type { DocumentClient, NoteDocuments } from './documents'

type Message = Record<string, unknown>
interface ConnectedPage extends DocumentClient {
  send<T extends keyof RealtimeMessages>(type: T, message: RealtimeMessages[T]): void
}

/** Base64 characters of a cursor update. */
const maxCursorText = 16_384

/** Handles the realtime messages about collaborative notes (`y:…`). Returns false for other messages. */
export function createDocumentMessageHandler(documents: NoteDocuments) {
  const handlers: Record<string, (page: ConnectedPage, noteId: string, message: Message) => void> = {
    'y:join'(page, noteId) {
      documents.join(noteId, page, (result) => {
        if (typeof result === 'string') {
          page.send('error', { noteId, code: result })
          return
        }
        // The state goes first, then the cursors of the note, if there are any.
        page.send('y:sync', { noteId, state: toBase64(result), persistedAt: new Date().toISOString() })
        const cursors = documents.cursorsIn(noteId)
        if (cursors) page.send('y:awareness', { noteId, update: toBase64(cursors) })
      })
    },
    'y:leave'(page, noteId) {
      documents.leave(page, noteId)
    },
    'y:sync-step1'(page, noteId, { stateVector }) {
      const update = documents.missingUpdates(noteId, page, fromBase64(stateVector))
      // Without a result, the page gets no answer to its state vector.
      if (update) page.send('y:sync-step2', { noteId, update: toBase64(update) })
    },
    'y:update'(page, noteId, { operationId, update }) {
      const operation = typeof operationId === 'string' ? { operationId } : {}
      documents.applyUpdate(noteId, page, fromBase64(update), (code) => {
        // The acknowledgement is sent only once `applyUpdate` calls back without a code, so
        // `persistedAt` is the time of that call, not of the message's arrival.
        if (code) page.send('error', { noteId, ...operation, code })
        else page.send('y:ack', { noteId, ...operation, persistedAt: new Date().toISOString() })
      })
    },
    'y:awareness'(page, noteId, { update }) {
      // Longer cursor updates are dropped without an error. The limit of 16,384 characters equals
      // 12,288 bytes, as four characters of base64 hold three bytes.
      if (typeof update === 'string' && update.length <= maxCursorText) {
        documents.shareCursor(noteId, page, fromBase64(update))
      }
    },
  }

  return (page: ConnectedPage, type: string, message: Message): boolean => {
    const handler = Object.hasOwn(handlers, type) ? handlers[type] : undefined
    if (handler && typeof message.noteId === 'string') handler(page, message.noteId, message)
    // The result tells whether the type is known, not whether the message was valid.
    return handler !== undefined
  }
}

const fromBase64 = (value: unknown) => new Uint8Array(Buffer.from(String(value), 'base64'))

const toBase64 = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64')
