/*
 * Loads the list of imports and the report of one batch, and can undo that batch. A refresh loads
 * the list first, because the list may decide which batch is selected, and then the details. Both
 * share one error field but track their latest request separately, so a late answer is dropped
 * without one kind of request cancelling the other.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { api } from '@/api'
import type { ImportBatch } from '@/api/routes/packageImports'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { showConfirmDialog } from '@/shell/feedback'
import '../texts'

export type ImportHistory = ReturnType<typeof useImportHistory>

const maxBatches = 50

/** The user's imports, the report of the selected one, and its rollback. The state survives closing the dialog. */
export function useImportHistory(isOpen: boolean, initialBatchId: string) {
  const [items, setItems] = useState<readonly ImportBatch[]>([])
  const [selectedId, setSelectedId] = useState('')
  const [details, setDetails] = useState<ImportBatch | null>(null)
  const [isListLoading, setListLoading] = useState(false)
  const [isDetailLoading, setDetailLoading] = useState(false)
  const [isUndoing, setUndoing] = useState(false)
  const [error, setError] = useState('')
  const [undoConflicts, setUndoConflicts] = useState<readonly string[]>([])
  // useState calls `trackLatestRequest` once, so every render shares the same tracker.
  const [beginListRequest] = useState(trackLatestRequest)
  const [beginDetailsRequest] = useState(trackLatestRequest)

  /** Returns the id of the batch to show. */
  const loadList = async (preferredId: string): Promise<string> => {
    const isLatest = beginListRequest()
    setListLoading(true)
    setError('')
    // The wanted batch comes first, then the current selection, then the first one loaded.
    let batchId = preferredId || selectedId
    try {
      const loaded = await api.packageImports.list(maxBatches)
      // A newer call owns the state by now, including the loading flag, so nothing is touched.
      if (!isLatest()) return ''
      setItems(loaded)
      batchId ||= loaded[0]?.id ?? ''
      setSelectedId(batchId)
    } catch (error) {
      if (!isLatest()) return ''
      setError(messageOf(error))
      // Without an id, `refresh` skips `loadDetails`, which would clear the error just set.
      batchId = ''
    }
    setListLoading(false)
    return batchId
  }

  const loadDetails = async (id: string) => {
    const isLatest = beginDetailsRequest()
    setDetailLoading(true)
    setError('')
    setUndoConflicts([])
    try {
      const loaded = await api.packageImports.get(id)
      if (!isLatest()) return
      setDetails(loaded)
    } catch (error) {
      if (!isLatest()) return
      setDetails(null)
      setError(messageOf(error))
    }
    setDetailLoading(false)
  }

  const refresh = async (preferredId = '') => {
    const id = await loadList(preferredId)
    if (id) await loadDetails(id)
  }

  const select = (id: string) => {
    setSelectedId(id)
    void loadDetails(id)
  }

  const undo = async () => {
    // While details load, `details` may still hold the batch selected before, and undoing would
    // hit the wrong one.
    if (!details?.undo?.available || isUndoing || isDetailLoading) return
    const isConfirmed = await showConfirmDialog({
      title: t('importHistory.undoTitle'),
      description: t('importHistory.undoText'),
      confirmText: t('importHistory.undoConfirm'),
      danger: true,
    })
    if (!isConfirmed) return
    setUndoing(true)
    setError('')
    setUndoConflicts([])
    try {
      setDetails(await api.packageImports.undo(details.id))
      // Reloads the list so that its entry matches the undone batch. `loadList` reports its own
      // failure instead of throwing.
      await loadList(details.id)
    } catch (error) {
      // The error's shape is unchecked, so anything but an array counts as no conflicts.
      const { conflicts } = error as { conflicts?: unknown }
      setError(messageOf(error))
      setUndoConflicts(Array.isArray(conflicts) ? conflicts.map(String) : [])
    }
    setUndoing(false)
  }

  // The effect event sees the current `refresh` without being a dependency, so the effect does not
  // rerun whenever `refresh` is recreated.
  const load = useEffectEvent(refresh)
  useEffect(() => {
    if (isOpen) void load(initialBatchId)
  }, [isOpen, initialBatchId])

  return {
    items,
    selectedId,
    details,
    isListLoading,
    isDetailLoading,
    isUndoing,
    error,
    undoConflicts,
    refresh: () => refresh(selectedId),
    select,
    undo,
  }
}
