import { api } from '@/api'
import type { Note, NoteListItem } from '@/api/records'
import { type NewNote, newNoteTimeout } from '@/api/routes/notes'
import { getCurrentWorkspace } from '@/api/session'
import { type TextKey, t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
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
  showsFolder?: boolean
  /** The note already has its text, so the caret isn't placed for writing. */
  isWritten?: boolean
  failureKey?: TextKey
}

/** Without `notebookId`, the default notebook is used. */
type FieldsOfNew = Omit<NewNote, 'notebookId'> & { notebookId?: string }

/** The note being created. Pressing again before it opens, without having typed, doesn't create another one. */
let awaited: { wanted: string; heard: CapturedTyping; made: Promise<Note | null> } | null = null

/** Creates a note, adds it to the list and opens it. Returns `null` after a failure that was shown to the user. */
export async function createNote(
  context: NoteContext,
  fields: FieldsOfNew,
  options: CreateNoteOptions = {},
): Promise<Note | null> {
  if (options.isWritten) return makeNote(context, fields, options, null)
  const wanted = JSON.stringify([getCurrentWorkspace(), fields])
  if (awaited?.wanted === wanted && !awaited.heard.value) return awaited.made
  const heard = captureTyping()
  const made = makeNote(context, fields, options, heard)
  awaited = { wanted, heard, made }
  const note = await made
  if (awaited?.heard === heard) awaited = null
  return note
}

async function makeNote(
  context: NoteContext,
  fields: FieldsOfNew,
  { showsFolder = false, failureKey = 'noteList.createFailed' }: CreateNoteOptions,
  heard: CapturedTyping | null,
): Promise<Note | null> {
  try {
    const workspaceId = getCurrentWorkspace()
    const chosen = chosenNote(context)
    const notebookId = fields.notebookId ?? (await resolveDefaultNotebook(context))
    if (!notebookId) {
      if (heard) keepTypingForRetry(heard)
      return null
    }
    const created = await api.createNote({ ...fields, notebookId }, heard ? newNoteTimeout : undefined)
    const isHere = getCurrentWorkspace() === workspaceId
    if (heard) {
      if (!isHere || !shouldOpenNewNote(heard, chosenNote(context) !== chosen)) {
        await finishUnopenedNote(context, created, heard)
        return created
      }
      registerNewNote(created.id, 'title', heard)
    }
    return isHere ? await showNewNote(context, created, showsFolder) : created
  } catch (error) {
    if (heard) keepTypingForRetry(heard)
    console.error('创建笔记失败:', error)
    toast.error(messageOf(error, t(failureKey)))
    return null
  }
}

function chosenNote({ getState }: NoteContext): string | undefined {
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
  const typed = typing.value.trim().replaceAll(/\s+/g, ' ')
  if (typed && (await renameNote(context, created, `${name} ${typed}`.trim())) !== null) keepTypingForRetry(typing)
  context.app.refreshNotes()
  void context.app.refreshNotebooks()
}

/** Adds a note that was just created on the server to the list, and opens it. */
export async function showNewNote(context: NoteContext, created: Note, showsFolder = false): Promise<Note> {
  const { app, getState } = context
  const note = getState().viewMode === 'favorites' ? await asFavorite(created) : created
  app.addNoteToList(rowOf(note))
  openNote(context, note.id, { note, showsFolder })
  void app.refreshNotebooks()
  return note
}

export function newNote(kind: Exclude<NoteCreateKind, 'word'>): FieldsOfNew {
  if (kind === 'normal') return { title: t('common.untitledNote') }
  const title = t('notes.newMarkdownTitle')
  return { title, contentFormat: 'markdown', content: `# ${title}\n\n`, contentText: title }
}

async function asFavorite(note: Note): Promise<Note> {
  if (note.isFavorite) return note
  try {
    return await api.updateNote(note.id, { isFavorite: 1 })
  } catch {
    return note // the note exists; only the favorite flag is missing
  }
}

/** The list row of a note. Notes created offline lack some fields, which get defaults. */
export function rowOf({ content: _, ...note }: Note): NoteListItem {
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
