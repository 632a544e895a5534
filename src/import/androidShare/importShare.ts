import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import type { Attachment, Note } from '@/api/records'
import { getBaseUrl } from '@/api/serverAddress'
import { getAuthToken, personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { crc32 } from '@/lib/crc32'
import { messageOf } from '@/lib/errors'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { changeNoteText, getOfflineScope, readNoteFromServer } from '@/offline'
import { completeShareItems, type ShareImportPayload, type ShareUpload, uploadShareItem } from '@/platform/shareImport'
import { buildShareAppend, defaultShareTitle, hasShareText } from './shareText'
import '../texts'

/** Where what was shared goes. */
export type ShareTarget = { workspaceId: string } & (
  | { kind: 'files'; folderId: string }
  | { kind: 'existing'; noteId: string }
  | { kind: 'new'; notebookId: string; title: string }
)

export type FollowItem = (itemId: string, state: 'uploading' | 'success' | 'failed', error?: string) => void

/** What one share has reached so far: after a failure the next try goes on from here, and nothing is there twice. */
interface ShareProgress {
  /** Made for this share. `isFilled`: some of it is in there. */
  newNote?: { id: string; notebookId: string; isFilled?: true }
  /** The note that the files were sent to. */
  noteId?: string
  files: Record<string, Attachment>
  /** Those that went into the library instead. */
  inLibrary: string[]
  /** The note's text as it was sent last. The server may have it although its answer got lost. */
  sent?: string[]
}

const progressKey = 'sorna-share-progress'
let reached: Record<string, ShareProgress> | null = null

export const readyItems = ({ items = [] }: ShareImportPayload) => items.filter(({ status }) => status === 'ready')

interface ShareOutcome {
  noteId?: string
  saved: number
  failed: number
}

export async function saveSharedFiles(
  payload: ShareImportPayload,
  { workspaceId, folderId }: { workspaceId: string; folderId: string },
  follow: FollowItem,
): Promise<ShareOutcome> {
  const { inLibrary } = progressOf(payload.id)
  const items = readyItems(payload)
  for (const { id } of items) {
    const place = { destination: 'files', workspaceId, ...(folderId && { folderId }) } as const
    if (inLibrary.includes(id) || !(await uploadItem(payload.id, id, place, follow))) continue
    inLibrary.push(id)
    keepProgress()
  }
  const saved = items.flatMap(({ id }) => (inLibrary.includes(id) ? id : []))
  if (saved.length > 0) await completeShareItems(payload.id, saved)
  if (saved.length === items.length && !hasShareText(payload)) await forgetShare(payload.id)
  return { saved: saved.length, failed: items.length - saved.length }
}

const keepProgress = () => writeLocalStorage(progressKey, JSON.stringify(reached))

/** Of each share, also while it is put off. Phones end apps that work out of sight, so it outlives the page. */
function progressOf(payloadId: string): ShareProgress {
  reached ??= JSON.parse(readLocalStorage(progressKey) ?? '{}') as Record<string, ShareProgress>
  reached[keyOf(payloadId)] ??= { files: {}, inLibrary: [] }
  return reached[keyOf(payloadId)] as ShareProgress
}

/** Another account has none of what this one has sent. */
const keyOf = (payloadId: string) => `${getOfflineScope()}:${payloadId}`

/** Nothing was added: neither words nor a file. */
export class NothingImportedError extends Error {}

/** Files and words go to the end of a note, which may be open with words that nobody has saved yet. */
export async function importShareIntoNote(
  payload: ShareImportPayload,
  target: Exclude<ShareTarget, { kind: 'files' }>,
  follow: FollowItem,
): Promise<ShareOutcome & { noteId: string }> {
  const progress = progressOf(payload.id)
  const items = readyItems(payload)
  const noteId = target.kind === 'existing' ? target.noteId : await openNewNote(payload, target, progress)
  if (progress.noteId !== noteId) Object.assign(progress, { noteId, sent: undefined, files: {} })
  // Before anything further is sent, which the note would then lack.
  if (!progress.sent || !isThere(await readNoteFromServer(noteId), progress)) {
    for (const { id } of items) {
      if (progress.files[id]) continue
      const place = { destination: 'attachment', workspaceId: target.workspaceId, noteId } as const
      const file = await uploadItem(payload.id, id, place, follow)
      if (!file) continue
      progress.files[id] = file
      keepProgress()
    }
    if (Object.keys(progress.files).length === 0 && !hasShareText(payload)) {
      await dropEmptyNote(progress)
      throw new NothingImportedError()
    }
    const isNew = target.kind === 'new' && !progress.newNote?.isFilled
    await write(noteId, payload, progress, isNew ? titleOf(payload, target.title) : undefined)
  }
  if (progress.newNote?.id === noteId) progress.newNote.isFilled = true
  const done = items.flatMap(({ id }) => (progress.files[id] ? id : []))
  await completeShareItems(payload.id, done, true)
  await dropEmptyNote(progress)
  // What failed follows the rest when it is tried again.
  if (done.length === items.length || !progress.newNote) endProgress(payload.id)
  else {
    Object.assign(progress, { sent: undefined, files: {} })
    keepProgress()
  }
  return { noteId, saved: done.length, failed: items.length - done.length }
}

function endProgress(payloadId: string): void {
  delete reached?.[keyOf(payloadId)]
  keepProgress()
}

const titleOf = (payload: ShareImportPayload, title: string) => title.trim().slice(0, 255) || defaultShareTitle(payload)

/** The one of the last try, if it still belongs there. */
async function openNewNote(
  payload: ShareImportPayload,
  { workspaceId, notebookId, title }: Extract<ShareTarget, { kind: 'new' }>,
  progress: ShareProgress,
): Promise<string> {
  const { newNote } = progress
  if (newNote?.notebookId === notebookId && (await isInUse(newNote.id))) return newNote.id
  await dropEmptyNote(progress)
  const { id } = await api.createNoteConfirmed({
    title: titleOf(payload, title),
    notebookId,
    workspaceId: workspaceId === personalWorkspace ? null : workspaceId,
    content: '',
    contentText: '',
    contentFormat: 'markdown',
    isImport: true,
  })
  progress.newNote = { id, notebookId }
  keepProgress()
  return id
}

/** Somebody may have thrown it away since. */
async function isInUse(noteId: string): Promise<boolean> {
  try {
    return !(await readNoteFromServer(noteId)).isTrashed
  } catch (error) {
    if (classifyFailure(error) !== 'rejected') throw error
    return false
  }
}

/** What a share leaves that nobody wants any more. */
export async function forgetShare(payloadId: string): Promise<void> {
  await dropEmptyNote(progressOf(payloadId))
  endProgress(payloadId)
}

/** A note that was made for a share and never got anything. Whatever somebody wrote in it meanwhile stays. */
async function dropEmptyNote(progress: ShareProgress): Promise<void> {
  const { newNote } = progress
  if (!newNote || newNote.isFilled) return
  progress.newNote = undefined
  keepProgress()
  try {
    if (!(await readNoteFromServer(newNote.id)).content.trim()) await api.deleteNote(newNote.id)
  } catch (error) {
    console.warn('[AndroidShareImport] empty note not removed', error)
  }
}

function write(noteId: string, payload: ShareImportPayload, progress: ShareProgress, title?: string): Promise<void> {
  const files = readyItems(payload).flatMap(({ id }) => progress.files[id] ?? [])
  return changeNoteText(noteId, (note) => {
    if (isThere(note, progress)) return null
    const text = buildShareAppend(note, payload, files)
    progress.sent = fingerprints(text)
    keepProgress()
    return { ...text, ...(title && { title }) }
  })
}

/** Whole texts would fill the place that this device has for them. */
function fingerprints({ content, contentText }: Pick<Note, 'content' | 'contentText'>): string[] {
  return [content, contentText ?? ''].map((text) => `${text.length}-${crc32(new TextEncoder().encode(text))}`)
}

function isThere(note: Note, { files, sent }: ShareProgress): boolean {
  if (!sent) return false
  const isSame = fingerprints(note).some((text) => sent.includes(text))
  return isSame || Object.values(files).some(({ url }) => note.content.includes(url))
}

type Place = Omit<ShareUpload, 'payloadId' | 'itemId' | 'apiBaseUrl' | 'token'>

/** null: it failed, which its line says. */
async function uploadItem(payloadId: string, itemId: string, place: Place, follow: FollowItem) {
  follow(itemId, 'uploading')
  try {
    const apiBaseUrl = getBaseUrl()
    const token = getAuthToken()
    if (!/^https?:\/\//i.test(apiBaseUrl) || !token) throw new Error(t('androidShare.noServer'))
    const { response } = await uploadShareItem({ payloadId, itemId, apiBaseUrl, token, ...place })
    const file = response as Attachment
    if (!file?.id) throw new Error(t('androidShare.uploadFailed'))
    follow(itemId, 'success')
    return { ...file, url: file.url?.startsWith('/api/attachments/') ? file.url : `/api/attachments/${file.id}` }
  } catch (error) {
    const message = messageOf(error, '')
    follow(itemId, 'failed', message || t('androidShare.uploadFailed'))
    return null
  }
}
