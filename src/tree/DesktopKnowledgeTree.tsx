/*
 * Renders the tree as two lists of rows, one for the current space and one for shared folders.
 * Visible nodes are filtered by title, grouped by parent and flattened into rows according to
 * which folders are open and unlocked. Those same row lists feed both the rendering and the
 * keyboard handling, so the two agree on the order. Pointer and key handlers sit on the scroller
 * instead of on single rows. Two local hooks adjust the scroll position, one for the open note and
 * one for the filter.
 */
import clsx from 'clsx'
import { FolderPlus, SearchX } from 'lucide-react'
import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { isNodeUnlocked } from '@/api/folderUnlock'
import { useAppValue } from '@/shell/store'
import { EmptyState } from '@/ui/EmptyState'
import { Spinner } from '@/ui/Spinner'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import {
  countOwnedNotes,
  countRootFolderNotes,
  filterTreeByTitle,
  getNodeAncestors,
  groupTreeChildren,
  isMovable,
  type KnowledgeTreeNode,
  listNewRows,
  listTreeRows,
  type TreeRowEntry,
} from './model'
import { NewNodeRow } from './NewNodeRow'
import type { TreeViewProps } from './TreeHost'
import { LoadError, SharedLoadError } from './TreeLoadErrors'
import { TreeRow } from './TreeRow'
import { TreeRowList } from './TreeRowList'
import { TreeScroller } from './TreeScroller'
import { TreeToolbar } from './TreeToolbar'
import { useCompactToolbar, useFocusRequests, useSearchScope } from './toolbarHooks'
import { isFirstLoadPending, treeStore } from './treeStore'
import { useTreeKeys } from './useTreeKeys'
import { useTreePointer } from './useTreePointer'

