/*
 * Runs three server actions on journal folders: sorting them, removing empty ones after a preview
 * and a confirmation, and undoing the last removal. The id of that removal is kept in state and in
 * local storage, so undo is still offered after a page reload. Each action sets `busy` first,
 * reports its result as a toast and clears `busy` at the end. Failures are caught inside, so
 * callers get no rejected promise.
 */
import { useState } from 'react'
import { api } from '@/api'
import { t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { readLocalStorage, removeFromLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { notifyKnowledgeTreeChanged } from '@/notes/refreshSpace'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { failureMessage } from '@/tree/treeStore'
import './texts'

const cleanupKey = 'sorna.journalArchive.lastCleanupId'
const maxListedFolders = 6

/** Organizes the folders of the personal journals. `onChange` is called when folders have changed. */
export function useJournalArchive(onChange: () => void) {
  const [busy, setBusy] = useState<'organize' | 'clean' | 'undo' | null>(null)
  const [cleanupId, setCleanupId] = useState(() => readLocalStorage(cleanupKey))

  // Changes state and storage together; setting only one would make undo appear or vanish at the
  // next page load.
  const saveCleanupId = (id: string | null) => {
    setCleanupId(id)
    if (id) writeLocalStorage(cleanupKey, id)
    else removeFromLocalStorage(cleanupKey)
  }

  const notifyChange = (reason: string) => {
    notifyKnowledgeTreeChanged(reason)
    onChange()
  }

  const organize = async () => {
    setBusy('organize')
    try {
      const answer = await api.journals.organizeArchive()
      notifyChange('journal-archive-organized')
      const { moved, foldersCreated: folders, organized } = answer
      const skipped = answer.skippedInvalidDate + answer.skippedWorkspaceJournal
      // With 5 moved, the text gives that number and the folders created. With none moved, it
      // depends on `organized` whether the journals are reported as already in place or as nothing
      // to do.
      const message =
        moved > 0
          ? t('journalArchive.organized', { moved, count: folders })
          : t(organized > 0 ? 'journalArchive.inPlace' : 'journalArchive.nothing')
      toast.success(skipped > 0 ? message + t('journalArchive.skipped', { count: skipped }) : message)
    } catch (error) {
      toast.error(failureMessage(error, 'journalArchive.organizeFailed'))
    }
    setBusy(null)
  }

  const clean = async () => {
    setBusy('clean')
    try {
      const { candidateCount, blockedCount, candidates, previewToken } = await api.journals.previewArchiveCleanup()
      if (candidateCount === 0) {
        toast.info(
          blockedCount > 0 ? t('journalArchive.allBlocked', { count: blockedCount }) : t('journalArchive.noneEmpty'),
        )
      } else {
        const lines = candidates.slice(0, maxListedFolders).map(({ name }) => `• ${name}`)
        // With 9 candidates, 6 names are listed and the extra line says 3; with 4 the result is -2
        // and the line is left out.
        const hiddenCount = candidateCount - maxListedFolders
        if (hiddenCount > 0) lines.push(t('journalArchive.more', { count: hiddenCount }))
        if (blockedCount > 0) lines.push('', t('journalArchive.blocked', { count: blockedCount }))
        lines.push('', t('journalArchive.promise'))
        const isConfirmed = await showConfirmDialog({
          title: t('journalArchive.question', { count: candidateCount }),
          description: lines.join('\n'),
          confirmText: t('journalArchive.confirm'),
          danger: true,
        })
        // Declining sends nothing to the server and only clears `busy`.
        if (isConfirmed) {
          // Takes the ids from the whole `candidates` list, not just from the names shown, and
          // sends them with the token of the same preview.
          const candidateIds = candidates.map(({ id }) => id)
          const { cleaned, cleanupId: id } = await api.journals.cleanupArchive({ previewToken, candidateIds })
          // A run that cleaned nothing keeps the earlier id, so the previous cleanup can still be
          // undone. Otherwise the new id replaces it: only the latest cleanup is remembered.
          if (cleaned > 0) saveCleanupId(id)
          notifyChange('journal-archive-cleaned')
          toast.success(
            cleaned > 0 ? t('journalArchive.cleaned', { count: cleaned }) : t('journalArchive.cleanedBefore'),
          )
        }
      }
    } catch (error) {
      // A conflict (409) means the preview no longer holds, so it is shown as information, not as
      // a failure.
      if (statusOf(error) === 409) toast.info(t('journalArchive.stale'))
      else toast.error(failureMessage(error, 'journalArchive.cleanFailed'))
    }
    setBusy(null)
  }

  const undo = async () => {
    if (!cleanupId) return
    setBusy('undo')
    try {
      const { restored, alreadyActive } = await api.journals.restoreArchiveCleanup(cleanupId)
      if (restored > 0 || alreadyActive > 0) saveCleanupId(null)
      notifyChange('journal-archive-cleanup-restored')
      toast.success(
        restored > 0 ? t('journalArchive.restored', { count: restored }) : t('journalArchive.restoredBefore'),
      )
    } catch (error) {
      // The folders were deleted permanently, so this can't be undone any more.
      if ([404, 410].includes(statusOf(error) ?? 0)) saveCleanupId(null)
      toast.error(failureMessage(error, 'journalArchive.undoFailed'))
    }
    setBusy(null)
  }

  return { busy, canUndo: cleanupId !== null, organize, clean, undo }
}
