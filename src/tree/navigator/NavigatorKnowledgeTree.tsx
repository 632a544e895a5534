/*
 * Renders the content tree as one folder level at a time, next to a list of recent notes and a
 * search over titles and levels. TreeHost supplies the loaded nodes, filter and actions;
 * NavigatorView keeps the tab, sort mode and expansion, while useLevel holds the current folder.
 * From these a memo builds two lists of rows, owned and shared, which both the rendering and the
 * keyboard handling use. Opening a folder, by click or key, goes through enterNode, which asks for
 * a password first if the folder is locked.
 */
import clsx from 'clsx'
import { FolderOpen, History, SearchX } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isNodeUnlocked } from '@/api/folderUnlock'
import { formatUpdateTime } from '@/lib/formatDate'
import { useAppValue } from '@/shell/store'
import { EmptyState } from '@/ui/EmptyState'
import { Spinner } from '@/ui/Spinner'
import { TabPanel, Tabs } from '@/ui/Tabs'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { AllNotesEntry } from '../AllNotesEntry'
import {
  countOwnedNotes,
  countRootFolderNotes,
  type KnowledgeTreeNode,
  listNewRows,
  listTreeRows,
  type TreeRowEntry,
} from '../model'
import { NewNodeRow } from '../NewNodeRow'
import { nodeTitle } from '../nodeTitle'
import { TreeHost, type TreeViewProps } from '../TreeHost'
import { LoadError, SharedLoadError } from '../TreeLoadErrors'
import type { TreeRowHandlers } from '../TreeRow'
import { TreeRowList } from '../TreeRowList'
import { TreeScroller } from '../TreeScroller'
import { useCompactToolbar, useFocusRequests, useSearchScope } from '../toolbarHooks'
import { getNavigatorSortMode, readRecentNodes, rememberOpenedNode, setNavigatorSortMode } from '../treePrefs'
import { isFirstLoadPending } from '../treeStore'
import { rowOf, useTreeKeys } from '../useTreeKeys'
import type { TreeVariant } from '../useTreeNodes'
import { useTreePointer } from '../useTreePointer'
import { Breadcrumb } from './Breadcrumb'
import { NavigatorRow } from './NavigatorRow'
import { NavigatorToolbar } from './NavigatorToolbar'
import { type NavigatorNodes, pickRecentNotes, readNavigatorNodes } from './nodes'
import { useLevel, useScrollRestoration } from './useLevel'
import './texts'

/** Pixels for the second line of a row. */
const detailsHeight = 14

/** The content tree one level at a time, with recent documents. */
export function NavigatorKnowledgeTree({ variant = 'mobile' }: { variant?: TreeVariant }) {
  // On desktop the row height is left to TreeHost.
  return <TreeHost variant={variant} rowHeight={variant === 'mobile' ? 44 : undefined} View={NavigatorView} byLevel />
}

