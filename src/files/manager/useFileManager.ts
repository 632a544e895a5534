/*
 * Combines the file list, the selection, the totals, uploads and commands for single files into
 * one state object for a file manager. Paging, filters and page size go through `changeQuery`,
 * while deletions go through `removeFromList`, which updates the list, the selection and the open
 * file together. A storage event reloads the page and the totals after a short delay, and a change
 * of workspace resets them at once. Uploads, batch deletion and clean-up share `busy`; the latter
 * two don't start while it is set. Listeners and functions that wait for the server read `latest`,
 * because their own closure may belong to an older render.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import { api } from '@/api'
import type { LibraryFile } from '@/api/routes/files'
import { getCurrentWorkspace, runInWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { announce, on } from '@/lib/events'
import { useLatest } from '@/lib/useLatest'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { confirmFileDeletion, copyDirectLink, saveFile } from '../fileActions'
import { formatFileSize } from '../formats'
import type { ImageLinkFormat } from '../links'
import type { FileGroupMode } from './fileGroups'
import { watchFileChanges } from './listCache'
import { loadCollapsedGroups, loadGroupMode, storeCollapsedGroups, storeGroupMode, storePageSize } from './preferences'
import { type FileManagerCategory, useFileList } from './useFileList'
import { useFileSelection } from './useFileSelection'
import { useFileTotals } from './useFileTotals'
import '../texts'

type FileViewMode = 'grid' | 'list'

export type FileManagerState = ReturnType<typeof useFileManager>

/**
 * Milliseconds for which a file stays marked as copied.
 */
const copiedDuration = 1200
/** Delay in ms, so that several uploads reload the list only once. */
const changeDelay = 250

