import type { Task } from '@/api/routes/tasks'

export interface StoredTask extends Task {
  repeatSeriesDay: string | null
  repeatNumber: number
  /** The source of a captured task, and the surrounding text. */
  captureSourceId: string | null
  captureExcerpt: string | null
  inboxAt: string | null
  /** Who changed the text last, and when. */
  writtenBy: string | null
  writtenAt: string | null
}
