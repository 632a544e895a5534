import type { Note } from '@/api/records'
import type { AppActions } from './actions'
import type { AppState } from './state'

/** Where an open note stands: in the main editor, or in the pane beside it. */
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

/** A note in both places is the main editor's: the pane beside it only mirrors it. */
export function findPlace(state: AppState, noteId: string): NotePlace | undefined {
  return [mainPlace, sidePlace].find((place) => place.read(state)?.id === noteId)
}

/** The note as it is on screen, with whatever was typed into it. */
export const findShownNote = (state: AppState, noteId: string) => findPlace(state, noteId)?.read(state) ?? null
