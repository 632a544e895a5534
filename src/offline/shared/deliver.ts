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
import { asComplete, getNote, putCompleteNoteUnlessOlder } from '../store/notes'
import { traceStep } from '../trace'
import {
  closeSharedNote,
  isSharedNoteOpen,
  isWrittenInBeside,
  openSharedNote,
  takeUnreadOfOpenNotes,
} from './openNotes'
import type { YjsNoteProvider } from './provider'
import { listOrphanedSharedNotes, unmarkSharedNote } from './sharedNotes'

const lineTimeout = 5000
const answerTimeout = 15_000
let running: Promise<void> | null = null
let isAskedAgain = false

/**
 * Brings to the server what earlier visits left in the copies of shared notes, though nobody opens them. Whoever asks
 * during a run waits for it, and for another one: more may have been left since it began.
 */
export function deliverSharedNotes(): Promise<void> {
  isAskedAgain = running !== null
  running ??= deliverUntilQuiet().finally(() => {
    running = null
  })
  return running
}

async function deliverUntilQuiet(): Promise<void> {
  do {
    isAskedAgain = false
    await deliverLeftNotes()
  } while (isAskedAgain)
}

async function deliverLeftNotes(): Promise<void> {
  await takeUnreadOfOpenNotes()
  const left = [...listOrphanedSharedNotes()].filter(([noteId]) => !isSharedNoteOpen(noteId))
  if (left.length === 0) return
  const hasLine = await waitForLine()
  for (const [noteId, pages] of left) {
    if (isSharedNoteOpen(noteId)) continue
    const provider = openSharedNote(noteId)
    if (!provider) return
    try {
      const isStored = hasLine && (await provider.whenStored(answerTimeout)) && provider.hasReadCopy
      // Until the server's own note follows, whoever opens it finds the words in this device's copy.
      if (isStored) await keepText(provider)
      const server = isStored ? await readNoteFromServer(noteId).catch(() => null) : null // the words are there anyway
      if (server?.isTrashed) notifyNoteTrashed(server)
      const isOfEarlierVisit = pages.some((page) => page !== pageId)
      if (isStored || (await fallBackToFullSave(provider, { isOfEarlierVisit }))) unmarkSharedNote(noteId, pages)
    } catch (error) {
      console.warn('[offline] words still wait:', noteId, error)
      if (classifyFailure(error) !== 'rejected') return
    } finally {
      await closeSharedNote(provider)
    }
  }
}

async function keepText({ noteId, text }: YjsNoteProvider): Promise<void> {
  const note = asComplete(await getNote(noteId))
  const content = text.toString()
  if (note?.contentFormat !== 'markdown' || content === normalizeLineEndings(note.content)) return
  await putCompleteNoteUnlessOlder({ ...note, content, contentText: plainTextOf(content) })
}

const plainTextOf = (content: string) => markdownToPlainText(content, t('links.defaultLabel'))

/** Some networks let everything through but this line. */
function waitForLine(): Promise<boolean> {
  if (realtimeClient.isOpen()) return Promise.resolve(true)
  return new Promise((resolve) => {
    function end(isOpen: boolean): void {
      clearTimeout(timer)
      stop()
      resolve(isOpen)
    }
    const timer = setTimeout(() => end(false), lineTimeout)
    const stop = realtimeClient.on('open', () => end(true))
    realtimeClient.connect()
  })
}

/**
 * For words that the document won't take, by the line or by a request: the whole text goes the way of every save, on the version that it grew from, so
 * that a newer one on the server keeps its place and this one becomes a copy. `false`: they wait for a better moment.
 */
export async function fallBackToFullSave(
  provider: YjsNoteProvider,
  { isOfEarlierVisit }: { isOfEarlierVisit: boolean },
): Promise<boolean> {
  const { noteId, copy, text } = provider
  // Without an answer from the server, it is the moment that is refused, and not the words.
  if (!provider.getRefusal() && realtimeClient.isOpen()) return false
  await copy.loaded
  if (!provider.hasLocalText || (await provider.exchange())) return true
  const server = await readNoteFromServer(noteId).catch((error) => {
    if (isNoteInaccessible(error)) return null
    throw error
  })
  // Somebody has opened the note meanwhile, and writes on in this document.
  if (isWrittenInBeside(provider)) return false
  const content = text.toString()
  if (content !== (server && normalizeLineEndings(server.content))) {
    const title = server?.title ?? copy.title
    const contentText = plainTextOf(content)
    const body = { title, content, contentText, contentFormat: 'markdown', version: copy.version }
    const write = { type: 'updateNote', noteId, url: `/notes/${noteId}`, method: 'PUT', body } as const
    const ancestry = server && server.contentFormat !== 'markdown' ? await ancestryOfWaiting(server) : undefined
    traceStep(noteId, 'document.leftAsWhole', { own: body, server })
    if (!enqueueOfflineWrite(write, { isOfEarlierVisit, ancestry })) return false
  }
  await provider.discard()
  return true
}

/** What is new in the words must be known where the note has got another format. undefined: they become a copy. */
async function ancestryOfWaiting({ id, title }: Note): Promise<Ancestry | undefined> {
  const content = await recallSharedMergeBase(id)
  if (content === undefined) return undefined
  rememberText(id, content)
  return { base: mergeBaseOf({ title, content }), passed: [] }
}
