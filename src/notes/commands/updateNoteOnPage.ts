import type { Note } from '@/api/records'
import { announce } from '@/lib/events'
import { findPane } from '@/shell/store'
import type { NoteContext } from './context'

export type NoteFlag = 'isPinned' | 'isFavorite' | 'isLocked'

/** The fields that lists, tabs and trees show of a note. */
type NotePatch = Pick<Note, 'id'> &
  Partial<
    Pick<
      Note,
      | NoteFlag
      | 'isTrashed'
      | 'title'
      | 'notebookId'
      | 'contentFormat'
      | 'contentText'
      | 'updatedAt'
      | 'version'
      | 'tags'
    >
  >

const tabFields = ['title', 'notebookId', 'contentFormat', 'isLocked', 'isTrashed', 'updatedAt'] as const

/** Updates every copy of the note on this page: its list row, its tab, the tree and the open editor. */
export function updateNoteOnPage({ app, getState }: Pick<NoteContext, 'app' | 'getState'>, patch: NotePatch): void {
  const { id } = patch
  app.updateNoteInList(patch)
  const tabPatch = Object.fromEntries(
    tabFields.flatMap((name) => (patch[name] === undefined ? [] : [[name, patch[name]]])),
  )
  if (Object.keys(tabPatch).length > 0) app.updateNoteTab({ id, ...tabPatch })
  // An open editor saves its text before a lock closes it.
  announce('sorna:note-changed', patch)
  const pane = findPane(getState(), id)
  const openNote = pane?.getNote(getState())
  const isChanged = ([name, value]: [string, unknown]) => openNote?.[name as keyof Note] !== value
  if (openNote && Object.entries(patch).some(isChanged)) pane?.setNote(app, { ...openNote, ...patch })
}
