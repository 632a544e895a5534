/*
 * Shows a dialog over the tree in which the user picks a new parent for a node. The list of
 * targets is derived from the accessible nodes, either as an indented tree or as a flat list with
 * paths, and leaves out places the node can't go. A click hands the parent's id, or null for the
 * root, to onMove; the caller performs the move and decides when to close. Focus enters the panel
 * on mounting and goes back on unmounting.
 */
import clsx from 'clsx'
import { FolderInput, FolderRoot, X } from 'lucide-react'
import { useEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { captureFocus, returnFocus } from '@/ui/returnFocus'
import { ScrollArea } from '@/ui/ScrollArea'
import { VirtualRows } from '@/ui/VirtualRows'
import {
  collectDescendantIds,
  compareTreeNodes,
  groupTreeChildren,
  type KnowledgeTreeNode,
  listTreeRows,
  type TreeChildren,
} from './model'
import { nodePath, nodeTitle } from './nodeTitle'
import { NodeIcon } from './TreeRow'

interface TreeMovePanelProps {
  node: KnowledgeTreeNode
  /** Nodes that are neither locked nor below a locked folder. */
  accessibleNodes: readonly KnowledgeTreeNode[]
  /**
   * Has to cover the whole tree, including what lies below locked folders, because the descendants
   * of the moved node are read from it.
   */
  childrenByParent: TreeChildren
  rowHeight: number
  /** Lists targets by their path, for views that don't show the whole tree. */
  byPath?: boolean
  onMove(parentId: string | null): void
  onClose(): void
}

const rowClass = 'ui-row disabled:cursor-not-allowed disabled:opacity-50'

/** Moves a node without dragging, for touch and keyboard. */
export function TreeMovePanel({
  node,
  accessibleNodes,
  childrenByParent,
  rowHeight,
  byPath = false,
  onMove,
  onClose,
}: TreeMovePanelProps) {
  const { t } = useTranslation()
  // VirtualRows needs the scrolling element to know which rows are in sight.
  const scroller = useRef<HTMLDivElement>(null)
  const panel = useRef<HTMLDivElement>(null)
  // Recomputed when the nodes change, so a target that gets locked or deleted while the panel is
  // open drops out of the list.
  const targets = useMemo(() => {
    // Moving a node into its own subtree would cut that subtree off from the root, so these ids
    // are excluded below.
    const descendantIds = collectDescendantIds(node.id, childrenByParent)
    const children = groupTreeChildren(accessibleNodes)
    // By path, the nodes are sorted by title and all get level 0. As a tree, the callback returns
    // true for each node, so folders that are collapsed in the sidebar are still listed here.
    const rows = byPath
      ? accessibleNodes.toSorted((a, b) => compareTreeNodes(a, b, 'title-asc')).map((one) => ({ node: one, level: 0 }))
      : listTreeRows(children.get(null) ?? [], children, () => true)
    // Filters and maps in one pass: an empty array removes the row. Levels are kept from the full
    // list, so a target below an excluded row keeps its indent.
    return rows.flatMap(({ node: target, level }) => {
      // A target must allow creating in it and share the node's shared root, so nodes don't cross
      // between the user's own tree and a shared one. A missing shared root and null count as the
      // same.
      const isPossible =
        target &&
        target.id !== node.id &&
        !descendantIds.has(target.id) &&
        target.access.capabilities.canCreate &&
        (target.sharedRootId ?? null) === (node.sharedRootId ?? null)
      return isPossible ? { target, level } : []
    })
  }, [node, accessibleNodes, childrenByParent, byPath])

  useLayer(true, onClose)
  useEffect(() => {
    // Must run before focus() moves into the panel; afterwards the panel itself would be
    // remembered and there would be nothing useful to return to.
    const previousFocus = captureFocus()
    panel.current?.focus()
    return () => returnFocus(previousFocus)
  }, [])
  return (
    <div
      ref={panel}
      role="dialog"
      tabIndex={-1}
      aria-label={t('tree.move.heading', { title: nodeTitle(node) })}
      className="absolute inset-0 z-20 flex animate-fade-in flex-col bg-sidebar-solid"
    >
      <div className="flex h-9 shrink-0 items-center gap-2 border-line border-b pr-2 pl-4">
        <FolderInput className="size-3.5 text-tertiary" />
        <span className="min-w-0 flex-1 truncate font-medium">
          {t('tree.move.heading', { title: nodeTitle(node) })}
        </span>
        <IconButton label={t('tree.move.close')} title="" onClick={onClose}>
          <X />
        </IconButton>
      </div>
      <ScrollArea ref={scroller} className="flex-1 p-2">
        {!node.sharedRootId && (
          <button type="button" disabled={!node.parentId} onClick={() => onMove(null)} className={rowClass}>
            <FolderRoot className="size-3.5 text-faint" />
            {t(byPath ? 'tree.move.rootOfSpace' : 'tree.move.root')}
          </button>
        )}
        {targets.length === 0 && !node.parentId && (
          <p className="px-2 py-6 text-center text-tertiary">{t('tree.move.noTargets')}</p>
        )}
        <VirtualRows
          count={targets.length}
          rowHeight={byPath ? Math.max(44, rowHeight) : rowHeight}
          scroller={scroller}
          row={(index) => {
            // The index comes from count, so the entry exists and the cast merely drops undefined.
            // A target at level 2 is indented by 8 + 2 * 12 = 32 pixels. By path, rows hold two
            // lines and are at least 44 pixels high, which the h-11 class has to match.
            const { target, level } = targets[index] as (typeof targets)[number]
            return (
              <button
                key={target.id}
                type="button"
                onClick={() => onMove(target.id)}
                style={{ paddingLeft: 8 + level * 12 }}
                className={clsx(rowClass, byPath && 'h-11!')}
              >
                <NodeIcon node={target} />
                <span className="min-w-0 flex-1 truncate">
                  {nodeTitle(target)}
                  {byPath && (
                    <span className="block truncate text-quaternary text-xs">{nodePath(target, accessibleNodes)}</span>
                  )}
                </span>
              </button>
            )
          }}
        />
      </ScrollArea>
    </div>
  )
}