export function useFileManager() {
  const [view, setView] = useState<FileViewMode>('list')
  // The loader itself is passed, not its result, so the stored preference is read on mount and not
  // on each render.
  const [grouping, setGrouping] = useState(loadGroupMode)
  const [collapsed, setCollapsed] = useState(loadCollapsedGroups)
  const [isImageHostMode, setImageHostMode] = useState(false)
  const [openId, setOpenId] = useState<string | null>(null)
  const [busy, setBusy] = useState<'uploading' | 'deleting' | 'cleaning' | null>(null)
  const selection = useFileSelection()
  // `selection.clear` is handed over as the callback for query changes, so the selection must be
  // created before the list.
  const list = useFileList({ isImageHostMode, onQueryChange: selection.clear })
  const { stats, reclaimable, folders, refreshTotals, loadFolders, setReclaimable, clearStats } = useFileTotals()
  const { isSelecting, selectedIds, setSelecting } = selection
  const { loadedPage, loadPage, changeQuery, resetList } = list
  // Values of the newest render for code that outlives its own render: the listeners below are
  // registered once, and `removeFromList` is called after requests have finished.
  const latest = useLatest({ openId, busy, selectedIds, selection, removeFromList: list.removeFromList })

  // biome-ignore lint/correctness/useExhaustiveDependencies: the listeners read the latest selection
  useEffect(() => {
    watchFileChanges()
    let timer: ReturnType<typeof setTimeout> | undefined
    const unsubscribers = [
      on('sorna:storage-changed', () => {
        // Each event restarts the timer. Events at 0, 100 and 200 ms therefore cause a single
        // reload, at 450 ms.
        clearTimeout(timer)
        timer = setTimeout(() => {
          void loadPage()
          void refreshTotals()
        }, changeDelay)
      }),
      on('sorna:workspace-changed', () => {
        // Selected ids and figures belong to the workspace being left, so they are dropped before
        // the new totals are requested. Unlike the reload above, this is not delayed.
        latest.current.selection.clear()
        clearStats()
        resetList()
        void refreshTotals()
      }),
    ]
    return () => {
      for (const stop of unsubscribers) stop()
      // A timer still pending at unmount would otherwise start a reload for a component that is
      // gone.
      clearTimeout(timer)
    }
  }, [loadPage, refreshTotals, resetList])

  // Expects ids that the server has already deleted. It also closes the open file if it is among
  // them: with 'b' open, deleting ['a', 'b'] sets `openId` to null.
  const removeFromList = (deleted: readonly string[]) => {
    latest.current.removeFromList(deleted)
    latest.current.selection.deselect(deleted)
    if (latest.current.openId && deleted.includes(latest.current.openId)) setOpenId(null)
  }

  const uploadFiles = useUploads(setBusy, () => changeQuery({ page: 1 }))
  const { copiedId, downloadingId, commands } = useFileCommands({
    open: setOpenId,
    toggle: selection.toggle,
    removeFromList,
  })

  const deleteSelected = async () => {
    // The ids are copied before the dialog opens, so the number the user confirms is the number
    // sent to the server, even if the selection changes meanwhile.
    const ids = [...latest.current.selectedIds]
    if (ids.length === 0 || latest.current.busy) return
    const n = ids.length
    const isConfirmed = await showConfirmDialog({
      title: t('files.deleteManyTitle', { n }),
      description: t('files.deleteManyText'),
      confirmText: t('files.deleteMany', { n }),
      danger: true,
    })
    if (!isConfirmed) return
    setBusy('deleting')
    try {
      const { deleted, failed } = await api.files.batchRemove(ids)
      // Ids that failed stay in the list and stay selected. With a, b and c sent and b failed, a
      // and c are removed.
      removeFromList(ids.filter((id) => !failed.some((one) => one.id === id)))
      const [first] = failed
      if (first) {
        // The message gives the reason of the first failure and adds a suffix if there were more.
        const reason = first.reason + (failed.length > 1 ? t('files.andOthers') : '')
        toast.error(t('files.deletedSome', { n: deleted, failed: failed.length, reason }))
      } else {
        toast.success(t('files.deletedMany', { n: deleted }))
        // Selection mode ends after a complete success. After a partial one it stays on, so that
        // the files left over can be seen and tried again.
        setSelecting(false)
      }
    } catch (error) {
      console.error('[FileManager] batch delete failed:', error)
      toast.error(messageOf(error, t('files.deleteManyFailed')))
    }
    // The catch block doesn't rethrow, so this line is also reached after a failed request.
    setBusy(null)
  }

  const cleanUp = async () => {
    if (latest.current.busy) return
    setBusy('cleaning')
    try {
      // The dry run removes nothing. It supplies the numbers for the dialog and brings the
      // displayed reclaimable size up to date.
      const dryRun = await api.dataFile.cleanupOrphans({ dryRun: true })
      setReclaimable({ items: dryRun.totalRemovedItems, bytes: dryRun.totalFreedBytes })
      // Returning here or after a refusal still runs the `finally` block, which resets `busy`.
      if (dryRun.totalRemovedItems === 0) {
        toast.success(t('files.nothingToClean'))
        return
      }
      const size = formatFileSize(dryRun.totalFreedBytes)
      const isConfirmed = await showConfirmDialog({
        title: t('files.cleanTitle'),
        description: t('files.cleanText', { n: dryRun.totalRemovedItems, size }),
        confirmText: t('files.cleanNow'),
        danger: true,
      })
      if (!isConfirmed) return
      // The real run reports its own totals, as the data may have changed since the dry run while
      // the dialog was open.
      const result = await api.dataFile.cleanupOrphans()
      const freed = formatFileSize(result.totalFreedBytes)
      toast.success(t('files.cleaned', { n: result.totalRemovedItems, size: freed }))
      changeQuery({ page: 1 })
      // The listener above receives this event too, so the totals are refreshed after
      // `changeDelay`.
      announce('sorna:storage-changed', { reason: 'cleanup-orphans' })
    } catch (error) {
      console.error('[FileManager] cleanup failed:', error)
      toast.error(messageOf(error, t('files.cleanFailed')))
    } finally {
      setBusy(null)
    }
  }

  const pageIds = loadedPage.items.map(({ id }) => id)
  // `every` is true for an empty array, so without the length check an empty page would count as
  // selected.
  const isPageSelected = pageIds.length > 0 && pageIds.every((id) => selectedIds.has(id))

  return {
    query: list.query,
    loadedPage,
    loadState: list.loadState,
    stats,
    reclaimable,
    folders,
    search: list.search,
    view,
    grouping,
    collapsed,
    isImageHostMode,
    openId,
    isSelecting,
    selectedIds,
    isPageSelected,
    busy,
    copiedId,
    downloadingId,
    commands,
    setSearch: list.setSearch,
    setView,
    setOpenId,
    changeQuery,
    uploadFiles,
    deleteSelected,
    cleanUp,
    loadFolders,
    removeFromList,
    selectedOnPage: pageIds.filter((id) => selectedIds.has(id)).length,
    pages: list.pages,
    retry: loadPage,
    goTo: (page: number) => changeQuery({ page }),
    chooseCategory: (category: FileManagerCategory) => {
      // Plain files are shown as a list and other categories as a grid. In image host mode the
      // view is left as it is.
      if (!isImageHostMode) setView(category === 'file' ? 'list' : 'grid')
      // Choosing 'myUploads' also resets the reference filter. For other categories `false` is
      // spread, which adds no property.
      changeQuery({ category, ...(category === 'myUploads' && { reference: 'all' }) })
    },
    choosePageSize: (pageSize: number) => {
      storePageSize(pageSize)
      changeQuery({ pageSize })
    },
    chooseGrouping: (mode: FileGroupMode) => {
      storeGroupMode(mode)
      setGrouping(mode)
    },
    toggleGroup: (key: string) => {
      // State must not be changed in place, so a copy is edited. `delete` returns false for a key
      // that was absent, which is then added: toggling 'b' in {'a'} gives {'a', 'b'}, and toggling
      // it again gives {'a'}.
      const next = new Set(collapsed)
      if (!next.delete(key)) next.add(key)
      storeCollapsedGroups(next)
      setCollapsed(next)
    },
    toggleSelecting: () => {
      // Entering and leaving selection mode both start from an empty selection.
      setSelecting(!isSelecting)
      selection.clear()
    },
    togglePage: () => selection.togglePage(pageIds, isPageSelected),
    clearSelection: selection.clear,
    toggleImageHostMode: () => {
      // `isImageHostMode` keeps its old value throughout this function, so the conditions below
      // that test for false mean that the mode is being switched on.
      setImageHostMode(!isImageHostMode)
      setSelecting(false)
      if (!isImageHostMode) setView('grid')
      changeQuery(isImageHostMode ? {} : { category: 'all' })
    },
    renameInList: list.renameInList,
  }
}

