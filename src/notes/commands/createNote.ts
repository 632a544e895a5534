import { api } from '@/api'
import type { Note, NoteListItem } from '@/api/records'
import { type NewNote, newNoteTimeout } from '@/api/routes/notes'
import { getCurrentWorkspace } from '@/api/session'
import { type TextKey, t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { expandPastes } from '@/ui/hiddenTextField'
import {
  type CapturedTyping,
  captureTyping,
  keepTypingForRetry,
  registerNewNote,
  shouldOpenNewNote,
} from '../newNoteTyping'
import type { NoteContext } from './context'
import { resolveDefaultNotebook } from './defaultNotebook'
import { openNote } from './openNote'
import { renameNote } from './renameNote'

export type NoteCreateKind = 'normal' | 'markdown' | 'word'

interface CreateNoteOptions {
  showsFolderInList?: boolean
  /** The note already has its text, so the caret isn't placed for writing. */
  hasText?: boolean
  failureKey?: TextKey
}

/** Without `notebookId`, the default notebook is used. */
type NewNoteFields = Omit<NewNote, 'notebookId'> & { notebookId?: string }

/** The note being created. Pressing again before it opens, without having typed, doesn't create another one. */
let pendingCreation: { requestKey: string; typing: CapturedTyping; promise: Promise<Note | null> } | null = null

export const isCreatingNote = () => pendingCreation !== null

/** Creates a note, adds it to the list and opens it. Returns `null` after a failure that was shown to the user. */
export async function createNote(
  context: NoteContext,
  fields: NewNoteFields,
  options: CreateNoteOptions = {},
): Promise<Note | null> {
  if (options.hasText) return createAndOpenNote(context, fields, options, null)
  const requestKey = JSON.stringify([getCurrentWorkspace(), fields])
  if (pendingCreation?.requestKey === requestKey && !pendingCreation.typing.value) return pendingCreation.promise
  const typing = captureTyping()
  const promise = createAndOpenNote(context, fields, options, typing)
  pendingCreation = { requestKey, typing, promise }
  const note = await promise
  if (pendingCreation?.typing === typing) pendingCreation = null
  return note
}

async function createAndOpenNote(
  context: NoteContext,
  fields: NewNoteFields,
  { showsFolderInList = false, failureKey = 'noteList.createFailed' }: CreateNoteOptions,
  typing: CapturedTyping | null,
): Promise<Note | null> {
  try {
    const workspaceId = getCurrentWorkspace()
    const previousNoteId = getOpenNoteId(context)
    const notebookId = fields.notebookId ?? (await resolveDefaultNotebook(context))
    if (!notebookId) {
      if (typing) keepTypingForRetry(typing)
      return null
    }
    const created = await api.createNote({ ...fields, notebookId }, typing ? newNoteTimeout : undefined)
    const isSameWorkspace = getCurrentWorkspace() === workspaceId
    if (typing) {
      if (!isSameWorkspace || !shouldOpenNewNote(typing, getOpenNoteId(context) !== previousNoteId)) {
        await finishUnopenedNote(context, created, typing)
        return created
      }
      registerNewNote(created.id, 'title', typing)
    }
    return isSameWorkspace ? await showNewNote(context, created, showsFolderInList) : created
  } catch (error) {
    if (typing) keepTypingForRetry(typing)
    console.error('创建笔记失败:', error)
    toast.error(messageOf(error, t(failureKey)))
    return null
  }
}

function getOpenNoteId({ getState }: NoteContext): string | undefined {
  const { activeNote, noteLoadingState } = getState()
  return noteLoadingState.pendingNoteId ?? activeNote?.id
}

/**
 * Finishes a note that doesn't open because the user is writing elsewhere or has changed the space. What they typed for
 * it is added to its title, after `name`.
 */
export async function finishUnopenedNote(
  context: Pick<NoteContext, 'app' | 'getState'>,
  created: Pick<Note, 'id' | 'version' | 'title'>,
  typing: CapturedTyping,
  name = '',
): Promise<void> {
  const typed = expandPastes(typing.value).trim().replaceAll(/\s+/g, ' ')
  if (typed && (await renameNote(context, created, `${name} ${typed}`.trim())) !== null) keepTypingForRetry(typing)
  context.app.refreshNotes()
  void context.app.refreshNotebooks()
}

export async function showNewNote(context: NoteContext, created: Note, showsFolderInList = false): Promise<Note> {
  const { app, getState } = context
  const note = getState().viewMode === 'favorites' ? await saveAsFavorite(created) : created
  app.addNoteToList(toNoteListItem(note))
  openNote(context, note.id, { note, showsFolderInList })
  void app.refreshNotebooks()
  return note
}

export function getNewNoteFields(kind: Exclude<NoteCreateKind, 'word'>): NewNoteFields {
  if (kind === 'normal') return { title: t('common.untitledNote') }
  const title = t('notes.newMarkdownTitle')
  return { title, contentFormat: 'markdown', content: `# ${title}\n\n`, contentText: title }
}

async function saveAsFavorite(note: Note): Promise<Note> {
  if (note.isFavorite) return note
  try {
    return await api.updateNote(note.id, { isFavorite: 1 })
  } catch {
    return note // the note exists; only the favorite flag is missing
  }
}

/** The list row of a note. Notes created offline lack some fields, which get defaults. */
export function toNoteListItem({ content: _, ...note }: Note): NoteListItem {
  return {
    ...note,
    contentText: note.contentText || '',
    workspaceId: note.workspaceId ?? null,
    isPinned: note.isPinned || 0,
    isFavorite: note.isFavorite || 0,
    isLocked: note.isLocked || 0,
    isArchived: note.isArchived || 0,
    isTrashed: note.isTrashed || 0,
    version: note.version || 1,
  }
}
