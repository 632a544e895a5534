import { createObservableValue } from '@/lib/observableValue'
import { pageId } from '@/offline'

/** All that one page writes in a task that others have deleted is one entry of what waits. */
export const deletedTaskEditId = (taskId: string) => `task-op:${taskId}:${pageId}`

/** The entry whose words stand in an open panel, which says all about them itself. */
export const shownDeletedTaskEditId = createObservableValue<string | null>(null)
