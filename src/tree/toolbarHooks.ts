import { type RefObject, useCallback, useEffect, useState } from 'react'
import { on } from '@/lib/events'
import { getDesktopBridge } from '@/platform/desktopBridge'
import { isNativeApp } from '@/platform/nativeApp'
import { useAppActions, useAppSnapshot, useAppValue } from '@/shell/store'
import type { SearchScope } from '@/ui/SearchScopeSwitch'
import type { TreeVariant } from './useTreeNodes'

const minFullToolbarWidth = 280

/** Browsers and phones always have the compact toolbar, the desktop program only while its tree is narrow. */
export function useCompactToolbar(variant: TreeVariant, root: RefObject<HTMLElement | null>): boolean {
  const [isBrowser] = useState(() => !isNativeApp() && getDesktopBridge()?.isDesktop !== true)
  const [isNarrow, setNarrow] = useState(false)
  const dependsOnWidth = variant === 'desktop' && !isBrowser
  useEffect(() => {
    if (!dependsOnWidth || !root.current) return
    const resizeObserver = new ResizeObserver(([entry]) => {
      const width = entry?.contentRect.width ?? 0
      setNarrow(width > 0 && width < minFullToolbarWidth)
    })
    resizeObserver.observe(root.current)
    return () => resizeObserver.disconnect()
  }, [dependsOnWidth, root])

  return !dependsOnWidth || isNarrow
}

/** Switches between filtering the tree and searching the notes' text, and keeps the query. */
export function useSearchScope(filter: string, setFilter: (text: string) => void) {
  const actions = useAppActions()
  const getState = useAppSnapshot()
  const { isSearching, hasNotebook } = useAppValue(({ viewMode, selectedNotebookId }) => ({
    isSearching: viewMode === 'search',
    hasNotebook: selectedNotebookId !== null,
  }))
  /** With the current scope, only shows the results, which the phone's drawer may cover. */
  const changeScope = (scope: SearchScope) => {
    if (scope === 'content') {
      // Moves the query to the search, and clears the tree's filter until the scope changes back.
      if (!isSearching) actions.setSearchQuery(filter.trim())
      setFilter('')
      actions.setViewMode('search')
      actions.setMobileSidebar(false)
      actions.setMobileView('list')
    } else if (isSearching) {
      setFilter(getState().searchQuery)
      actions.setSearchQuery('')
      actions.setViewMode(hasNotebook ? 'notebook' : 'all')
    }
  }

  return { scope: isSearching ? ('content' as const) : ('tree' as const), changeScope }
}

/** Handles `sorna:focus-knowledge-tree` in the visible tree. */
export function useFocusRequests(
  isActive: boolean,
  filterRef: RefObject<HTMLInputElement | null>,
  setFilter: (text: string) => void,
): void {
  const onFocusRequest = useCallback(
    (request?: { query: string }) => {
      if (typeof request?.query === 'string') setFilter(request.query)
      requestAnimationFrame(() => filterRef.current?.focus())
    },
    [filterRef, setFilter],
  )

  useEffect(() => {
    if (!isActive) return
    return on('sorna:focus-knowledge-tree', onFocusRequest)
  }, [isActive, onFocusRequest])
}
