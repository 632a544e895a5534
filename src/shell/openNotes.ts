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
  /**
   * Merges text that the server has added on request, such as a generated section. `requestedAt`: time of the request, sent
   * after `flushEdits`.
   */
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
