/* Rules about the title field, shared by both editors. A composition is text that an input method isn't done with. */

/** Whether the field should take over the note's title. */
export function shouldSyncTitleInput(state: { inputValue: string; noteTitle: string; isComposing: boolean }): boolean {
  return !state.isComposing && state.inputValue !== state.noteTitle
}

export function hasUnsavedTitle(state: { title: string; noteTitle: string; lastEmittedTitle: string }): boolean {
  return state.title !== state.noteTitle && state.title !== state.lastEmittedTitle
}

/** What a flush has to emit. */
export function getPendingSaveKind(state: {
  hasPendingContent: boolean
  title: string
  noteTitle: string
  lastEmittedTitle: string
  isTitleComposing: boolean
}): 'content' | 'title' | 'none' {
  if (state.hasPendingContent) return 'content'
  return !state.isTitleComposing && hasUnsavedTitle(state) ? 'title' : 'none'
}
