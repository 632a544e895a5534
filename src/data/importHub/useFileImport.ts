import { useState } from 'react'
import { api } from '@/api'
import { t } from '@/i18n'
import { importNotes } from '@/import/importService'
import { useEndNotification, useImportProgress, useReloadNotes } from '@/import/parts'
import { messageOf } from '@/lib/errors'
import type { TransferProgress } from '@/lib/transferProgress'
import type { ScopeTarget } from '../dataScope'
import type { ImportFormat } from './importMethods'
import { summarizeUnsupportedNodes } from './siyuanReport'
import type { PickedFiles } from './usePickedFiles'
import '../texts'

interface FileImportOptions {
  picked: PickedFiles
  target: ScopeTarget
  isHere: boolean
  format: ImportFormat
  duplicateStrategy: 'merge' | 'unique'
}

/** Imports the picked files. Returns the progress and a report of missing content. */
export function useFileImport({ picked, target, isHere, format, duplicateStrategy }: FileImportOptions) {
  const reload = useReloadNotes()
  const tellEnd = useEndNotification()
  const [lost, setLost] = useState<readonly string[]>([])
  const [progress, setProgress] = useImportProgress()
  const [isImporting, setImporting] = useState(false)
  /** Number of notes of the last import. null: none yet. */
  const [done, setDone] = useState<number | null>(null)

  const show = (next: TransferProgress) => {
    setProgress(next)
    tellEnd(next.phase, next.message)
  }

  const importPackage = async (file: File): Promise<number> => {
    show({ phase: 'uploading', current: 0, total: 1, message: t('dataManager.uploadingProgress') })
    const { count, warnings, stats } = await api.importSiyuanPackage(file, {
      targetNotebookId: (isHere && picked.notebookId) || undefined,
      workspaceId: target.workspaceId,
      contentFormat: format,
    })
    const nodes = summarizeUnsupportedNodes(stats?.unsupportedNodes)
    const unsupported = nodes
      ? [t('dataManager.siyuanUnsupportedNodesReport', { nodes }), t('dataManager.siyuanUnsupportedNodesHint')]
      : []
    setLost([...(warnings ?? []), ...unsupported])
    show({ phase: 'done', current: count, total: count, message: t('dataManager.importSuccessCount', { count }) })
    return count
  }

  /** Returns the number of notes. null: some are missing. */
  const importFiles = async (): Promise<number | null> => {
    const into = isHere ? picked.notebookId : ''
    const result = await importNotes(picked.files, into || undefined, show, {
      perFileNotebook: picked.isPerFile && into === '',
      duplicateStrategy,
      workspaceId: target.workspaceId,
      targetContentFormat: format,
    })
    setLost(result.lost)
    if (result.success) return result.count
    const stored = new Set(result.stored)
    picked.setFiles((before) => before.map((file) => (stored.has(file) ? { ...file, selected: false } : file)))
    if (stored.size > 0 && isHere) await reload()
    return null
  }

  const start = async () => {
    setImporting(true)
    setProgress(null)
    picked.setError('')
    setLost([])
    setDone(null)
    let count: number | null = null
    try {
      count = await (picked.packageFile ? importPackage(picked.packageFile) : importFiles())
    } catch (error) {
      const message = t('dataManager.importFailed', { error: messageOf(error) })
      show({ phase: 'error', current: 0, total: 1, message })
    }
    setImporting(false)
    if (count === null) return
    setDone(count)
    picked.finish()
    if (isHere) await reload()
  }

  return {
    lost,
    progress,
    isImporting,
    done,
    start,
    dismiss: () => setDone(null),
    clear: () => {
      setLost([])
      setProgress(null)
    },
  }
}
