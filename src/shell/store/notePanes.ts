import type { Note } from '@/api/records'
import type { AppActions } from './actions'
import type { AppState } from './state'

/** The pane of an open note: main editor or side pane. */
export interface NotePane {
  getNote(state: AppState): Note | null
  setNote(actions: AppActions, note: Note): void
}

export const mainPane: NotePane = {
  getNote: (state) => state.activeNote,
  setNote: (actions, note) => actions.setActiveNote(note),
}

export const sidePane: NotePane = {
  getNote: (state) => state.editorSplit?.note ?? null,
  setNote: (actions, note) => actions.putSplitNote(note),
}

/** If both panes show the note, returns the main editor, which the side pane mirrors. */
export function findPane(state: AppState, noteId: string): NotePane | undefined {
  return [mainPane, sidePane].find((pane) => pane.getNote(state)?.id === noteId)
}

/** The open note, including unsaved changes. */
export const findShownNote = (state: AppState, noteId: string) => findPane(state, noteId)?.getNote(state) ?? null
