import type { Task } from '@/api/routes/tasks'

export interface StoredTask extends Task {
  repeatSeriesDay: string | null
  repeatNumber: number
  captureSourceId: string | null
  captureExcerpt: string | null
  inboxAt: string | null
  /** Who changed the text last, and when. */
  writtenBy: string | null
  writtenAt: string | null
  /** The name of an author whose account was deleted. */
  authorName: string | null
}
