import { announce } from '@/lib/events'

/** Panels for an open note. `NotePanels.tsx` renders them, except for `split`, which outlives the pane. */
export type NotePanelName = 'history' | 'attachments' | 'relations' | 'summary' | 'mindMap' | 'split'

/** The note must be open. */
export function openNotePanel(noteId: string, panel: NotePanelName): void {
  announce('sorna:open-note-panel', { noteId, panel })
}
