import { announce } from '@/lib/events'

/** The panels about an open note: `NotePanels.tsx` draws them, but for `split`, which outlives the pane. */
export type NotePanelName = 'history' | 'attachments' | 'relations' | 'summary' | 'mindMap' | 'split'

/** The note must be on screen. */
export function openNotePanel(noteId: string, panel: NotePanelName): void {
  announce('sorna:open-note-panel', { noteId, panel })
}
