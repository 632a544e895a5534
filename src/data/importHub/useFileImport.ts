/*
 * Runs one import of the picked files and keeps its progress, count and missing content for the
 * panel. start sends either the package file to the API or the records through importNotes, and
 * both report through onProgress. A number from either path means success: the picked files are
 * finished, and the notes are reloaded if they went to the current space. null leaves the files in
 * place, so that pressing the button again can send the rest.
 */
import { useState } from 'react'
import { api } from '@/api'
import { t } from '@/i18n'
import { useEndNotification, useImportProgress, useReloadNotes } from '@/import/importPanelParts'
import { importNotes } from '@/import/importService'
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
  isCurrentWorkspace: boolean
  format: ImportFormat
  duplicateStrategy: 'merge' | 'unique'
}

export function useFileImport({ picked, target, isCurrentWorkspace, format, duplicateStrategy }: FileImportOptions) {
  const reload = useReloadNotes()
  const notifyEnd = useEndNotification()
  const [missingContent, setMissingContent] = useState<readonly string[]>([])
  const [progress, setProgress] = useImportProgress()
  const [isImporting, setImporting] = useState(false)
  /** Number of notes of the last import. null: none yet. */
  const [importedCount, setImportedCount] = useState<number | null>(null)

  const onProgress = (next: TransferProgress) => {
    setProgress(next)
    notifyEnd(next.phase, next.message)
  }

  const importPackage = async (file: File): Promise<number> => {
    onProgress({ phase: 'uploading', current: 0, total: 1, message: t('dataManager.uploadingProgress') })
    // A folder applies just in the current space; for another one, or for an empty id, undefined
    // is sent.
    const { count, warnings, stats } = await api.importSiyuanPackage(file, {
      targetNotebookId: (isCurrentWorkspace && picked.notebookId) || undefined,
      workspaceId: target.workspaceId,
      contentFormat: format,
    })
    const nodes = summarizeUnsupportedNodes(stats?.unsupportedNodes)
    const unsupported = nodes
      ? [t('dataManager.siyuanUnsupportedNodesReport', { nodes }), t('dataManager.siyuanUnsupportedNodesHint')]
      : []
    // Warnings don't fail a package import: the count is still returned, and these lines are shown
    // along with it.
    setMissingContent([...(warnings ?? []), ...unsupported])
    onProgress({
      phase: 'done',
      current: count,
      total: count,
      message: t('dataManager.importSuccessCount', { count }),
    })
    return count
  }

  /** Returns the number of notes. null: some are missing. */
  const importFiles = async (): Promise<number | null> => {
    const targetNotebookId = isCurrentWorkspace ? picked.notebookId : ''
    // All records are passed, with their selected flags. perFileNotebook is sent as false when a
    // folder is the target, even if the box was ticked before.
    const result = await importNotes(picked.files, targetNotebookId || undefined, onProgress, {
      perFileNotebook: picked.isPerFile && targetNotebookId === '',
      duplicateStrategy,
      workspaceId: target.workspaceId,
      targetContentFormat: format,
    })
    setMissingContent(result.problems)
    if (result.success) return result.count
    // Records are compared by identity, so importNotes must return the same objects it was given.
    // If a and b are sent and just a is stored, a is deselected here and the next run sends b
    // alone, without a second copy of a.
    const stored = new Set(result.stored)
    picked.setFiles((before) => before.map((file) => (stored.has(file) ? { ...file, selected: false } : file)))
    if (stored.size > 0 && isCurrentWorkspace) await reload()
    return null
  }

  // Clears the last outcome first, so that an old error or count is not shown beside the new run.
  const start = async () => {
    setImporting(true)
    setProgress(null)
    picked.setError('')
    setMissingContent([])
    setImportedCount(null)
    let count: number | null = null
    try {
      count = await (picked.packageFile ? importPackage(picked.packageFile) : importFiles())
    } catch (error) {
      const message = t('dataManager.importFailed', { error: messageOf(error) })
      onProgress({ phase: 'error', current: 0, total: 1, message })
    }
    setImporting(false)
    if (count === null) return
    setImportedCount(count)
    picked.finish()
    if (isCurrentWorkspace) await reload()
  }

  return {
    missingContent,
    progress,
    isImporting,
    importedCount,
    start,
    dismiss: () => setImportedCount(null),
    // Leaves importedCount alone, so the notice of a finished import stays until it is closed or a
    // new run starts.
    clear: () => {
      setMissingContent([])
      setProgress(null)
    },
  }
}
