import { createObservableValue } from '@/lib/observableValue'

/** Whether the comments are a column beside the note. In narrow windows, the note list is folded then. */
export const isCommentPanelDocked = createObservableValue(false)