function NavigatorView(props: TreeViewProps) {
  const {
    variant,
    className,
    isActive,
    tree,
    visibleNodes,
    unlockedIds,
    filter,
    newNodes,
    newIdsByParent,
    actions,
    rowHeight,
  } = props
  const { t } = useTranslation()
  const mayWriteInSpace = useMayWriteInSpace()
  const root = useRef<HTMLDivElement>(null)
  const scroller = useRef<HTMLDivElement>(null)
  const filterRef = useRef<HTMLInputElement>(null)
  const isCompact = useCompactToolbar(variant, root)
  // The id of the note itself, so it is compared with resourceId and not with a node's id.
  const activeNoteId = useAppValue((state) => state.activeNote?.id)
  const { scope, changeScope } = useSearchScope(filter, actions.setFilter)
  const [tab, setTab] = useState<'browse' | 'recent'>('browse')
  // Kept while another view is shown. Once on, it can be switched off even in a folder with
  // nothing to expand, as canChange then no longer asks for expandable rows.
  const [isExpanded, setExpanded] = useState(false)
  // Passed as a function, so the saved mode is read only when the view mounts.
  const [sort, setSort] = useState(getNavigatorSortMode)

  // Children, search hits and path labels are all taken from this one object, which is rebuilt
  // only when the nodes or the sort mode change.
  const nodes = useMemo(() => readNavigatorNodes(visibleNodes, sort), [visibleNodes, sort])
  const { folder, path, goTo } = useLevel(nodes, unlockedIds, tree.hasLoaded)
  const counts = useMemo(() => countRootFolderNotes(visibleNodes), [visibleNodes])
  // Counted over tree.nodes and not over visibleNodes, which fill the rows, so this number can
  // differ from the sum of the folder counts.
  const ownedCount = useMemo(() => countOwnedNotes(tree.nodes), [tree.nodes])
  const recents = useRecentNodes(tree.nodes, activeNoteId)
  const query = filter.trim()
  // A filter that isn't blank takes precedence over the tabs. The tab is kept meanwhile, so
  // clearing the filter leads back to it.
  const view = query ? 'search' : tab
  const isDesktop = variant === 'desktop'
  // The expansion applies to browsing on desktop only; search hits and recent notes stay flat.
  const isFullyExpanded = isDesktop && isExpanded && view === 'browse'

  const enterNode = useCallback(
    (node: KnowledgeTreeNode) => {
      // The filter has to be cleared as well, or the search view would go on covering the folder.
      const show = () => {
        setTab('browse')
        actions.setFilter('')
        goTo(node.id)
      }
      // For a locked folder nothing changes yet: show is handed over as onUnlocked, and tab,
      // filter and level stay as they are until it is called.
      if (actions.isUnlocked(node)) show()
      else actions.setPasswordRequest({ node, mode: 'unlock', onUnlocked: show })
    },
    [actions, goTo],
  )

  // Taken out one by one so that the memo below depends on these two functions and not on the
  // handlers object around them.
  const { openCreateMenu, openMenuAt } = props.handlers
  const handlers = useMemo((): TreeRowHandlers => {
    // Folders are entered in place, so isBeside matters only for documents.
    const open: TreeRowHandlers['open'] = (node, isBeside) =>
      node.nodeType === 'folder' ? enterNode(node) : actions.open(node, isBeside)
    // Expanding a row means entering it here, hence the same function for toggle.
    return { open, toggle: enterNode, openCreateMenu, openMenuAt }
  }, [actions, enterNode, openCreateMenu, openMenuAt])

  // Shows the folder of a new node, where its name field is.
  const newest = newNodes.at(-1)
  // biome-ignore lint/correctness/useExhaustiveDependencies: only once for each new node
  useEffect(() => {
    // The effect depends on the id alone. Typing a name or a change of isSaving therefore doesn't
    // pull the user back to a folder that they have left.
    if (!newest || newest.isSaving) return
    setTab('browse')
    goTo(newest.parentId)
  }, [newest?.id])

  const folderId = folder?.id ?? null
  // The first list is the main one of every view. The second is filled only when browsing the
  // root, where shared branches get a section of their own.
  const [owned, shared] = useMemo(() => {
    const rows = (listed: readonly KnowledgeTreeNode[]) =>
      listRows(nodes, listed, isFullyExpanded ? unlockedIds : undefined)
    if (view === 'search') return [rows(nodes.search(query)), []]
    if (view === 'recent') return [rows(pickRecentNotes(visibleNodes, recents)), []]
    const children = nodes.children.get(folderId) ?? []
    // Inside a folder its children stay together, shared or not; only the root level is split by
    // sharedRootId.
    const isOwn = (node: KnowledgeTreeNode) => folderId !== null || !node.sharedRootId
    const own = rows(children.filter(isOwn))
    // Name fields come before the existing nodes, and only those for the current folder are
    // listed.
    return [[...listNewRows(folderId, newIdsByParent), ...own], rows(children.filter((node) => !isOwn(node)))]
  }, [nodes, visibleNodes, recents, view, query, folderId, newIdsByParent, isFullyExpanded, unlockedIds])

  // Replaces open and toggle, so that keys enter folders in the same way as clicks, including the
  // password request.
  const keyActions = useMemo(() => ({ ...actions, open: handlers.open, toggle: handlers.toggle }), [actions, handlers])
  const keys = useTreeKeys({ scroller, owned, shared, activeNoteId, actions: keyActions })
  const pointer = useTreePointer({ visibleNodes, unlockedFolderIds: unlockedIds, actions, openMenuAt })
  // The key names the place whose scroll position is meant, such as "browse null" for the root or
  // "search plan" for a query, so positions of different folders and queries don't mix.
  const scrollProps = useScrollRestoration(scroller, `${view} ${view === 'browse' ? folderId : query}`, folder)
  useFocusRequests(isActive, filterRef, actions.setFilter)

  // Left arrow on a row of the first level goes to the parent folder. The result tells onKeyDown
  // whether the key is used up; only on false does it reach the general tree keys.
  const goUpByKey = (event: KeyboardEvent) => {
    // With expanded branches there are deeper rows too. For these the key keeps its general
    // meaning.
    const isFirstLevel = rowOf(event.target)?.getAttribute('aria-level') === '1'
    if (event.key !== 'ArrowLeft' || !folder || view !== 'browse' || !isFirstLevel) return false
    event.preventDefault()
    // From A / B this gives the id of A, from A alone null, the root.
    goTo(path.at(-2)?.id ?? null)
    return true
  }

  // Hits and recent notes come from different folders, so their rows need the path. When browsing,
  // the breadcrumb shows it already.
  const hasPath = view !== 'browse'
  const hasDetails = hasPath || !isDesktop
  // Passed to the list and to each row, as both must agree on it. A rowHeight of 44 becomes 58
  // with the second line, while browsing on desktop keeps the plain height.
  const height = rowHeight + (hasDetails ? detailsHeight : 0)
  const rows = (entries: readonly TreeRowEntry[], label: string) => (
    <TreeRowList
      label={label}
      entries={entries}
      rowHeight={height}
      scroller={scroller}
      tabStop={keys.tabStop}
      newRow={({ newId }) => {
        // Without an entry for the id, for example after it was removed, no name field is
        // rendered.
        const entry = newNodes.find(({ id }) => id === newId)
        return (
          entry && (
            <div
              key={newId}
              data-mobile-knowledge-tree-inline-create
              style={{ minHeight: height }}
              className="flex flex-col justify-center"
            >
              <NewNodeRow entry={entry} level={0} isWithoutChevron variant={variant} actions={actions} />
            </div>
          )
        )
      }}
      row={({ node, level, hasChildren }) => {
        const isUnlocked = isNodeUnlocked(node, unlockedIds)
        // Note counts stand only on the top rows of the space's root. A locked folder gets none,
        // and neither do shared folders or notes, for which the counts have no entry.
        const isRoot = view === 'browse' && folderId === null && level === 0
        return (
          <NavigatorRow
            key={node.id}
            node={node}
            variant={variant}
            height={height}
            level={level}
            hasChildren={hasChildren}
            isActive={node.resourceType === 'note' && node.resourceId === activeNoteId}
            isTabStop={node.id === keys.tabStop}
            count={isRoot && isUnlocked ? counts.get(node.id) : undefined}
            details={
              hasDetails
                ? [hasPath && nodes.getNodePathLabel(node), formatUpdateTime(node.updatedAt)]
                    .filter(Boolean)
                    .join(' · ')
                : undefined
            }
            handlers={handlers}
          />
        )
      }}
    />
  )
  return (
    <div
      ref={root}
      data-sorna-mobile-knowledge-tree={isDesktop ? undefined : 'flat-navigation'}
      data-sorna-desktop-knowledge-tree={isDesktop ? 'quick-navigation' : undefined}
      data-knowledge-tree-compact-toolbar={isCompact}
      data-sidebar-surface-active={isActive}
      className={clsx('relative flex min-h-60 flex-1 flex-col', className)}
    >
      <Tabs
        value={view}
        onValueChange={(next) => {
          // 'search' is a view but not a tab, so it must not get into the tab state. Clearing the
          // filter afterwards is what makes the chosen tab visible during a search.
          if (next !== 'search') setTab(next)
          actions.setFilter('')
        }}
        label={t('navigator.tabs')}
        tabs={[
          { value: 'recent', label: t('navigator.recent') },
          { value: 'browse', label: t('navigator.browse') },
        ]}
        className={clsx('flex-1', !isDesktop && '[&_[role=tab]]:h-11 [&_[role=tab]]:text-lg')}
      >
        <TabPanel value={view} className="flex flex-col pt-2">
          <NavigatorToolbar
            isCompact={isCompact}
            filter={filter}
            filterRef={filterRef}
            onFilter={actions.setFilter}
            scope={scope}
            onScope={changeScope}
            sort={tab === 'browse' ? sort : undefined}
            onSort={(mode) => {
              // Both calls are needed: the saved mode is read only on mount, and the state is what
              // sorts the rows again now.
              setNavigatorSortMode(mode)
              setSort(mode)
            }}
            expansion={
              isDesktop && tab === 'browse'
                ? {
                    isExpanded,
                    canChange: !query && (isExpanded || owned.some((entry) => entry.node && entry.hasChildren)),
                    toggle: () => setExpanded(!isExpanded),
                  }
                : undefined
            }
            folder={tab === 'browse' ? folder : undefined}
            onCreate={(anchor) =>
              tab === 'browse' && folder ? openCreateMenu(folder, anchor) : props.onCreateAtRoot(anchor)
            }
          />
          {view === 'browse' && path.length > 0 && <Breadcrumb path={path} goTo={goTo} />}
          <TreeScroller
            variant={variant}
            ref={scroller}
            {...scrollProps}
            {...keys.handlers}
            onKeyDown={(event) => goUpByKey(event) || keys.handlers.onKeyDown(event)}
            {...pointer.handlers}
          >
            {tree.error && <LoadError error={tree.error} loading={tree.isLoading} />}
            {view === 'search' && (
              <Section view="search" title={t('navigator.results', { count: owned.length })}>
                {owned.length > 0 ? (
                  rows(owned, t('navigator.results', { count: owned.length }))
                ) : (
                  <Empty icon={<SearchX />} title={t('navigator.noResults')} hint={t('navigator.noResultsHint')} />
                )}
              </Section>
            )}
            {view === 'recent' && (
              <Section view="recent" title={t('navigator.recentTitle')} hint={t('navigator.recentHint')}>
                {owned.length > 0
                  ? rows(owned, t('navigator.recentTitle'))
                  : !isFirstLoadPending(tree) && (
                      <Empty icon={<History />} title={t('navigator.noRecent')} hint={t('navigator.noRecentHint')} />
                    )}
              </Section>
            )}
            {view === 'browse' && (
              <>
                {!folder && <AllNotesSection variant={variant} />}
                {folder
                  ? rows(owned, nodeTitle(folder))
                  : owned.length > 0 && (
                      <Section name="owned" title={t('tree.currentSpace')} count={isDesktop ? ownedCount : undefined}>
                        {rows(owned, t('tree.currentSpace'))}
                      </Section>
                    )}
                {shared.length > 0 && (
                  <Section name="shared" title={t('tree.sharedWithMe')}>
                    {rows(shared, t('tree.sharedWithMe'))}
                  </Section>
                )}
                {owned.length + shared.length === 0 && !tree.error && !isFirstLoadPending(tree) && (
                  <Empty
                    icon={<FolderOpen />}
                    title={t(folder ? 'navigator.emptyFolder' : 'navigator.empty')}
                    hint={
                      (folder ? folder.access.capabilities.canCreate : mayWriteInSpace) &&
                      t(folder ? 'navigator.emptyFolderHint' : 'navigator.emptyHint')
                    }
                  />
                )}
              </>
            )}
            {isFirstLoadPending(tree) && (
              <div className="grid place-items-center py-10 text-tertiary">
                <Spinner label={t('common.loading')} className="size-5" />
              </div>
            )}
            <SharedLoadError tree={tree} />
          </TreeScroller>
        </TabPanel>
      </Tabs>
      {props.children}
    </div>
  )
}

