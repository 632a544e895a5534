/*
 * Keeps the list of shares that the current filters select, and runs actions on single links. The
 * filters drive the loading: a change gives `load` a new identity, and its effect then fetches the
 * list again, so code that wants another page only sets the filters. Typed search text joins them
 * after a pause. Requests may overlap, because one tracker decides which of them is the latest,
 * and older ones no longer touch the state.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { api } from '@/api'
import type { ListedShareStatus, ManagedNoteShare, ShareManagementQuery, SharePermission } from '@/api/routes/sharing'
import { t } from '@/i18n'
import { messageOf, statusOf } from '@/lib/errors'
import { announce, on } from '@/lib/events'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { changeLink, type ShareAction } from './changeLink'
import { normalizeShareManagementList, SHARE_MANAGEMENT_PAGE_SIZE, type ShareManagementList } from './records'
import './texts'

interface ShareFilters {
  /** The search text, updated when typing pauses. */
  q: string
  status: ListedShareStatus | 'all'
  permission: SharePermission | 'all'
  password: 'all' | 'yes' | 'no'
  sort: NonNullable<ShareManagementQuery['sort']>
  order: 'asc' | 'desc'
  page: number
}

export type ShareManagement = ReturnType<typeof useShareManagement>

const defaultFilters: ShareFilters = {
  q: '',
  status: 'all',
  permission: 'all',
  password: 'all',
  sort: 'updatedAt',
  order: 'desc',
  page: 1,
}

const searchDelay = 250

export function useShareManagement() {
  const [filters, setFilters] = useState(defaultFilters)
  const [search, setSearch] = useState('')
  const [list, setList] = useState<ShareManagementList | null>(null)
  const [busy, setBusy] = useState<'loading' | 'refreshing' | null>('loading')
  const [error, setError] = useState('')
  // Passed as an initializer, so React calls it on mount and `beginRequest` stays the same
  // function for the life of the hook.
  const [beginRequest] = useState(trackLatestRequest)
  // At least 1, also while nothing is loaded or the list is empty.
  const pages = Math.max(1, Math.ceil((list?.total ?? 0) / SHARE_MANAGEMENT_PAGE_SIZE))

  const load = useCallback(
    async (kind: 'loading' | 'refreshing') => {
      const isLatest = beginRequest()
      setBusy(kind)
      setError('')
      const { q, status, permission, password, sort, order, page } = filters
      try {
        // Filters at "all" and an empty search are left out. The password filter is compared with
        // "all" and not tested for truth, so "no" is still sent, as `hasPassword: false`.
        const answer = await api.getShareManagement({
          ...(q && { q }),
          ...(status !== 'all' && { status }),
          ...(permission !== 'all' && { permission }),
          ...(password !== 'all' && { hasPassword: password === 'yes' }),
          sort,
          order,
          page,
          pageSize: SHARE_MANAGEMENT_PAGE_SIZE,
        })
        if (!isLatest()) return
        const next = normalizeShareManagementList(answer, page, SHARE_MANAGEMENT_PAGE_SIZE)
        setList(next)
        const last = Math.max(1, Math.ceil(next.total / SHARE_MANAGEMENT_PAGE_SIZE))
        // The list may have shrunk: if page 3 was requested and only two pages are left, this
        // moves the filters to page 2, which loads again.
        if (page > last) setFilters((before) => ({ ...before, page: last }))
      } catch (error) {
        if (isLatest()) setError(messageOf(error, t('shareManagement.loadFailed')))
      }
      // An outdated request must not end the busy state of the newer one.
      if (isLatest()) setBusy(null)
    },
    [beginRequest, filters],
  )

  useEffect(() => {
    void load('loading')
    // Begins a request without sending one, so that an answer still on its way counts as outdated
    // after a filter change or unmounting.
    return () => void beginRequest()
  }, [load, beginRequest])

  const isFirstRender = useRef(true)
  useEffect(() => {
    // Without this, the timer would also run after mounting, and would send a user who turns the
    // page within the first 250 ms back to page 1.
    if (isFirstRender.current) {
      isFirstRender.current = false
      return
    }
    const timer = setTimeout(() => {
      const q = search.trim()
      // Returning the same object avoids a reload when the trimmed text is unchanged, for example
      // after typing only a space.
      setFilters((before) => (before.q === q && before.page === 1 ? before : { ...before, q, page: 1 }))
    }, searchDelay)
    return () => clearTimeout(timer)
  }, [search])

  const refresh = useCallback(() => load('refreshing'), [load])
  useEffect(
    () =>
      on('sorna:workspace-changed', () => {
        // Changing the page loads it.
        if (filters.page === 1) void refresh()
        else setFilters((before) => ({ ...before, page: 1 }))
      }),
    [refresh, filters.page],
  )

  // Locking or unlocking folders changes which titles and links are visible.
  useEffect(() => on('sorna:knowledge-tree-password-session-changed', () => void refresh()), [refresh])

  const runAction = async (share: ManagedNoteShare, action: ShareAction) => {
    const { title, description, done } = (
      {
        switch: { title: 'switchOffTitle', description: 'switchOffText', done: 'switchedOff' },
        reset: { title: 'resetTitle', description: 'resetText', done: 'resetDone' },
        rotate: { title: 'rotateTitle', description: 'rotateText', done: 'rotated' },
        delete: { title: 'deleteTitle', description: 'deleteText', done: 'deleted' },
      } as const
    )[action]
    // Switching on needs no confirmation. The texts above for `switch` are those for switching
    // off.
    const switchesOn = action === 'switch' && !share.isActive
    const isAgreed =
      switchesOn ||
      (await showConfirmDialog({
        title: t(`shareManagement.${title}`),
        description: t(`shareManagement.${description}`),
        danger: action !== 'reset',
      }))
    if (!isAgreed) return
    try {
      await changeLink(share, action)
      toast.success(t(`shareManagement.${switchesOn ? 'switchedOn' : done}`))
      announce('sorna:note-shares-changed')
      void refresh()
    } catch (error) {
      toast.error(messageOf(error, t('shareManagement.actionFailed')))
      // An error with a status is an answer from the server, so the shown row may be out of date.
      if (statusOf(error)) void refresh()
    }
  }

  return {
    filters,
    // `changes` comes last: `{ status: 'all' }` returns to page 1, while `{ page: 3 }` keeps its
    // 3.
    changeFilters: (changes: Partial<ShareFilters>) => setFilters((before) => ({ ...before, page: 1, ...changes })),
    search,
    setSearch,
    list,
    pages,
    busy,
    error,
    load,
    refresh,
    runAction,
  }
}
