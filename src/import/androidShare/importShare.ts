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

export type ShareTarget = { workspaceId: string } & (
  | { kind: 'files'; folderId: string }
  | { kind: 'existing'; noteId: string }
  | { kind: 'new'; notebookId: string; title: string }
)

export type OnItemProgress = (itemId: string, state: 'uploading' | 'success' | 'failed', error?: string) => void

/** What was stored of a share so far. A retry continues from here, so that nothing is imported twice. */
interface ShareProgress {
  /** The note that was created for this share. `isFilled`: it contains some of its content. */
  newNote?: { id: string; notebookId: string; isFilled?: true }
  /** The note to which the files were uploaded. */
  noteId?: string
  files: Record<string, Attachment>
  /** Ids of the items that were saved to the file library. */
  inLibrary: string[]
  /** Fingerprints of the last text that was sent. The server may have stored it without a response. */
  sent?: string[]
}

const progressKey = 'sorna-share-progress'
let progressByShare: Record<string, ShareProgress> | null = null

export const listReadyItems = ({ items = [] }: ShareImportPayload) => items.filter(({ status }) => status === 'ready')

interface ShareOutcome {
  noteId?: string
  saved: number
  failed: number
}

export async function saveSharedFiles(
  payload: ShareImportPayload,
  { workspaceId, folderId }: { workspaceId: string; folderId: string },
  onItemProgress: OnItemProgress,
): Promise<ShareOutcome> {
  const { inLibrary } = progressOf(payload.id)
  const items = listReadyItems(payload)
  for (const { id } of items) {
    const target = { destination: 'files', workspaceId, ...(folderId && { folderId }) } as const
    if (inLibrary.includes(id) || !(await uploadItem(payload.id, id, target, onItemProgress))) continue
    inLibrary.push(id)
    saveProgress()
  }
  const savedIds = items.flatMap(({ id }) => (inLibrary.includes(id) ? id : []))
  if (savedIds.length > 0) await completeShareItems(payload.id, savedIds)
  if (savedIds.length === items.length && !hasShareText(payload)) await deleteShareProgress(payload.id)
  return { saved: savedIds.length, failed: items.length - savedIds.length }
}

const saveProgress = () => writeLocalStorage(progressKey, JSON.stringify(progressByShare))

/** Stored on the device, since phones end apps in the background. */
function progressOf(payloadId: string): ShareProgress {
  progressByShare ??= JSON.parse(readLocalStorage(progressKey) ?? '{}') as Record<string, ShareProgress>
  progressByShare[keyOf(payloadId)] ??= { files: {}, inLibrary: [] }
  return progressByShare[keyOf(payloadId)] as ShareProgress
}

/** Progress belongs to an account: another one can't use its notes and files. */
const keyOf = (payloadId: string) => `${getOfflineScope()}:${payloadId}`

/** Neither the text nor a file was imported. */
export class NothingImportedError extends Error {}

/** Appends the shared text and files to a note, which may be open with unsaved changes. */
export async function importShareIntoNote(
  payload: ShareImportPayload,
  target: Exclude<ShareTarget, { kind: 'files' }>,
  onItemProgress: OnItemProgress,
): Promise<ShareOutcome & { noteId: string }> {
  const progress = progressOf(payload.id)
  const items = listReadyItems(payload)
  const noteId = target.kind === 'existing' ? target.noteId : await findOrCreateNote(payload, target, progress)
  if (progress.noteId !== noteId) Object.assign(progress, { noteId, sent: undefined, files: {} })
  // Skipped if the last attempt has stored the text: files uploaded now would be missing in it.
  if (!progress.sent || !containsShare(await readNoteFromServer(noteId), progress)) {
    for (const { id } of items) {
      if (progress.files[id]) continue
      const destination = { destination: 'attachment', workspaceId: target.workspaceId, noteId } as const
      const file = await uploadItem(payload.id, id, destination, onItemProgress)
      if (!file) continue
      progress.files[id] = file
      saveProgress()
    }
    if (Object.keys(progress.files).length === 0 && !hasShareText(payload)) {
      await deleteEmptyNote(progress)
      throw new NothingImportedError()
    }
    const isNew = target.kind === 'new' && !progress.newNote?.isFilled
    await append(noteId, payload, progress, isNew ? titleOf(payload, target.title) : undefined)
  }
  if (progress.newNote?.id === noteId) progress.newNote.isFilled = true
  const uploadedIds = items.flatMap(({ id }) => (progress.files[id] ? id : []))
  await completeShareItems(payload.id, uploadedIds, true)
  await deleteEmptyNote(progress)
  // Keeps the note, so that a retry appends the failed items to it.
  if (uploadedIds.length === items.length || !progress.newNote) deleteProgress(payload.id)
  else {
    Object.assign(progress, { sent: undefined, files: {} })
    saveProgress()
  }
  return { noteId, saved: uploadedIds.length, failed: items.length - uploadedIds.length }
}

