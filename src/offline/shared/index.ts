/* The door to notes that are written together. It is loaded on first use. */

export { fallBackToFullSave } from './deliver'
export type { DurabilitySnapshot } from './durability'
export { closeSharedNote, openSharedNote } from './openNotes'
export type { Refusal, YjsNoteProvider } from './provider'
