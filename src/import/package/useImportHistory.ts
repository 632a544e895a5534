import { useEffect, useEffectEvent, useState } from 'react'
import { api } from '@/api'
import type { ImportBatch } from '@/api/routes/packageImports'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { latest } from '@/lib/latest'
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
  const [askList] = useState(latest)
  const [askDetails] = useState(latest)

  /** Returns the id of the batch to show. */
  const loadList = async (preferredId: string): Promise<string> => {
    const isLatest = askList()
    setListLoading(true)
    setError('')
    let chosen = preferredId || selectedId
    try {
      const loaded = await api.packageImports.list(maxBatches)
      if (!isLatest()) return ''
      setItems(loaded)
      chosen ||= loaded[0]?.id ?? ''
      setSelectedId(chosen)
    } catch (error) {
      if (!isLatest()) return ''
      setError(messageOf(error))
      chosen = ''
    }
    setListLoading(false)
    return chosen
  }

  const loadDetails = async (id: string) => {
    const isLatest = askDetails()
    if (!id) {
      setDetails(null)
      return
    }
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
    if (!details?.undo?.available || isUndoing || isDetailLoading) return
    const isAgreed = await showConfirmDialog({
      title: t('importHistory.undoTitle'),
      description: t('importHistory.undoText'),
      confirmText: t('importHistory.undoConfirm'),
      danger: true,
    })
    if (!isAgreed) return
    setUndoing(true)
    setError('')
    setUndoConflicts([])
    try {
      setDetails(await api.packageImports.undo(details.id))
      await loadList(details.id)
    } catch (error) {
      const { conflicts } = error as { conflicts?: unknown }
      setError(messageOf(error))
      setUndoConflicts(Array.isArray(conflicts) ? conflicts.map(String) : [])
    }
    setUndoing(false)
  }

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