/** Without `unlockedFolderIds`, rows for the `listed` nodes only. Otherwise also for all unlocked nodes below them. */
function listRows(
  nodes: NavigatorNodes,
  listed: readonly KnowledgeTreeNode[],
  unlockedFolderIds: ReadonlySet<string> | undefined,
): TreeRowEntry[] {
  if (unlockedFolderIds) {
    // Descends only where isNodeUnlocked holds. A locked folder keeps its own row, but nothing
    // below it is listed.
    const rows = listTreeRows(listed, nodes.children, (node) => isNodeUnlocked(node, unlockedFolderIds))
    // Rows count as collapsed for the keyboard: the key that expands a row goes into the folder instead.
    return rows.map((row) => (row.node ? { ...row, isExpanded: false } : row))
  }
  // childCount also covers children that the client hides; the map covers those known here. Either
  // is enough.
  const hasChildren = (node: KnowledgeTreeNode) => node.childCount > 0 || nodes.children.has(node.id)
  // Level 0 even for hits from deep folders, since these lists are flat.
  return listed.map((node) => ({ node, level: 0, hasChildren: hasChildren(node), isExpanded: false }))
}

/**
 * Returns the remembered entries and records the active note as opened.
 */
function useRecentNodes(nodes: readonly KnowledgeTreeNode[], activeNoteId: string | undefined) {
  const [entries, setEntries] = useState(readRecentNodes)
  // The entries use node ids, so the active note's id is translated first. While the note isn't in
  // the list, as before the first load, this is undefined and nothing is recorded; the effect runs
  // again once the node turns up.
  const openId = useMemo(
    () => nodes.find(({ resourceType, resourceId }) => resourceType === 'note' && resourceId === activeNoteId)?.id,
    [nodes, activeNoteId],
  )

  useEffect(() => {
    // Must come before the reload below, or the entries would lack the note that was just opened.
    if (openId) rememberOpenedNode(openId)
    const reloadEntries = () => setEntries(readRecentNodes())
    reloadEntries()
    // Browsers send this event only to other windows of the same origin, so it brings in notes
    // opened there. Changes of this window come from the direct reload above.
    window.addEventListener('storage', reloadEntries)
    return () => window.removeEventListener('storage', reloadEntries)
  }, [openId])

  return entries
}