/** The current space and shared folders as an outline. */
export function DesktopKnowledgeTree(props: TreeViewProps) {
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
    handlers,
    rowHeight,
  } = props
  const { t } = useTranslation()
  const root = useRef<HTMLDivElement>(null)
  const scroller = useRef<HTMLDivElement>(null)
  const filterRef = useRef<HTMLInputElement>(null)
  const isCompact = useCompactToolbar(variant, root)
  const activeNoteId = useAppValue((state) => state.activeNote?.id)
  const { scope, changeScope } = useSearchScope(filter, actions.setFilter)

  const isFiltering = filter.trim() !== ''
  // Counted before filtering, so the numbers beside the folders don't change while the user types.
  const counts = useMemo(() => countRootFolderNotes(visibleNodes), [visibleNodes])
  const ownedCount = useMemo(() => countOwnedNotes(tree.nodes), [tree.nodes])
  const children = useMemo(() => groupTreeChildren(filterTreeByTitle(visibleNodes, filter)), [visibleNodes, filter])
  // Only folders that have children after filtering count here; empty ones have nothing to expand.
  const folders = useMemo(
    () => visibleNodes.filter(({ id, nodeType }) => nodeType === 'folder' && children.has(id)),
    [visibleNodes, children],
  )

  // One open folder is enough. With 1 of 5 open, the button collapses all five, and the next click
  // expands them.
  const isAllExpanded = !isFiltering && folders.some(({ id }) => tree.expanded.has(id))

  const [owned, shared] = useMemo(() => {
    const roots = children.get(null) ?? []
    // A filter opens each folder so that matches inside can be seen, whatever the user has
    // expanded. A locked folder stays closed in both cases.
    const isOpen = (node: KnowledgeTreeNode) =>
      (isFiltering || tree.expanded.has(node.id)) && isNodeUnlocked(node, unlockedIds)
    const listRows = (isShared: boolean) =>
      listTreeRows(
        roots.filter(({ sharedRootId }) => !!sharedRootId === isShared),
        children,
        isOpen,
        newIdsByParent,
      )
    const rows = listRows(false)
    // Fields for new nodes at the root come after the existing rows and only in the owned section.
    // They also make that section appear in an otherwise empty tree.
    return [[...rows, ...listNewRows(null, newIdsByParent)], listRows(true)]
  }, [children, isFiltering, tree.expanded, unlockedIds, newIdsByParent])

  const keys = useTreeKeys({ scroller, owned, shared, activeNoteId, actions })
  const pointer = useTreePointer({
    visibleNodes,
    unlockedFolderIds: unlockedIds,
    actions,
    openMenuAt: handlers.openMenuAt,
  })
  // Turned off while filtering, because the active note may have no row then. Turning it on again
  // runs the effect, which catches up on a note opened meanwhile.
  useScrollToActiveNote(variant === 'desktop' && isActive && !isFiltering, tree.nodes, activeNoteId, keys.scrollTo)
  useFilterScroll(scroller, filter.trim())
  useFocusRequests(isActive, filterRef, actions.setFilter)

  // On a coarse pointer, dragging is off for all rows, movable or not.
  const canDrag = !pointer.isCoarse
  const renderSection = (entries: readonly TreeRowEntry[], name: 'owned' | 'shared') => {
    const label = t(name === 'owned' ? 'tree.currentSpace' : 'tree.sharedWithMe')
    return (
      <div data-knowledge-tree-section={name} className="pb-2">
        <div className="ui-caption flex h-6 items-center pr-1 pl-2">
          <span className="flex-1">{label}</span>
          {name === 'owned' && variant === 'desktop' && (
            <small
              role="img"
              data-knowledge-tree-first-level-note-count
              aria-label={t('tree.countInSpace', { count: ownedCount })}
              className="px-1 font-normal text-quaternary text-xs tabular-nums"
            >
              {ownedCount}
            </small>
          )}
        </div>
        <TreeRowList
          label={label}
          entries={entries}
          rowHeight={rowHeight}
          scroller={scroller}
          tabStop={keys.tabStop}
          newRow={({ newId, level }) => {
            // The row list only knows the id of a new node; its title and state are looked up
            // here. Nothing is rendered if the entry is already gone.
            const entry = newNodes.find(({ id }) => id === newId)
            return entry && <NewNodeRow key={newId} entry={entry} level={level} variant={variant} actions={actions} />
          }}
          row={({ node, ...rowProps }) => {
            // Also decides about the count: it is shown only for unlocked nodes at the top level,
            // so a locked folder doesn't reveal how many notes it holds.
            const isUnlocked = isNodeUnlocked(node, unlockedIds)
            return (
              <TreeRow
                key={node.id}
                {...rowProps}
                node={node}
                variant={variant}
                handlers={handlers}
                isActive={node.resourceType === 'note' && node.resourceId === activeNoteId}
                isUnlocked={isUnlocked}
                isTabStop={node.id === keys.tabStop}
                isDraggable={canDrag && isMovable(node)}
                count={isUnlocked && rowProps.level === 0 ? counts.get(node.id) : undefined}
              />
            )
          }}
        />
      </div>
    )
  }
  // The content has three states: the spinner of the first load, the empty hint, and the sections.
  // The hint is left out after a load error, since an empty list then doesn't mean an empty space.
  // Rows that are already there stay visible below an error.
  return (
    <div
      ref={root}
      data-sorna-knowledge-tree="embedded"
      data-knowledge-tree-variant={variant}
      data-knowledge-tree-compact-toolbar={isCompact}
      data-sidebar-surface-active={isActive}
      className={clsx('relative flex min-h-60 flex-1 flex-col', className)}
    >
      <TreeToolbar
        variant={variant}
        isCompact={isCompact}
        filter={filter}
        filterRef={filterRef}
        onFilter={actions.setFilter}
        scope={scope}
        onScope={changeScope}
        isAllExpanded={isAllExpanded}
        canToggleAll={!isFiltering && folders.length > 0}
        onToggleAll={() => actions.setExpanded(folders, !isAllExpanded)}
        onCreate={props.onCreateAtRoot}
      />
      <TreeScroller variant={variant} ref={scroller} {...keys.handlers} {...pointer.handlers}>
        {tree.error && <LoadError error={tree.error} loading={tree.isLoading} />}
        {/* While the user types the name of a new node, no spinner replaces the field. */}
        {newNodes.length === 0 && isFirstLoadPending(tree) ? (
          <div className="grid place-items-center py-10 text-tertiary">
            <Spinner label={t('common.loading')} className="size-5" />
          </div>
        ) : owned.length === 0 && shared.length === 0 && !tree.sharedError ? (
          !tree.error && <EmptyTree isFiltering={isFiltering} />
        ) : (
          <>
            {owned.length > 0 && renderSection(owned, 'owned')}
            {shared.length > 0 && renderSection(shared, 'shared')}
          </>
        )}
        <SharedLoadError tree={tree} />
      </TreeScroller>
      {props.children}
    </div>
  )
}

