import { api } from '@/api/client'
import { type ContentFormat, isWritableNote, type Note } from '@/api/records'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { toast } from '@/shell/feedback'
import { markOf } from '../ancestry'
import { confirmDrafts, forceClearDraft, readDraft } from '../drafts'
import { dispatchToPage, pageId } from '../page'
import { disowned } from '../queue/coalesce'
import {
  type ConflictCopy,
  isVersionConflictItem,
  loadOfflineQueue,
  type OfflineQueueItem,
  patchQueueItem,
  payloadKey,
  queuedPayloadOf,
  removeQueueItem,
} from '../queue/items'
import { withQueueLock } from '../queue/replay'
import { markQueueItemFailed } from '../queue/retry'
import { getOfflineScope } from '../scope'
import { isOutOfReach, readNoteFromServer } from '../serverNote'
import { clearOfflineSnapshot } from '../snapshots'
import { deriveConflictCopyId } from './copyId'
import { removeConflictRecord } from './records'

/*
 * A conflict ends with two notes: the server's stays, and the text written here becomes a copy beside it.
 */

export const conflictAutoResolvedEvent = 'sorna:note-conflict-auto-resolved'

interface LocalSide {
  title: string
  content: string
  contentText: string
  contentFormat?: ContentFormat
}

export interface ConflictResolvedDetail {
  noteId: string
  /** The server's side; null: this writer may not see the note any more. */
  note: Note | null
  resolvedLocal: LocalSide
  /** Holds the local side. */
  copy?: ConflictCopy
  /** The copy lies in the writer's own space: they can't make notes where this one is. */
  isElsewhere?: boolean
}

interface ConflictResolutionResult {
  attempted: number
  resolved: number
  failed: number
  failures: { noteId: string; message: string }[]
}

export function conflictCopyTitle(title: string, date: Date): string {
  const two = (value: number) => String(value).padStart(2, '0')
  const day = `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`
  const time = `${day} ${two(date.getHours())}:${two(date.getMinutes())}`
  return t('offline.conflict.copyTitle', { title: title || t('offline.conflict.untitled'), time })
}

/** The item's text; its page's draft only if that holds the same edit, stored a moment later. */
function resolveLocalConflictContent(item: OfflineQueueItem, server: Note | null): LocalSide {
  const queued = queuedPayloadOf(item)
  const draft = readDraft(item.noteId, item.page)
  const isSameEdit =
    !!draft?.conflicted &&
    draft.baseVersion === item.body?.version &&
    draft.savedAt > (item.writtenAt ?? item.enqueuedAt)
  const local = isSameEdit ? draft : queued
  return {
    title: local.title ?? server?.title ?? '',
    content: local.content ?? server?.content ?? '',
    contentText: local.contentText ?? server?.contentText ?? '',
    contentFormat: queued.contentFormat ?? server?.contentFormat,
  }
}

/**
 * Where the words went that have left a writer's screen. What the same page writes in the same note later, and can't be
 * joined either, comes behind them.
 */
const lastCopies = new Map<string, ConflictCopy>()
const writerOf = ({ noteId, page }: OfflineQueueItem) => [getOfflineScope(), page, noteId].join(' ')

interface FiledText {
  conflictCopy: Note
  /** How many blocks of the copy were there before this text. */
  kept: number
}

/** A writer who goes on typing gets one copy, not one more with every sync or every pause. */
async function updateConflictCopy(
  item: OfflineQueueItem,
  server: Note | null,
  local: LocalSide,
): Promise<FiledText | null> {
  const copy = item.copy ?? lastCopies.get(writerOf(item))
  if (!copy) return null
  try {
    const stored = await readNoteFromServer(copy.id)
    if (!copy.kept && stored.content === local.content) return { conflictCopy: stored, kept: 0 }
    const { title, content } = markOf(stored)
    const isAsMade = [copy, ...(copy.made ?? [])].some((made) => made.title === title && made.content === content)
    // Somebody works in it by now.
    if (!isAsMade || stored.isTrashed || stored.isLocked) return null
    const next = copy.kept ? await behindEarlier(stored, copy.kept, server, local) : inPlace(local)
    if (!next) return null
    const { kept, ...text } = next
    if (text.content === stored.content) return { conflictCopy: stored, kept }
    patchQueueItem(item.id, { copy: { id: copy.id, made: [markOf(stored), markOf(text)], kept } })
    const { contentFormat = stored.contentFormat } = local
    const conflictCopy = await api.updateNoteConfirmed(copy.id, { ...text, contentFormat, version: stored.version })
    return { conflictCopy, kept }
  } catch (error) {
    const { status = 0 } = error as { status?: number }
    if (isOutOfReach(error) || [409, 413].includes(status)) return null
    throw error
  }
}

