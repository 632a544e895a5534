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

/* Prepares the queue for display. */

interface QueueSummary {
  /** Without conflicts and writes of disabled features, which are resolved automatically. */
  listedItems: OfflineQueueItem[]
  /** Number of entries that aren't retried automatically. */
  stoppedCount: number
}

const maxPreviewLength = 120

export function summarizeQueue(items: readonly OfflineQueueItem[]): QueueSummary {
  const listedItems = items.filter((item) => !isVersionConflictItem(item) && !isFeatureDisabledItem(item))
  return { listedItems, stoppedCount: listedItems.filter(({ blocked }) => blocked).length }
}

export const isRetryable = (item: OfflineQueueItem) => item.retryable !== false

/** `knownTitle`: for items without a title. */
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

/** Asks before it discards text of a note that was deleted for good. */
export async function discardAfterConfirmation({ noteId }: OfflineQueueItem): Promise<void> {
  const isConfirmed = await showConfirmDialog({
    title: t('offline.panel.discardTitle'),
    description: t('offline.panel.discardText'),
    confirmText: t('offline.panel.discard'),
    danger: true,
  })
  if (!isConfirmed) return
  removeQueuedWritesForNotes([noteId])
  forceClearDraft(noteId)
}
