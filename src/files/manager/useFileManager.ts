import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { api } from '@/api'
import type { AttachmentFolder, FileStats, LibraryFile } from '@/api/routes/files'
import { getCurrentWorkspace, inWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { announce, on } from '@/lib/events'
import { latest } from '@/lib/latest'
import { useLatest } from '@/lib/useLatest'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { copyDirectLink, saveFile } from '../fileActions'
import { formatFileSize } from '../formats'
import type { ImageLinkFormat } from '../links'
import type { FileGroupMode } from './fileGroups'
import {
  clearFileListCache,
  fileListCacheKey,
  openFileListCache,
  readFileListCache,
  watchFileChanges,
} from './listCache'
import {
  loadCollapsedGroups,
  loadFileManagerPageSize,
  loadGroupMode,
  storeCollapsedGroups,
  storeGroupMode,
  storePageSize,
} from './stored'
import '../texts'

export type FileManagerCategory = 'all' | 'image' | 'file' | 'myUploads' | 'unreferenced'
export type ReferenceFilter = 'all' | 'referenced' | 'unreferenced'
export type FileSort = 'created_desc' | 'created_asc' | 'size_desc' | 'size_asc' | 'name_asc' | 'name_desc'
type FileViewMode = 'grid' | 'list'

interface Query {
  category: FileManagerCategory
  reference: ReferenceFilter
  sort: FileSort
  q: string
  page: number
  pageSize: number
}

interface Shown {
  /** Which question these entries answer. */
  key: string
  items: LibraryFile[]
  total: number
}

export type FileManagerState = ReturnType<typeof useFileManager>

const searchDelay = 300
const copiedFor = 1200
/** Several uploads in a row ask for the list once. */
const changeDelay = 250
const nothing: Shown = { key: '', items: [], total: 0 }

/** Everything that the file manager knows and does; its components only draw. */
export function useFileManager() {
  const [query, setQuery] = useState<Query>(() => ({
    category: 'all',
    reference: 'all',
    sort: 'created_desc',
    q: '',
    page: 1,
    pageSize: loadFileManagerPageSize(),
  }))
  const [shown, setShown] = useState(nothing)
  const [load, setLoad] = useState<'loading' | 'failed' | 'ready'>('loading')
  const [stats, setStats] = useState<FileStats>()
  const [reclaimable, setReclaimable] = useState<{ items: number; bytes: number }>()
  const [folders, setFolders] = useState<readonly AttachmentFolder[]>()
  const [search, setSearch] = useState('')
  const [view, setView] = useState<FileViewMode>('list')
  const [grouping, setGrouping] = useState(loadGroupMode)
  const [collapsed, setCollapsed] = useState(loadCollapsedGroups)
  const [isHost, setHost] = useState(false)
  const [openId, setOpenId] = useState<string | null>(null)
  const [isSelecting, setSelecting] = useState(false)
  const [selectedIds, setSelectedIds] = useState<ReadonlySet<string>>(new Set())
  const [busy, setBusy] = useState<'uploading' | 'deleting' | 'cleaning' | null>(null)
  const [copiedId, setCopiedId] = useState<string | null>(null)
  const [downloadingId, setDownloadingId] = useState<string | null>(null)

  const [askList] = useState(latest)
  const [askTotals] = useState(latest)
  /** What is still to be sent, while anything is. */
  const uploads = useRef<{ file: File; workspaceId: string }[] | null>(null)
  const now = useLatest({ query, shown, isHost, openId, busy, selectedIds, downloadingId })

  const loadPage = useCallback(async () => {
    const { query: asked, isHost: inHost } = now.current
    const { category, reference, sort, q, page, pageSize } = asked
    const isMine = category === 'myUploads'
    const key = fileListCacheKey(category, isMine ? reference : '', sort, q, page, pageSize, inHost)
    const isLatest = askList()
    const cached = readFileListCache(key)
    if (cached) {
      setShown({ key, items: cached.items, total: cached.total })
      setLoad('ready')
      return
    }
    setLoad('loading')
    const keep = openFileListCache()
    try {
      const { items, total } = await api.files.list({
        ...((category === 'image' || category === 'file') && { category }),
        ...((isMine || category === 'unreferenced') && { filter: category }),
        ...(isMine && reference !== 'all' && { myUploadsRef: reference }),
        ...(q && { q }),
        sort,
        page,
        pageSize,
      })
      keep(key, { items, total })
      if (!isLatest()) return
      setShown({ key, items, total })
      setLoad('ready')
    } catch (error) {
      if (!isLatest()) return
      console.error('[FileManager] list failed:', error)
      // Entries that answer this very question stay; others would pass for its answer.
      if (now.current.shown.key === key) toast.error(messageOf(error, t('files.loadFailed')))
      else setShown(nothing)
      setLoad(now.current.shown.key === key ? 'ready' : 'failed')
    }
  }, [askList])

  const refreshTotals = useCallback(async () => {
    const isLatest = askTotals()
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
      setReclaimable(undefined)
    }
  }, [askTotals])

  const loadFolders = useCallback(async () => {
    try {
      setFolders((await api.attachmentFolders.list()).folders ?? [])
    } catch (error) {
      console.error('[FileManager] folders failed:', error)
    }
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another question, another page
  useEffect(() => void loadPage(), [loadPage, query, isHost])

  useEffect(() => {
    watchFileChanges()
    void refreshTotals()
    void loadFolders()
    let timer: ReturnType<typeof setTimeout> | undefined
    const stops = [
      on('sorna:storage-changed', () => {
        clearTimeout(timer)
        timer = setTimeout(() => {
          void loadPage()
          void refreshTotals()
        }, changeDelay)
      }),
      on('sorna:workspace-changed', () => {
        setSelectedIds(new Set())
        setShown(nothing)
        setStats(undefined)
        setQuery((before) => ({ ...before, page: 1 }))
        void refreshTotals()
      }),
    ]
    return () => {
      for (const stop of stops) stop()
      clearTimeout(timer)
      // Answers that are still on their way change nothing any more.
      askList()
      askTotals()
    }
  }, [loadPage, refreshTotals, loadFolders, askList, askTotals])

  // biome-ignore lint/correctness/useExhaustiveDependencies: only the typed text starts the wait
  useEffect(() => {
    const text = search.trim()
    if (text === now.current.query.q) return
    const timer = setTimeout(() => choose({ q: text }), searchDelay)
    return () => clearTimeout(timer)
  }, [search])

  /** Any other choice leads back to the first page, and the selection goes with what was on screen. */
  const choose = (change: Partial<Query>): void => {
    setSelectedIds(new Set())
    setQuery((before) => ({ ...before, page: 1, ...change }))
  }

  const removeShown = (gone: readonly string[]) => {
    clearFileListCache()
    const { shown: before, query: asked, openId: open } = now.current
    const items = before.items.filter(({ id }) => !gone.includes(id))
    setShown({ ...before, items, total: Math.max(0, before.total - gone.length) })
    setSelectedIds((before) => new Set([...before].filter((id) => !gone.includes(id))))
    if (open && gone.includes(open)) setOpenId(null)
    if (items.length === 0 && asked.page > 1) setQuery((before) => ({ ...before, page: before.page - 1 }))
  }

  const uploadFiles = async (files: readonly File[]) => {
    if (files.length === 0) return
    const workspaceId = getCurrentWorkspace()
    const chosen = files.map((file) => ({ file, workspaceId }))
    // Those that come meanwhile join the queue.
    if (uploads.current) {
      uploads.current.push(...chosen)
      return
    }
    const queue = chosen
    uploads.current = queue
    setBusy('uploading')
    let arrived = 0
    for (const { file, workspaceId } of queue) {
      try {
        await inWorkspace(workspaceId, () => api.files.upload(file))
        arrived += 1
      } catch (error) {
        console.error('[FileManager] upload failed:', error)
        toast.error(`${file.name}: ${messageOf(error, t('files.uploadFailed'))}`)
      }
    }
    uploads.current = null
    setBusy(null)
    if (arrived === 0) return
    const failed = queue.length - arrived
    toast.success(t(failed ? 'files.uploadedSome' : 'files.uploaded', { n: arrived, failed }))
    choose({ page: 1 })
  }

  const deleteSelected = async () => {
    const ids = [...now.current.selectedIds]
    if (ids.length === 0 || now.current.busy) return
    const n = ids.length
    const isAgreed = await showConfirmDialog({
      title: t('files.deleteManyTitle', { n }),
      description: t('files.deleteManyText'),
      confirmText: t('files.deleteMany', { n }),
      danger: true,
    })
    if (!isAgreed) return
    setBusy('deleting')
    try {
      const { deleted, failed } = await api.files.batchRemove(ids)
      removeShown(ids.filter((id) => !failed.some((one) => one.id === id)))
      const [first] = failed
      if (first) {
        const reason = first.reason + (failed.length > 1 ? t('files.andOthers') : '')
        toast.error(t('files.deletedSome', { n: deleted, failed: failed.length, reason }))
      } else {
        toast.success(t('files.deletedMany', { n: deleted }))
        setSelecting(false)
      }
    } catch (error) {
      console.error('[FileManager] batch delete failed:', error)
      toast.error(messageOf(error, t('files.deleteManyFailed')))
    }
    setBusy(null)
  }

  const cleanUp = async () => {
    if (now.current.busy) return
    setBusy('cleaning')
    try {
      const found = await api.dataFile.cleanupOrphans({ dryRun: true })
      setReclaimable({ items: found.totalRemovedItems, bytes: found.totalFreedBytes })
      if (found.totalRemovedItems === 0) {
        toast.success(t('files.nothingToClean'))
        return
      }
      const size = formatFileSize(found.totalFreedBytes)
      const isAgreed = await showConfirmDialog({
        title: t('files.cleanTitle'),
        description: t('files.cleanText', { n: found.totalRemovedItems, size }),
        confirmText: t('files.cleanNow'),
        danger: true,
      })
      if (!isAgreed) return
      const done = await api.dataFile.cleanupOrphans()
      const freed = formatFileSize(done.totalFreedBytes)
      toast.success(t('files.cleaned', { n: done.totalRemovedItems, size: freed }))
      choose({ page: 1 })
      announce('sorna:storage-changed', { reason: 'cleanup-orphans' })
    } catch (error) {
      console.error('[FileManager] cleanup failed:', error)
      toast.error(messageOf(error, t('files.cleanFailed')))
    } finally {
      setBusy(null)
    }
  }

  /** Always the same functions, so that one changed card is drawn alone. */
  // biome-ignore lint/correctness/useExhaustiveDependencies: they read what holds now
  const onFile = useMemo(
    () => ({
      open: setOpenId,
      toggle: (id: string) =>
        setSelectedIds((before) => {
          const next = new Set(before)
          if (!next.delete(id)) next.add(id)
          return next
        }),
      copy: async (file: LibraryFile, format: ImageLinkFormat = 'url') => {
        if (!(await copyDirectLink(file, format))) return
        setCopiedId(file.id)
        setTimeout(() => setCopiedId((before) => (before === file.id ? null : before)), copiedFor)
      },
      download: async (file: LibraryFile) => {
        if (now.current.downloadingId === file.id) return
        setDownloadingId(file.id)
        await saveFile(file)
        setDownloadingId((before) => (before === file.id ? null : before))
      },
      remove: async (id: string) => {
        const isAgreed = await showConfirmDialog({
          title: t('files.deleteTitle'),
          description: t('files.deleteText'),
          confirmText: t('common.delete'),
          danger: true,
        })
        if (!isAgreed) return
        try {
          await api.files.remove(id)
          toast.success(t('files.deleted'))
          removeShown([id])
        } catch (error) {
          console.error('[FileManager] delete failed:', error)
          toast.error(messageOf(error, t('files.deleteFailed')))
        }
      },
    }),
    [],
  )

  const pageIds = shown.items.map(({ id }) => id)
  const isPageSelected = pageIds.length > 0 && pageIds.every((id) => selectedIds.has(id))

  return {
    query,
    shown,
    load,
    stats,
    reclaimable,
    folders,
    search,
    view,
    grouping,
    collapsed,
    isHost,
    openId,
    isSelecting,
    selectedIds,
    isPageSelected,
    busy,
    copiedId,
    downloadingId,
    onFile,
    setSearch,
    setView,
    setOpenId,
    choose,
    uploadFiles,
    deleteSelected,
    cleanUp,
    loadFolders,
    removeShown,
    selectedHere: pageIds.filter((id) => selectedIds.has(id)).length,
    pages: Math.max(1, Math.ceil(shown.total / query.pageSize)),
    retry: loadPage,
    goTo: (page: number) => choose({ page }),
    chooseCategory: (category: FileManagerCategory) => {
      if (!isHost) setView(category === 'file' ? 'list' : 'grid')
      choose({ category, ...(category === 'myUploads' && { reference: 'all' }) })
    },
    choosePageSize: (pageSize: number) => {
      storePageSize(pageSize)
      choose({ pageSize })
    },
    chooseGrouping: (mode: FileGroupMode) => {
      storeGroupMode(mode)
      setGrouping(mode)
    },
    toggleGroup: (key: string) => {
      const next = new Set(collapsed)
      if (!next.delete(key)) next.add(key)
      storeCollapsedGroups(next)
      setCollapsed(next)
    },
    toggleSelecting: () => {
      setSelecting(!isSelecting)
      setSelectedIds(new Set())
    },
    togglePage: () => {
      const others = [...selectedIds].filter((id) => !pageIds.includes(id))
      setSelectedIds(new Set(isPageSelected ? others : [...others, ...pageIds]))
    },
    clearSelection: () => setSelectedIds(new Set()),
    toggleHost: () => {
      setHost(!isHost)
      setSelecting(false)
      if (!isHost) setView('grid')
      choose(isHost ? {} : { category: 'all' })
    },
    renameShown: (id: string, filename: string) => {
      clearFileListCache()
      setShown((before) => ({
        ...before,
        items: before.items.map((item) => (item.id === id ? { ...item, filename } : item)),
      }))
    },
  }
}
