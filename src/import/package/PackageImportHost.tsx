import { useEffect, useState, useSyncExternalStore } from 'react'
import { on } from '@/lib/events'
import { lazyComponent, lazyDialog } from '@/ui/lazyComponent'
import { packageReviews, permissionQuestions } from './requests'

const nothing = { Waiting: () => null }
const PackageReviewDialog = lazyComponent(
  async () => (await import('./PackageReviewDialog')).PackageReviewDialog,
  nothing,
)
const PermissionMappingDialog = lazyComponent(
  async () => (await import('./PermissionMappingDialog')).PermissionMappingDialog,
  nothing,
)

const ImportHistoryDialog = lazyDialog(async () => (await import('./ImportHistoryDialog')).ImportHistoryDialog)

/** Renders the dialogs of package imports: review, member mapping, and import history, which opens above the others. */
export function PackageImportHost() {
  const review = useSyncExternalStore(packageReviews.subscribe, packageReviews.first)
  const members = useSyncExternalStore(permissionQuestions.subscribe, permissionQuestions.first)
  const [history, setHistory] = useState<{ batchId: string; isOpen: boolean } | null>(null)
  useEffect(() => {
    const open = (detail?: { batchId?: string }) => setHistory({ batchId: detail?.batchId ?? '', isOpen: true })
    const stops = [on('sorna:roundtrip-import-completed', open), on('sorna:open-roundtrip-import-history', open)]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])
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
      {members && <PermissionMappingDialog key={`members ${members.id}`} request={members} />}
    </>
  )
}