/** Uploads files one after the other. `onUploaded` is called if at least one was uploaded. */
function useUploads(setBusy: (busy: 'uploading' | null) => void, onUploaded: () => void) {
  /** The files still to be uploaded, or null if no upload is running. */
  const uploads = useRef<{ file: File; workspaceId: string }[] | null>(null)

  return async (files: readonly File[]) => {
    if (files.length === 0) return
    const workspaceId = getCurrentWorkspace()
    // The workspace is stored with each file when it is added, so a queued file goes to the
    // workspace it was added in, even if the user has switched since.
    const newUploads = files.map((file) => ({ file, workspaceId }))
    // Files added during an upload are queued.
    if (uploads.current) {
      // The running loop iterates over this same array and therefore reaches entries appended to
      // it. Three files added to a running batch of two make one batch of five with one final
      // message.
      uploads.current.push(...newUploads)
      return
    }
    const queue = newUploads
    uploads.current = queue
    setBusy('uploading')
    let uploadedCount = 0
    for (const { file, workspaceId } of queue) {
      try {
        await runInWorkspace(workspaceId, () => api.files.upload(file))
        // A failed file is reported at once and doesn't stop the ones after it.
        uploadedCount += 1
      } catch (error) {
        console.error('[FileManager] upload failed:', error)
        toast.error(`${file.name}: ${messageOf(error, t('files.uploadFailed'))}`)
      }
    }
    // Nothing is awaited between the end of the loop and this line, so no file can be appended to
    // a queue that is already finished.
    uploads.current = null
    setBusy(null)
    if (uploadedCount === 0) return
    // The queue length includes files added later: 5 queued and 4 uploaded gives 1 failed and the
    // message for a partial success.
    const failed = queue.length - uploadedCount
    toast.success(t(failed ? 'files.uploadedSome' : 'files.uploaded', { n: uploadedCount, failed }))
    onUploaded()
  }
}

/**
 * `useFileCommands` keeps the functions of the first render, so they must work without being
 * renewed: `open` is a state setter, `toggle` is memoised, and `removeFromList` reads `latest`.
 */
interface FileCommands {
  open(id: string): void
  toggle(id: string): void
  removeFromList(deleted: readonly string[]): void
}

function useFileCommands({ open, toggle, removeFromList }: FileCommands) {
  const [copiedId, setCopiedId] = useState<string | null>(null)
  const [downloadingId, setDownloadingId] = useState<string | null>(null)
  const latest = useLatest({ downloadingId })

  /** The functions keep their identity, so that only changed cards are rendered again. */
  // biome-ignore lint/correctness/useExhaustiveDependencies: the functions read the latest state
  const commands = useMemo(
    () => ({
      open,
      toggle,
      copy: async (file: LibraryFile, format: ImageLinkFormat = 'url') => {
        if (!(await copyDirectLink(file, format))) return
        setCopiedId(file.id)
        // The mark is removed only if it still belongs to this file. If A is copied at 0 ms and B
        // at 500 ms, the timer of A at 1200 ms finds B and leaves it.
        setTimeout(() => setCopiedId((before) => (before === file.id ? null : before)), copiedDuration)
      },
      download: async (file: LibraryFile) => {
        // Ignores a second click on a file that is being downloaded. Another file may start, and
        // then takes over the mark.
        if (latest.current.downloadingId === file.id) return
        setDownloadingId(file.id)
        await saveFile(file)
        setDownloadingId((before) => (before === file.id ? null : before))
      },
      remove: async (id: string) => {
        // The details serve the confirmation only. If they can't be loaded, the user is still
        // asked, with undefined passed on.
        const details = await api.files.get(id).catch(() => undefined)
        if (!(await confirmFileDeletion(details))) return
        try {
          await api.files.remove(id)
          toast.success(t('files.deleted'))
          removeFromList([id])
        } catch (error) {
          console.error('[FileManager] delete failed:', error)
          toast.error(messageOf(error, t('files.deleteFailed')))
        }
      },
    }),
    [],
  )
  return { copiedId, downloadingId, commands }
}
