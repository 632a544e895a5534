import { api } from '@/api'
import type { Note, NoteListItem } from '@/api/records'
import type { NewNote } from '@/api/routes/notes'
import { getCurrentWorkspace } from '@/api/session'
import { type TextKey, t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { createNoteAtOnce } from '@/offline'
import { toast } from '@/shell/feedback'
import { viewsWithEditor } from '@/shell/store'
import { releaseFocus } from '@/ui/returnFocus'
import { mayWriteInSpace } from '@/workspace/workspaces'
import { keyHandlingElements } from '../deleteKey'
import { findDefaultNotebook } from '../lockedNotebooks'
import { registerNewNote } from '../newNote'
import type { NoteContext } from './context'
import { resolveDefaultNotebook } from './defaultNotebook'
import { type OpenNoteOptions, openNote } from './openNote'

export type NoteCreateKind = 'normal' | 'markdown' | 'word'

interface CreateNoteOptions {
  showsFolderInList?: boolean
  /** The note already has its text, so the caret isn't placed for writing. */
  hasText?: boolean
  failureKey?: TextKey
}

/** Without `notebookId`, the default notebook is used. */
type NewNoteFields = Omit<NewNote, 'notebookId'> & { notebookId?: string }

let pendingCreation: Promise<Note | null> | null = null

/** Whether a note is about to open. Right after the start, this takes a moment because the folders are still loading. */
export const isCreatingNote = () => pendingCreation !== null

/** Creates a note, adds it to the list and opens it. Returns `null` after a failure that was shown to the user. */
export async function createNote(
  context: NoteContext,
  fields: NewNoteFields,
  options: CreateNoteOptions = {},
): Promise<Note | null> {
  if (options.hasText) return createAndOpenNote(context, fields, options)
  pendingCreation ??= createAndOpenNote(context, fields, options).finally(() => {
    pendingCreation = null
  })
  return pendingCreation
}

async function createAndOpenNote(
  context: NoteContext,
  fields: NewNoteFields,
  { showsFolderInList = false, hasText = false, failureKey = 'noteList.createFailed' }: CreateNoteOptions,
): Promise<Note | null> {
  try {
    const workspaceId = getCurrentWorkspace()
    const knownNotebookId = fields.notebookId ?? findDefaultNotebook(context.getState())?.id
    // Letters typed while the note loads must not press the button that has created it. Readers get no note.
    if (!hasText && (knownNotebookId || mayWriteInSpace())) releaseFocus()
    const notebookId = knownNotebookId ?? (await loadDefaultNotebook(context))
    if (!notebookId) return null
    const create = hasText ? api.createNote : createNoteAtOnce
    const isFavorite = context.getState().viewMode === 'favorites' ? 1 : 0
    const created = await create({ ...fields, notebookId, isFavorite })
    if (getCurrentWorkspace() !== workspaceId) return created
    // On a slow connection, the user may be typing elsewhere by now.
    const isElsewhere = !!document.activeElement?.closest(keyHandlingElements)
    if (!hasText) registerNewNote(created.id, isElsewhere ? undefined : 'title')
    return await showNewNote(context, created, {
      // While the folders were loading, the user may have opened another page.
      showsFolderInList: showsFolderInList && !!knownNotebookId,
      isNew: !hasText,
    })
  } catch (error) {
    console.error('创建笔记失败:', error)
    toast.error(messageOf(error, t(failureKey)))
    return null
  }
}

/** On a slow connection, the folders may still be loading. The pane shows that, and takes no input meanwhile. */
async function loadDefaultNotebook(context: NoteContext): Promise<string | null> {
  const { app, getState } = context
  // Readers stay where they are, and are told why.
  if (!mayWriteInSpace()) return resolveDefaultNotebook(context)
  const requestId = -1
  if (!viewsWithEditor.includes(getState().viewMode)) app.setViewMode('all')
  app.beginNoteLoad({ requestId, noteId: '', summary: null, startedAt: Date.now() })
  app.showNoteLoad(requestId)
  app.setMobileView('editor')
  const notebookId = await resolveDefaultNotebook(context)
  app.finishNoteLoad(requestId)
  if (!notebookId) app.setMobileView('list')
  return notebookId
}

export async function showNewNote(
  context: NoteContext,
  created: Note,
  options: Pick<OpenNoteOptions, 'showsFolderInList' | 'isNew'> = {},
): Promise<Note> {
  const { app, getState } = context
  const note = getState().viewMode === 'favorites' ? await saveAsFavorite(created) : created
  app.addNoteToList(toNoteListItem(note))
  openNote(context, note.id, { note, ...options })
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