/**
 * name marks the two sections for browsing, view those for search and recent notes. Both only end
 * up in data attributes, which React leaves out when undefined.
 */
interface SectionProps {
  name?: 'owned' | 'shared'
  view?: 'search' | 'recent'
  title: string
  hint?: string
  /**
   * undefined hides the number, while 0 is shown.
   */
  count?: number
  children: ReactNode
}

function Section({ name, view, title, hint, count, children }: SectionProps) {
  const { t } = useTranslation()
  return (
    <section data-mobile-knowledge-tree-section={name} data-mobile-knowledge-tree-view={view} className="pb-2">
      <div className="ui-caption flex min-h-6 items-center gap-2 pr-1 pl-2">
        <span className="flex-1">{title}</span>
        {count !== undefined && (
          <small
            role="img"
            data-mobile-knowledge-tree-notebook-count
            aria-label={t('tree.countInSpace', { count })}
            className="px-1 font-normal text-quaternary text-xs tabular-nums"
          >
            {count}
          </small>
        )}
      </div>
      {hint && <p className="px-2 pb-1 text-quaternary text-xs">{hint}</p>}
      {children}
    </section>
  )
}

/**
 * hint is a ReactNode rather than a string because the caller passes false when the user may not
 * create anything in the place shown.
 */
function Empty({ icon, title, hint }: { icon: ReactNode; title: string; hint: ReactNode }) {
  return <EmptyState icon={icon} title={title} description={hint} className="px-2" />
}

/**
 * The mobile sizes reach into the entry by selectors, so they work only as long as AllNotesEntry
 * renders a button as its outermost element.
 */
function AllNotesSection({ variant }: { variant: TreeVariant }) {
  return (
    <div className={clsx('pb-1', variant === 'mobile' && '[&>button]:h-11 [&>button]:text-lg [&_svg]:mx-1')}>
      <AllNotesEntry variant={variant} compact={false} />
    </div>
  )
}