const inPlace = ({ title, content, contentText }: LocalSide) => ({
  title: conflictCopyTitle(title, new Date()),
  content,
  contentText,
  kept: 0,
})

async function behindEarlier(copy: Note, kept: number, server: Note | null, local: LocalSide) {
  const isNamed = copy.title.includes(local.title) || local.title === server?.title
  const formats = [copy, server ?? copy, local].map(({ contentFormat }) => contentFormat ?? 'tiptap-json')
  if (!isNamed || new Set(formats).size > 1) return null
  const { withLaterWords } = await import('./laterWords')
  const text = withLaterWords(copy, kept, local.content, server?.content ?? '')
  return text && { title: copy.title, ...text }
}

/** Beside the note, or in the writer's personal space when they may not write there any more. */
async function createConflictCopy(item: OfflineQueueItem, server: Note | null, local: LocalSide): Promise<Note> {
  const id = deriveConflictCopyId(item.id)
  const copy = {
    id,
    copyOf: item.noteId,
    title: conflictCopyTitle(local.title, new Date()),
    content: local.content,
    contentText: local.contentText,
    contentFormat: local.contentFormat ?? server?.contentFormat,
  }
  // Should the answer get lost, what is typed on meanwhile still finds this copy.
  patchQueueItem(item.id, { copy: { id, made: [markOf(copy)] } })
  try {
    if (server && isWritableNote(server)) {
      const { notebookId, workspaceId } = server
      const beside = await api.createNoteConfirmed({ ...copy, notebookId, workspaceId }).catch((error) => {
        if (isOutOfReach(error)) return null
        throw error
      })
      if (beside) return beside
    }
    return await api.createNoteConfirmed({ ...copy, notebookId: '' })
  } catch (error) {
    if ((error as { code?: string }).code !== 'NOTE_ID_CONFLICT') throw error
    return readNoteFromServer(id) // from an attempt that broke off afterwards
  }
}

function continuesConflict(other: OfflineQueueItem, { noteId, page }: OfflineQueueItem): boolean {
  return other.noteId === noteId && other.page === page && isVersionConflictItem(other)
}

/** Has the writer gone on from this text, in a conflict of its own? Then that one's copy holds it. */
function isOutdated(item: OfflineQueueItem): boolean {
  return loadOfflineQueue().some(
    (other) =>
      other.id !== item.id &&
      continuesConflict(other, item) &&
      other.writtenAt >= item.writtenAt &&
      typeof item.body?.content === 'string' &&
      other.body?.content !== item.body.content &&
      other.ancestry?.passed.some(({ content }) => content === markOf(item.body ?? {}).content),
  )
}

function isSameNote(local: LocalSide, server: Note): boolean {
  return (
    local.title === server.title &&
    local.content === server.content &&
    local.contentText === server.contentText &&
    (local.contentFormat ?? server.contentFormat ?? 'tiptap-json') === (server.contentFormat ?? 'tiptap-json')
  )
}

