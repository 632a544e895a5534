/*
 * Connects import code that runs outside React with the dialogs it needs. Reviews and member
 * mappings come from two queues read as external stores, while the history opens on window-wide
 * events and keeps its state here. It has to stay mounted, since events that arrive without it
 * open nothing.
 */
import { useEffect, useState, useSyncExternalStore } from 'react'
import { on } from '@/lib/events'
import { lazyComponent, lazyDialog } from '@/ui/lazyComponent'
import { packageReviews, permissionQuestions } from './dialogs'

/**
 * Nothing is drawn in a dialog's place while its code loads.
 */
const withoutPlaceholder = { Waiting: () => null }
const PackageReviewDialog = lazyComponent(
  async () => (await import('./PackageReviewDialog')).PackageReviewDialog,
  withoutPlaceholder,
)
const PermissionMappingDialog = lazyComponent(
  async () => (await import('./PermissionMappingDialog')).PermissionMappingDialog,
  withoutPlaceholder,
)

const ImportHistoryDialog = lazyDialog(async () => (await import('./ImportHistoryDialog')).ImportHistoryDialog)

/** Renders the dialogs of package imports: review, member mapping, and import history, which opens above the others. */
export function PackageImportHost() {
  const review = useSyncExternalStore(packageReviews.subscribe, packageReviews.getCurrent)
  const mapping = useSyncExternalStore(permissionQuestions.subscribe, permissionQuestions.getCurrent)
  // Null until the first event. Closing keeps the object and only clears `isOpen`, so the dialog
  // closes through its `open` prop instead of being unmounted.
  const [history, setHistory] = useState<{ batchId: string; isOpen: boolean } | null>(null)
  useEffect(() => {
    // An event without a batch passes '', which leaves the choice to the dialog.
    const open = (detail?: { batchId?: string }) => setHistory({ batchId: detail?.batchId ?? '', isOpen: true })
    const cleanups = [on('sorna:roundtrip-import-completed', open), on('sorna:open-roundtrip-import-history', open)]
    return () => {
      for (const unsubscribe of cleanups) unsubscribe()
    }
  }, [])
  // The ids in the keys give each request a fresh component; without them the next review would
  // inherit the strategy and plans of the last.
  return (
    <>
      {review && <PackageReviewDialog key={`review ${review.id}`} request={review} />}
      {history && (
        <ImportHistoryDialog
          open={history.isOpen}
          initialBatchId={history.batchId}
          onClose={() => setHistory({ ...history, isOpen: false })}
        />
      )}
      {mapping && <PermissionMappingDialog key={`members ${mapping.id}`} request={mapping} />}
    </>
  )
}
