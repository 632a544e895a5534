import type { Note } from '@/api/records'
import type { AppActions } from './actions'
import type { AppState } from './state'

/** The pane of an open note: main editor or side pane. */
export interface NotePlace {
  read(state: AppState): Note | null
  put(actions: AppActions, note: Note): void
}

export const mainPlace: NotePlace = {
  read: (state) => state.activeNote,
  put: (actions, note) => actions.setActiveNote(note),
}

export const sidePlace: NotePlace = {
  read: (state) => state.editorSplit?.note ?? null,
  put: (actions, note) => actions.putSplitNote(note),
}

/** If both panes show the note, returns the main editor, which the side pane mirrors. */
export function findPlace(state: AppState, noteId: string): NotePlace | undefined {
  return [mainPlace, sidePlace].find((place) => place.read(state)?.id === noteId)
}

/** The open note, including unsaved changes. */
export const findShownNote = (state: AppState, noteId: string) => findPlace(state, noteId)?.read(state) ?? null
