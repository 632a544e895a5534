import { createObservableValue } from '@/lib/observableValue'
import { pageId } from '@/offline'

/** The id of the queue entry with all text that this page has written in a deleted task. */
export const deletedTaskEditId = (taskId: string) => `task-op:${taskId}:${pageId}`

/** The entry whose text is shown in an open panel, and needs no further notice. */
export const shownDeletedTaskEditId = createObservableValue<string | null>(null)
