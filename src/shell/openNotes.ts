import type { Note } from '@/api/records'

/** The note on screen with all that was typed, once its saves have ended or waited long enough. */
export interface SettledNote {
  note: Note
  isSaved: boolean
}

interface OpenNotes {
  /** null: no pane has this note. */
  settle(noteId: string): Promise<SettledNote | null>
  settleAll(): Promise<unknown>
  /** The server was asked at `askedAt`, after `settle`, to add something to a note's text that nobody typed. */
  mergeAddition(note: Note, askedAt: number): void
}

/** What the panes know of the notes on screen, for the features below them. */
export let openNotes: OpenNotes = { settle: async () => null, settleAll: async () => {}, mergeAddition: () => {} }

export function provideOpenNotes(own: OpenNotes): void {
  openNotes = own
}