async function resolveConflictItem(item: OfflineQueueItem): Promise<ConflictResolvedDetail & { conflictCopy?: Note }> {
  if (!isVersionConflictItem(item)) throw new Error(t('offline.conflict.notAConflict'))
  const note = await readNoteFromServer(item.noteId).catch((error: { status?: number }) => {
    if (!isOutOfReach(error)) throw error
    if (typeof item.body?.content === 'string') return null
    const message = t('offline.queue.noteGone')
    markQueueItemFailed(item, 'NOTE_NOT_FOUND', message, { retryable: false, status: 404 })
    throw error
  })
  const resolvedLocal = resolveLocalConflictContent(item, note)
  const { conflictCopy, kept } =
    note && isSameNote(resolvedLocal, note)
      ? { conflictCopy: undefined, kept: 0 }
      : ((await updateConflictCopy(item, note, resolvedLocal)) ?? {
          conflictCopy: await createConflictCopy(item, note, resolvedLocal),
          kept: 0,
        })

  const copy = conflictCopy && { id: conflictCopy.id, made: [markOf(conflictCopy)], kept }
  const stored = loadOfflineQueue().find(({ id }) => id === item.id)
  if (!stored || payloadKey(stored) !== payloadKey(item) || !removeQueueItem(item.id)) {
    const holdsSame = ({ noteId, body }: OfflineQueueItem) =>
      noteId === item.noteId && body?.content === item.body?.content
    const typedOn = loadOfflineQueue().find(
      (other) => continuesConflict(other, item) || (isVersionConflictItem(other) && holdsSame(other)),
    )
    if (typedOn && copy) patchQueueItem(typedOn.id, { copy })
    throw new Error(t('offline.conflict.changedMeanwhile'))
  }
  if (copy && item.page !== disowned) lastCopies.set(writerOf(item), { ...copy, kept: Number.POSITIVE_INFINITY })
  const draft = readDraft(item.noteId, item.page)
  if (draft?.conflicted) forceClearDraft(item.noteId, item.page)
  confirmDrafts(item.noteId, resolvedLocal, item.ancestry)
  removeConflictRecord(item.noteId, item.page)
  if (item.page === pageId) clearOfflineSnapshot(item.noteId)
  const isElsewhere = !!conflictCopy && conflictCopy.notebookId !== note?.notebookId
  if (isElsewhere && item.copy?.kept === undefined) tellOfPlace(item.noteId, note, resolvedLocal)
  return { noteId: item.noteId, note, conflictCopy, resolvedLocal, copy, isElsewhere }
}

const longEnoughToChoose = 20_000

/** Nobody looks for it there; and where the note can be written in, its owner should see the words. */
function tellOfPlace(noteId: string, note: Note | null, local: LocalSide): void {
  const title = local.title || t('offline.conflict.untitled')
  if (!note || !isWritableNote(note)) {
    toast.info(t('offline.conflict.movedOut', { title }), 8000)
    return
  }
  toast.info(t('offline.conflict.keptElsewhere', { title }), longEnoughToChoose, {
    label: t('offline.conflict.addToNote'),
    run: () => announce('sorna:add-copy-to-note', { noteId, copy: local }),
  })
}

/** Resolves every conflicted text, oldest first, with one copy for each page that has written in a note. */
export function autoResolveVersionConflicts(): Promise<ConflictResolutionResult> {
  return withQueueLock(async () => {
    const items = loadOfflineQueue().filter((item) => item.type === 'updateNote' && isVersionConflictItem(item))
    const result: ConflictResolutionResult = { attempted: items.length, resolved: 0, failed: 0, failures: [] }
    for (const item of items.sort((a, b) => a.enqueuedAt - b.enqueuedAt)) {
      if (isOutdated(item)) {
        removeQueueItem(item.id)
        result.resolved += 1
        continue
      }
      try {
        const { conflictCopy: _, ...detail } = await resolveConflictItem(item)
        result.resolved += 1
        // Only the page that wrote the text may still show it.
        if (item.page !== disowned) dispatchToPage(item.page, conflictAutoResolvedEvent, detail)
      } catch (error) {
        const message = (error as Error | null)?.message || String(error ?? '') || t('offline.conflict.failed')
        result.failed += 1
        result.failures.push({ noteId: item.noteId, message })
      }
    }
    return result
  })
}

/** Does the editor hold text that is neither the resolved local side nor the server's note? Titles find their own way. */
export function hasUnresolvedLocalEdits(content: string, { note, resolvedLocal }: ConflictResolvedDetail): boolean {
  return resolvedLocal.content !== content && note?.content !== content
}