function deleteProgress(payloadId: string): void {
  delete progressByShare?.[keyOf(payloadId)]
  saveProgress()
}

const titleOf = (payload: ShareImportPayload, title: string) => title.trim().slice(0, 255) || defaultShareTitle(payload)

/** Reuses the note of the last attempt if its notebook is still the chosen one. */
async function findOrCreateNote(
  payload: ShareImportPayload,
  { workspaceId, notebookId, title }: Extract<ShareTarget, { kind: 'new' }>,
  progress: ShareProgress,
): Promise<string> {
  const { newNote } = progress
  if (newNote?.notebookId === notebookId && (await isNoteAvailable(newNote.id))) return newNote.id
  await deleteEmptyNote(progress)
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
  saveProgress()
  return id
}

/** Returns false if the note was deleted or moved to the trash. */
async function isNoteAvailable(noteId: string): Promise<boolean> {
  try {
    return !(await readNoteFromServer(noteId)).isTrashed
  } catch (error) {
    if (classifyFailure(error) !== 'rejected') throw error
    return false
  }
}

export async function deleteShareProgress(payloadId: string): Promise<void> {
  await deleteEmptyNote(progressOf(payloadId))
  deleteProgress(payloadId)
}

/** Deletes the note of a share if nothing was imported, unless the user has written in it. */
async function deleteEmptyNote(progress: ShareProgress): Promise<void> {
  const { newNote } = progress
  if (!newNote || newNote.isFilled) return
  progress.newNote = undefined
  saveProgress()
  try {
    if (!(await readNoteFromServer(newNote.id)).content.trim()) await api.deleteNote(newNote.id)
  } catch (error) {
    console.warn('[AndroidShareImport] empty note not removed', error)
  }
}

function append(noteId: string, payload: ShareImportPayload, progress: ShareProgress, title?: string): Promise<void> {
  const files = listReadyItems(payload).flatMap(({ id }) => progress.files[id] ?? [])
  return changeNoteText(noteId, (note) => {
    if (containsShare(note, progress)) return null
    const text = buildShareAppend(note, payload, files)
    progress.sent = fingerprints(text)
    saveProgress()
    return { ...text, ...(title && { title }) }
  })
}

/** Stored instead of whole texts, to save space in local storage. */
function fingerprints({ content, contentText }: Pick<Note, 'content' | 'contentText'>): string[] {
  return [content, contentText ?? ''].map((text) => `${text.length}-${crc32(new TextEncoder().encode(text))}`)
}

function containsShare(note: Note, { files, sent }: ShareProgress): boolean {
  if (!sent) return false
  const isSame = fingerprints(note).some((text) => sent.includes(text))
  return isSame || Object.values(files).some(({ url }) => note.content.includes(url))
}

type Destination = Omit<ShareUpload, 'payloadId' | 'itemId' | 'apiBaseUrl' | 'token'>

/** Returns null if the upload fails. The dialog shows the error beside the item. */
async function uploadItem(payloadId: string, itemId: string, destination: Destination, onItemProgress: OnItemProgress) {
  onItemProgress(itemId, 'uploading')
  try {
    const apiBaseUrl = getBaseUrl()
    const token = getAuthToken()
    if (!/^https?:\/\//i.test(apiBaseUrl) || !token) throw new Error(t('androidShare.noServer'))
    const { response } = await uploadShareItem({ payloadId, itemId, apiBaseUrl, token, ...destination })
    const file = response as Attachment
    if (!file?.id) throw new Error(t('androidShare.uploadFailed'))
    onItemProgress(itemId, 'success')
    return { ...file, url: file.url?.startsWith('/api/attachments/') ? file.url : `/api/attachments/${file.id}` }
  } catch (error) {
    const message = messageOf(error, '')
    onItemProgress(itemId, 'failed', message || t('androidShare.uploadFailed'))
    return null
  }
}
