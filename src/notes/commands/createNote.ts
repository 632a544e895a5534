import { api } from '@/api'
import type { Note, NoteListItem } from '@/api/records'
import type { NewNote } from '@/api/routes/notes'
import { getCurrentWorkspace } from '@/api/session'
import { type TextKey, t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { hearTyping, setWritingStart, takeTyping } from '../writingStart'
import type { NoteContext } from './context'
import { openNote } from './openNote'
import { rememberNotebook } from './placeForNew'

/** A rich-text note, a Markdown one, or one made of a Word document. */
export type NoteCreateKind = 'normal' | 'markdown' | 'word'

interface CreateNoteOptions {
  /** The list goes to its folder. */
  showsFolder?: boolean
  /** The text comes from elsewhere, so nobody begins to write. */
  isWritten?: boolean
  failureKey?: TextKey
}

/** Makes a note, puts it into the list and opens it. null: it failed, and the user knows. */
export async function createNote(
  context: NoteContext,
  fields: NewNote,
  { showsFolder = false, isWritten = false, failureKey = 'noteList.createFailed' }: CreateNoteOptions = {},
): Promise<Note | null> {
  if (!isWritten) hearTyping()
  try {
    const workspaceId = getCurrentWorkspace()
    const created = await api.createNote(fields)
    if (!isWritten) rememberNotebook(created.notebookId)
    // Whoever has gone to another space meanwhile finds it when they come back.
    if (getCurrentWorkspace() !== workspaceId) {
      takeTyping()
      return created
    }
    if (!isWritten) setWritingStart(created.id, 'title')
    return await showNewNote(context, created, showsFolder)
  } catch (error) {
    takeTyping()
    console.error('创建笔记失败:', error)
    toast.error(messageOf(error, t(failureKey)))
    return null
  }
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

export function newNote(notebookId: string, kind: Exclude<NoteCreateKind, 'word'>): NewNote {
  if (kind === 'normal') return { notebookId, title: t('common.untitledNote') }
  const title = t('notes.newMarkdownTitle')
  return { notebookId, title, contentFormat: 'markdown', content: `# ${title}\n\n`, contentText: title }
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
