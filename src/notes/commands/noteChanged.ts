import type { Note } from '@/api/records'
import { announce } from '@/lib/events'
import { findPlace } from '@/shell/store'
import type { NoteContext } from './context'

export type NoteFlag = 'isPinned' | 'isFavorite' | 'isLocked'

/** Everything that other places show of a note, but its text. */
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

const ofTabs = ['title', 'notebookId', 'contentFormat', 'isLocked', 'isTrashed', 'updatedAt'] as const

/** Reaches every copy of the note on this page: the list's row, its tab, the tree, and the open editor. */
export function noteChanged({ app, getState }: Pick<NoteContext, 'app' | 'getState'>, patch: NotePatch): void {
  const { id } = patch
  app.updateNoteInList(patch)
  const inTab = Object.fromEntries(ofTabs.flatMap((name) => (patch[name] === undefined ? [] : [[name, patch[name]]])))
  if (Object.keys(inTab).length > 0) app.updateNoteTab({ id, ...inTab })
  // An open editor hands over its last words before a lock closes it.
  announce('sorna:note-changed', patch)
  const place = findPlace(getState(), id)
  const shown = place?.read(getState())
  const isNews = ([name, value]: [string, unknown]) => shown?.[name as keyof Note] !== value
  if (shown && Object.entries(patch).some(isNews)) place?.put(app, { ...shown, ...patch })
}
