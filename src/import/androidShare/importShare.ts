import { api } from '@/api'
import type { Attachment, Note } from '@/api/records'
import { getBaseUrl } from '@/api/serverAddress'
import { getAuthToken, PERSONAL_WORKSPACE } from '@/api/session'
import { inlineText } from '@/i18n/inlineTexts'
import { changeNoteText, readNoteFromServer } from '@/offline'
import { completeShareItems, type ShareImportPayload, type ShareUpload, uploadShareItem } from '@/platform/shareImport'
import { buildShareAppend, defaultShareTitle, hasShareText } from './shareText'

/** Where what was shared goes. */
export type ShareTarget = { workspaceId: string } & (
  | { kind: 'files'; folderId: string }
  | { kind: 'existing'; noteId: string }
  | { kind: 'new'; notebookId: string; title: string }
)

export type FollowItem = (itemId: string, state: 'uploading' | 'success' | 'error', error?: string) => void

/** What one share has reached so far: after a failure the next try goes on from here, and nothing is there twice. */
interface ShareProgress {
  /** Made for this share. */
  newNote?: { id: string; notebookId: string }
  /** The note that the files were sent to. */
  noteId?: string
  files: Map<string, Attachment>
  /** As it was sent last. The server may have it although its answer got lost. */
  sent?: Pick<Note, 'content' | 'contentText'>
  isWritten: boolean
}

/** By the share's id, also while it is put off. */
const reached = new Map<string, ShareProgress>()

export interface ShareOutcome {
  noteId?: string
  saved: number
  failed: number
}

export const readyItems = ({ items = [] }: ShareImportPayload) => items.filter(({ status }) => status === 'ready')

export async function saveSharedFiles(
  payload: ShareImportPayload,
  { workspaceId, folderId }: { workspaceId: string; folderId: string },
  follow: FollowItem,
): Promise<ShareOutcome> {
  const saved: string[] = []
  const items = readyItems(payload)
  for (const { id } of items) {
    const place = { destination: 'files', workspaceId, ...(folderId && { folderId }) } as const
    if (await uploadItem(payload.id, id, place, follow)) saved.push(id)
  }
  if (saved.length > 0) await completeShareItems(payload.id, saved)
  return { saved: saved.length, failed: items.length - saved.length }
}

/** Nothing was added: neither words nor a file. */
export class NothingImported extends Error {}

/** Files and words go to the end of a note, which may be open with words that nobody has saved yet. */
export async function importShareIntoNote(
  payload: ShareImportPayload,
  target: Exclude<ShareTarget, { kind: 'files' }>,
  follow: FollowItem,
): Promise<ShareOutcome & { noteId: string }> {
  const progress: ShareProgress = reached.get(payload.id) ?? { files: new Map(), isWritten: false }
  reached.set(payload.id, progress)
  const items = readyItems(payload)
  const noteId = target.kind === 'existing' ? target.noteId : await openNewNote(payload, target, progress)
  if (progress.noteId !== noteId) {
    progress.files.clear()
    Object.assign(progress, { noteId, sent: undefined, isWritten: false })
  }
  // Before anything further is sent, which the note would then lack.
  if (progress.sent && isThere(await readNoteFromServer(noteId), progress)) progress.isWritten = true
  if (!progress.isWritten) {
    for (const { id } of items) {
      if (progress.files.has(id)) continue
      const place = { destination: 'attachment', workspaceId: target.workspaceId, noteId } as const
      const file = await uploadItem(payload.id, id, place, follow)
      if (file) progress.files.set(id, file)
    }
    if (progress.files.size === 0 && !hasShareText(payload)) {
      await dropEmptyNote(progress)
      throw new NothingImported()
    }
    await write(noteId, payload, progress, target.kind === 'new' ? titleOf(payload, target.title) : undefined)
    progress.isWritten = true
  }
  const done = items.flatMap(({ id }) => (progress.files.has(id) ? id : []))
  await completeShareItems(payload.id, done, true)
  reached.delete(payload.id)
  return { noteId, saved: done.length, failed: items.length - done.length }
}

const titleOf = (payload: ShareImportPayload, title: string) => title.trim().slice(0, 255) || defaultShareTitle(payload)

/** The one of the last try, if it still belongs there. */
async function openNewNote(
  payload: ShareImportPayload,
  { workspaceId, notebookId, title }: Extract<ShareTarget, { kind: 'new' }>,
  progress: ShareProgress,
): Promise<string> {
  if (progress.newNote?.notebookId === notebookId) return progress.newNote.id
  await dropEmptyNote(progress)
  const { id } = await api.createNoteConfirmed({
    title: titleOf(payload, title),
    notebookId,
    workspaceId: workspaceId === PERSONAL_WORKSPACE ? null : workspaceId,
    ...{ content: '', contentText: '', contentFormat: 'markdown' },
  })
  progress.newNote = { id, notebookId }
  return id
}

/** What a share leaves that nobody wants any more. */
export async function forgetShare(payloadId: string): Promise<void> {
  const progress = reached.get(payloadId)
  reached.delete(payloadId)
  if (progress) await dropEmptyNote(progress)
}

/** A note that was made for a share and never got anything. Whatever somebody wrote in it meanwhile stays. */
async function dropEmptyNote(progress: ShareProgress): Promise<void> {
  const id = progress.newNote?.id
  if (!id || (progress.isWritten && progress.noteId === id)) return
  progress.newNote = undefined
  try {
    if (!(await readNoteFromServer(id)).content.trim()) await api.deleteNote(id)
  } catch (error) {
    console.warn('[AndroidShareImport] empty note not removed', error)
  }
}

function write(noteId: string, payload: ShareImportPayload, progress: ShareProgress, title?: string): Promise<void> {
  const files = readyItems(payload).flatMap(({ id }) => progress.files.get(id) ?? [])
  return changeNoteText(noteId, (note) => {
    if (isThere(note, progress)) return null
    progress.sent = buildShareAppend(note, payload, files)
    return { ...progress.sent, ...(title && { title }) }
  })
}

function isThere(note: Note, { sent, files }: ShareProgress): boolean {
  if (!sent) return false
  const isSame = note.content === sent.content || note.contentText === sent.contentText
  return isSame || [...files.values()].some(({ url }) => note.content.includes(url))
}

type Place = Omit<ShareUpload, 'payloadId' | 'itemId' | 'apiBaseUrl' | 'token'>

/** null: it failed, which its line says. */
async function uploadItem(payloadId: string, itemId: string, place: Place, follow: FollowItem) {
  follow(itemId, 'uploading')
  try {
    const apiBaseUrl = getBaseUrl()
    const token = getAuthToken()
    if (!/^https?:\/\//i.test(apiBaseUrl) || !token) {
      throw new Error(inlineText(['没有可用的服务器连接', 'There is no server to send it to']))
    }
    const { response } = await uploadShareItem({ payloadId, itemId, apiBaseUrl, token, ...place })
    const file = response as Attachment
    if (!file?.id) throw new Error(inlineText(['上传失败', 'The upload failed']))
    follow(itemId, 'success')
    return { ...file, url: file.url?.startsWith('/api/attachments/') ? file.url : `/api/attachments/${file.id}` }
  } catch (error) {
    const message = error instanceof Error ? error.message : ''
    follow(itemId, 'error', message || inlineText(['上传失败', 'The upload failed']))
    return null
  }
}
