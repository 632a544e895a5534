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
  isWriterWaiting,
  keepTypingForRetry,
  setWritingStart,
} from '../newNoteTyping'
import type { NoteContext } from './context'
import { resolveDefaultNotebook } from './defaultNotebook'
import { openNote } from './openNote'
import { renameNote } from './renameNote'

/** A rich-text note, a Markdown one, or one made of a Word document. */
export type NoteCreateKind = 'normal' | 'markdown' | 'word'

interface CreateNoteOptions {
  /** The list goes to its folder. */
  showsFolder?: boolean
  /** The text comes from elsewhere, so nobody begins to write. */
  isWritten?: boolean
  failureKey?: TextKey
}

/** Without a folder, the note finds a place by itself. */
type FieldsOfNew = Omit<NewNote, 'notebookId'> & { notebookId?: string }

/** On its way: whoever presses again before it opens, and hasn't begun to write, asks for no other one. */
let awaited: { wanted: string; heard: CapturedTyping; made: Promise<Note | null> } | null = null

/** Makes a note, puts it into the list and opens it. null: it failed, and the user knows. */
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
      if (!isHere || !isWriterWaiting(heard, chosenNote(context) !== chosen)) {
        await finishUnopenedNote(context, created, heard)
        return created
      }
      setWritingStart(created.id, 'title', heard)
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
 * Whoever writes elsewhere by now, or has gone to another space, finds the note later, with what they typed for it in its
 * name, behind `name`.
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

/** Puts a note that the server has just got into the list, and opens it. */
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
    return note // it exists, which matters more
  }
}

/** The rest of the record is there in answers of the server, and missing while it can't be reached. */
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
