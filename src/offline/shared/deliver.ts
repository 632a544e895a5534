import { classifyFailure } from '@/api/failures'
import { realtimeClient } from '@/api/realtime'
import type { Note } from '@/api/records'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { t } from '@/i18n'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { notifyNoteTrashed } from '../conflicts/notifyNoteTrashed'
import { pageId } from '../device/page'
import { mergeBaseOf } from '../mergeBase/ancestry'
import type { Ancestry } from '../mergeBase/ancestryRecords'
import { recallSharedMergeBase, rememberText } from '../mergeBase/mergeBases'
import { enqueueOfflineWrite } from '../queue/coalesce'
import { isNoteInaccessible, readNoteFromServer } from '../reading/serverNote'
import { getNote, putCompleteNoteUnlessOlder, toCompleteNote } from '../store/notes'
import { traceStep } from '../trace'
import { closeSharedNote, isSharedNoteOpen, isUsedElsewhere, loadUnreadTexts, openSharedNote } from './openNotes'
import type { YjsNoteProvider } from './provider'
import { listOrphanedSharedNotes, unmarkSharedNote } from './sharedNotes'

const connectionTimeout = 5000
const answerTimeout = 15_000
let running: Promise<void> | null = null
let isRerunRequested = false

/**
 * Sends text that earlier sessions left in the local documents of shared notes, without opening the notes. A call
 * during a run also waits for another run, since more may have been left since the first one began.
 */
export function deliverSharedNotes(): Promise<void> {
  isRerunRequested = running !== null
  running ??= deliverRepeatedly().finally(() => {
    running = null
  })
  return running
}

async function deliverRepeatedly(): Promise<void> {
  do {
    isRerunRequested = false
    await deliverOrphanedNotes()
  } while (isRerunRequested)
}

async function deliverOrphanedNotes(): Promise<void> {
  await loadUnreadTexts()
  const orphaned = [...listOrphanedSharedNotes()].filter(([noteId]) => !isSharedNoteOpen(noteId))
  if (orphaned.length === 0) return
  const isConnected = await waitForConnection()
  for (const [noteId, pages] of orphaned) {
    if (isSharedNoteOpen(noteId)) continue
    const provider = openSharedNote(noteId)
    if (!provider) return
    try {
      const isStored = isConnected && (await provider.whenStored(answerTimeout)) && provider.hasReadCopy
      // Store the text in the local copy: the server updates the note itself only later.
      if (isStored) await keepText(provider)
      const server = isStored ? await readNoteFromServer(noteId).catch(() => null) : null // the text was sent anyway
      if (server?.isTrashed) notifyNoteTrashed(server)
      const isFromEarlierSession = pages.some((page) => page !== pageId)
      if (isStored || (await fallBackToFullSave(provider, { isFromEarlierSession }))) unmarkSharedNote(noteId, pages)
    } catch (error) {
      console.warn('[offline] words still wait:', noteId, error)
      if (classifyFailure(error) !== 'rejected') return
    } finally {
      await closeSharedNote(provider)
    }
  }
}

async function keepText({ noteId, text }: YjsNoteProvider): Promise<void> {
  const note = toCompleteNote(await getNote(noteId))
  const content = text.toString()
  if (note?.contentFormat !== 'markdown' || content === normalizeLineEndings(note.content)) return
  await putCompleteNoteUnlessOlder({ ...note, content, contentText: plainTextOf(content) })
}

const plainTextOf = (content: string) => markdownToPlainText(content, t('links.defaultLabel'))

/** Resolves to whether the WebSocket is open. Some networks block only that. */
function waitForConnection(): Promise<boolean> {
  if (realtimeClient.isOpen()) return Promise.resolve(true)
  return new Promise((resolve) => {
    function end(isOpen: boolean): void {
      clearTimeout(timer)
      stop()
      resolve(isOpen)
    }
    const timer = setTimeout(() => end(false), connectionTimeout)
    const stop = realtimeClient.on('open', () => end(true))
    realtimeClient.connect()
  })
}

/**
 * For text that the shared document doesn't accept, neither by WebSocket nor by request: saves the complete text like
 * any other note, based on its original version, so that it can't overwrite a newer one. Returns `false` if it must be
 * retried.
 */
export async function fallBackToFullSave(
  provider: YjsNoteProvider,
  { isFromEarlierSession }: { isFromEarlierSession: boolean },
): Promise<boolean> {
  const { noteId, copy, text } = provider
  // The server hasn't responded: the failure is temporary, and not caused by the text.
  if (!provider.getRefusal() && realtimeClient.isOpen()) return false
  await copy.loaded
  if (!provider.hasLocalText || (await provider.syncByRequest())) return true
  const server = await readNoteFromServer(noteId).catch((error) => {
    if (isNoteInaccessible(error)) return null
    throw error
  })
  // The note was opened in the meantime, and its pane uses this document.
  if (isUsedElsewhere(provider)) return false
  const content = text.toString()
  if (content !== (server && normalizeLineEndings(server.content))) {
    const title = server?.title ?? copy.title
    const contentText = plainTextOf(content)
    const body = { title, content, contentText, contentFormat: 'markdown', version: copy.version }
    const write = { type: 'updateNote', noteId, url: `/notes/${noteId}`, method: 'PUT', body } as const
    const ancestry = server && server.contentFormat !== 'markdown' ? await ancestryOfUnsentText(server) : undefined
    traceStep(noteId, 'document.leftAsWhole', { own: body, server })
    if (!enqueueOfflineWrite(write, { isFromEarlierSession, ancestry })) return false
  }
  await provider.discard()
  return true
}

/** The ancestry of the unsent text, needed if the note was converted. If it is undefined, the text becomes a copy. */
async function ancestryOfUnsentText({ id, title }: Note): Promise<Ancestry | undefined> {
  const content = await recallSharedMergeBase(id)
  if (content === undefined) return undefined
  rememberText(id, content)
  return { base: mergeBaseOf({ title, content }), passed: [] }
}
