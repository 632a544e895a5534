/*
 * Loads the storage figures and the folders on mount and lets the caller refresh either. The two
 * figures are requested in parallel and handled separately, so a failure of one doesn't discard
 * the other. `beginRequest` marks each refresh, and results that are no longer the latest are
 * dropped.
 */
import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import type { AttachmentFolder, FileStats } from '@/api/routes/files'
import { trackLatestRequest } from '@/lib/trackLatestRequest'

interface Reclaimable {
  items: number
  bytes: number
}

/** The storage used, the part used by unreferenced files, and the folders. */
export function useFileTotals() {
  const [stats, setStats] = useState<FileStats>()
  const [reclaimable, setReclaimable] = useState<Reclaimable>()
  const [folders, setFolders] = useState<readonly AttachmentFolder[]>()
  const [beginRequest] = useState(trackLatestRequest)

  const refreshTotals = useCallback(async () => {
    const isLatest = beginRequest()
    const [totals, dryRun] = await Promise.allSettled([
      api.files.stats(),
      api.dataFile.cleanupOrphans({ dryRun: true }),
    ])
    if (!isLatest()) return
    if (totals.status === 'fulfilled') setStats(totals.value)
    else console.error('[FileManager] stats failed:', totals.reason)
    if (dryRun.status === 'fulfilled') {
      setReclaimable({ items: dryRun.value.totalRemovedItems, bytes: dryRun.value.totalFreedBytes })
    } else {
      console.error('[FileManager] reclaimable scan failed:', dryRun.reason)
      // A failed scan clears the old figure, whereas failed statistics leave the previous ones in
      // place.
      setReclaimable(undefined)
    }
  }, [beginRequest])

  const loadFolders = useCallback(async () => {
    try {
      // Undefined means that the folders have not been loaded; a response without a list becomes
      // an empty one.
      setFolders((await api.attachmentFolders.list()).folders ?? [])
    } catch (error) {
      console.error('[FileManager] folders failed:', error)
    }
  }, [])

  useEffect(() => {
    void refreshTotals()
    void loadFolders()
    // Beginning another request at unmount outdates the pending ones, so their results are
    // ignored.
    return () => void beginRequest()
  }, [refreshTotals, loadFolders, beginRequest])

  return {
    stats,
    reclaimable,
    folders,
    refreshTotals,
    loadFolders,
    setReclaimable,
    clearStats: () => setStats(undefined),
  }
}
