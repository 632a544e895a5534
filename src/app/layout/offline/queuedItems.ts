import { t } from '@/i18n'
import { sliceText } from '@/lib/sliceText'
import {
  forceClearDraft,
  isFeatureDisabledItem,
  isVersionConflictItem,
  type OfflineQueueItem,
  removeQueuedWritesForNotes,
} from '@/offline'
import { showConfirmDialog } from '@/shell/feedback'

/* The queue as people read it. */

interface QueueLists {
  /** All but conflicts, and what waits until notes are on again: both settle by themselves. */
  listed: OfflineQueueItem[]
  /** Those of them that nobody sends again by itself. */
  stoppedCount: number
}

const maxPreviewLength = 120

export function sortQueue(items: readonly OfflineQueueItem[]): QueueLists {
  const listed = items.filter((item) => !isVersionConflictItem(item) && !isFeatureDisabledItem(item))
  return { listed, stoppedCount: listed.filter(({ blocked }) => blocked).length }
}

export const isRetryable = (item: OfflineQueueItem) => item.retryable !== false

/** `knownTitle`: for an item that brings none. */
export function describeItem(
  item: OfflineQueueItem,
  knownTitle = '',
): { title: string; type: string; preview: string; status: string } {
  const { title, contentText, content } = item.body ?? {}
  const text = [contentText, content].find((value) => typeof value === 'string') ?? ''
  const preview = String(text).replace(/\s+/g, ' ').trim()
  return {
    title: (typeof title === 'string' ? title : knownTitle).trim() || t('offline.panel.untitled'),
    type: t(
      `offline.panel.${item.type === 'createNote' ? 'create' : item.type === 'deleteNote' ? 'delete' : 'update'}`,
    ),
    preview: preview.length > maxPreviewLength ? `${sliceText(preview, 0, maxPreviewLength)}…` : preview,
    status: item.message || t(item.blocked ? 'offline.panel.paused' : 'offline.panel.waiting'),
  }
}

/** For text whose note is gone for good: nothing else would ever end its wait. */
export async function askToDiscard({ noteId }: OfflineQueueItem): Promise<void> {
  const isAgreed = await showConfirmDialog({
    title: t('offline.panel.discardTitle'),
    description: t('offline.panel.discardText'),
    confirmText: t('offline.panel.discard'),
    danger: true,
  })
  if (!isAgreed) return
  removeQueuedWritesForNotes([noteId])
  forceClearDraft(noteId)
}
