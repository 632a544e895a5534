/* Entry point for collaboratively edited notes, loaded on first use. */

export { fallBackToFullSave } from './deliver'
export type { DurabilitySnapshot } from './durability'
export { closeSharedNote, openSharedNote } from './openNotes'
export type { Refusal, YjsNoteProvider } from './provider'
