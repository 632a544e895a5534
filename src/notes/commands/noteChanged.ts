import type { Note } from '@/api/records'
import { announce } from '@/lib/events'
import { findPlace } from '@/shell/store'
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

const ofTabs = ['title', 'notebookId', 'contentFormat', 'isLocked', 'isTrashed', 'updatedAt'] as const

/** Updates every copy of the note on this page: its list row, its tab, the tree and the open editor. */
export function noteChanged({ app, getState }: Pick<NoteContext, 'app' | 'getState'>, patch: NotePatch): void {
  const { id } = patch
  app.updateNoteInList(patch)
  const inTab = Object.fromEntries(ofTabs.flatMap((name) => (patch[name] === undefined ? [] : [[name, patch[name]]])))
  if (Object.keys(inTab).length > 0) app.updateNoteTab({ id, ...inTab })
  // An open editor saves its text before a lock closes it.
  announce('sorna:note-changed', patch)
  const place = findPlace(getState(), id)
  const shown = place?.read(getState())
  const isNews = ([name, value]: [string, unknown]) => shown?.[name as keyof Note] !== value
  if (shown && Object.entries(patch).some(isNews)) place?.put(app, { ...shown, ...patch })
}
