/*
 * Connects pages to the shared documents: messages carry bytes as base64 text, which is decoded on
 * the way in and encoded on the way out. The returned function picks an entry of `frames` by
 * message type, and answers go back to the page that sent the message. It keeps no state of its
 * own; who has joined is up to `documents`.
 */
import type { RealtimeMessages } from '@/api/realtime'
import type { DocumentClient, NoteDocuments } from './documents'

type Message = Record<string, unknown>
interface FramePage extends DocumentClient {
  send<T extends keyof RealtimeMessages>(type: T, message: RealtimeMessages[T]): void
}

/** Base64 characters of a cursor update. */
const maxCursorText = 16_384

/** Handles the realtime messages about collaborative notes (`y:…`). Returns false for other messages. */
export function createDocumentFrames(documents: NoteDocuments) {
  const frames: Record<string, (page: FramePage, noteId: string, message: Message) => void> = {
    'y:join'(page, noteId) {
      // The callback gets either an error code as a string or the document's state as bytes.
      documents.join(noteId, page, (joined) => {
        if (typeof joined === 'string') {
          page.send('error', { noteId, code: joined })
          return
        }
        page.send('y:sync', { noteId, state: encoded(joined), persistedAt: new Date().toISOString() })
        const cursors = documents.cursorsIn(noteId)
        if (cursors) page.send('y:awareness', { noteId, update: encoded(cursors) })
      })
    },
    'y:leave'(page, noteId) {
      documents.leave(page, noteId)
    },
    'y:sync-step1'(page, noteId, { stateVector }) {
      const update = documents.missing(noteId, page, bytesOf(stateVector))
      if (update) page.send('y:sync-step2', { noteId, update: encoded(update) })
    },
    'y:update'(page, noteId, { operationId, update }) {
      // The id is echoed in the acknowledgement or error, so that the page can tell which update
      // is meant. An update without one is still applied.
      const operation = typeof operationId === 'string' ? { operationId } : {}
      documents.applyUpdate(noteId, page, bytesOf(update), (code) => {
        if (code) page.send('error', { noteId, ...operation, code })
        else page.send('y:ack', { noteId, ...operation, persistedAt: new Date().toISOString() })
      })
    },
    'y:awareness'(page, noteId, { update }) {
      if (typeof update === 'string' && update.length <= maxCursorText) {
        documents.shareCursor(noteId, page, bytesOf(update))
      }
    },
  }

  return (page: FramePage, type: string, message: Message): boolean => {
    // Only own keys count: a type such as "constructor" would otherwise find an inherited
    // function.
    const frame = Object.hasOwn(frames, type) ? frames[type] : undefined
    // A known type without a `noteId` is ignored, yet still reported as handled.
    if (frame && typeof message.noteId === 'string') frame(page, message.noteId, message)
    return frame !== undefined
  }
}

const bytesOf = (value: unknown) => new Uint8Array(Buffer.from(String(value), 'base64'))

const encoded = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64')