function EmptyTree({ isFiltering }: { isFiltering: boolean }) {
  const { t } = useTranslation()
  // Users who may not write in this space get no hint about creating content.
  const mayWrite = useMayWriteInSpace()
  if (isFiltering) return <EmptyState icon={<SearchX />} title={t('tree.empty.filtered')} className="px-2" />
  return (
    <EmptyState
      icon={<FolderPlus />}
      title={t('tree.empty.title')}
      description={mayWrite && t('tree.empty.hint')}
      className="px-2"
    />
  )
}

/** Scrolls when another note is opened or the open one is moved, but not before the filter is cleared. */
function useScrollToActiveNote(
  isEnabled: boolean,
  nodes: readonly KnowledgeTreeNode[],
  activeNoteId: string | undefined,
  scrollTo: (id: string) => void,
): void {
  // Holds the node last scrolled to with its parent at that time. A different parent means that
  // the note was moved, so it is revealed again.
  const revealed = useRef<Pick<KnowledgeTreeNode, 'id' | 'parentId'>>(null)
  useEffect(() => {
    // Forgetting the node when no note is open lets the same note be revealed when it is opened
    // again.
    if (!activeNoteId) revealed.current = null
    // Returns without recording the note, so the scroll is still due once the hook is enabled.
    if (!isEnabled || !activeNoteId) return
    const node = nodes.find((entry) => entry.resourceType === 'note' && entry.resourceId === activeNoteId)
    const last = revealed.current
    // The node may be missing while the tree loads. The effect runs again when the nodes change.
    if (!node || (last?.id === node.id && last.parentId === node.parentId)) return
    revealed.current = node
    // Read straight from the store, not as a dependency. Otherwise the effect would run again each
    // time the user folds or unfolds something.
    const { expanded } = treeStore.get()
    const ancestorIds = getNodeAncestors(node, nodes).map(({ id }) => id)
    // Opens the folders above the note, since a row inside a closed folder doesn't exist. Folders
    // that are already open stay open.
    if (ancestorIds.some((id) => !expanded.has(id))) treeStore.setExpanded(new Set([...expanded, ...ancestorIds]))
    // Two frames give React time to render the rows of folders opened just now before the scroll
    // looks for one.
    requestAnimationFrame(() => requestAnimationFrame(() => scrollTo(node.id)))
  }, [isEnabled, nodes, activeNoteId, scrollTo])
}

/** Filter results start at the top. Clearing the filter restores the scroll position. */
function useFilterScroll(scroller: RefObject<HTMLDivElement | null>, query: string): void {
  const previous = useRef({ query: '', top: 0 })
  // A layout effect runs before the browser paints, so the rows don't flash at the wrong position.
  useLayoutEffect(() => {
    const box = scroller.current
    const last = previous.current
    if (!box || last.query === query) return
    // The rows are rendered by now, so the position is valid.
    const top = last.query ? last.top : box.scrollTop
    previous.current = { query, top }
    box.scrollTop = query ? 0 : top
  }, [scroller, query])
}
