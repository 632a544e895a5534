import type { Task } from '@/api/routes/tasks'

/** What a task's row holds beyond the record that clients see. */
export interface StoredTask extends Task {
  repeatSeriesDay: string | null
  repeatNumber: number
  /** What it was captured from, and the words around it there. */
  captureSourceId: string | null
  captureExcerpt: string | null
  inboxAt: string | null
  /** Which page of whom has brought its newest words, and when. */
  writtenBy: string | null
  writtenAt: string | null
}
