import type { Note } from '@/api/records'

/** The open note with its unsaved changes, after its saves have ended or timed out. */
export interface SettledNote {
  note: Note
  isSaved: boolean
}

interface OpenNotes {
  /** null if the note isn't open. */
  flushEdits(noteId: string): Promise<SettledNote | null>
  flushAllEdits(): Promise<unknown>
  /** Merges text that the server added on request. `requestedAt`: time of the request, which follows `flushEdits`. */
  mergeAddition(note: Note, requestedAt: number): void
}

/** Access to the open notes for lower folders. Provided by the panes. */
export let openNotes: OpenNotes = {
  flushEdits: async () => null,
  flushAllEdits: async () => {},
  mergeAddition: () => {},
}

export function provideOpenNotes(implementation: OpenNotes): void {
  openNotes = implementation
}
