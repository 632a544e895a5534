import { createObservableValue } from '@/lib/observableValue'

/** The comments of a note stand beside it, and take their room from the note list where a window has little. */
export const isCommentPanelDocked = createObservableValue(false)
