/*
 * Draws one row of the navigator's list: a tree item whose wide main button opens the node,
 * followed by smaller buttons for its children, for creating below it and for its menu. The row
 * keeps no state. Everything that depends on its place in the list arrives as props, and each
 * click goes back through the shared `handlers` together with the node. The desktop and mobile
 * variants use the same markup and differ in sizes, and in whether the tools are shown constantly
 * or only under the `with-tools` variant.
 */
import clsx from 'clsx'
import { ChevronRight, Ellipsis, ListTree, Lock, Pin, Plus, Star } from 'lucide-react'
import { type MouseEvent, memo } from 'react'
import { useTranslation } from 'react-i18next'
import { IconText } from '@/ui/IconText'
import { isSharedRoot, type KnowledgeTreeNode } from '../model'
import { nodeTitle } from '../nodeTitle'
import { NodeIcon, type TreeRowHandlers } from '../TreeRow'
import type { TreeVariant } from '../useTreeNodes'
import './texts'

interface NavigatorRowProps {
  node: KnowledgeTreeNode
  variant: TreeVariant
  /**
   * Pixels, set as an inline style, so that the row takes exactly the height that the list has
   * given it.
   */
  height: number
  /** Above 0 only if everything is expanded. */
  level: number
  /**
   * Matters only for documents, which then get an extra button that calls `toggle`. Folders show a
   * chevron whether or not they have children.
   */
  hasChildren: boolean
  isActive: boolean
  /**
   * Gives the row tabIndex 0 instead of -1. The buttons inside stay at -1, so Tab stops at the row
   * and not at each of its buttons.
   */
  isTabStop: boolean
  /** Number of documents, for folders of the first level. */
  count?: number
  /** The second line, with path and update time. */
  details?: string
  /** `toggle` opens the node's level. */
  handlers: TreeRowHandlers
}

/**
 * The deepest level that still moves a row to the right. Level 3 is padded by 8 + 3 * 14 = 50
 * pixels, and level 8 and all deeper ones by 120, so that titles keep some width. `aria-level`
 * still reports the real depth.
 */
const maxIndent = 8

/**
 * Memoized, so that a row renders again for its parent only when a prop has changed. That works
 * only while the caller passes the same `handlers` object and the same `node` each time.
 */
export const NavigatorRow = memo(function NavigatorRow({
  node,
  variant,
  height,
  level,
  hasChildren,
  isActive,
  isTabStop,
  count,
  details,
  handlers,
}: NavigatorRowProps) {
  const { t } = useTranslation()
  const title = nodeTitle(node)
  const isFolder = node.nodeType === 'folder'
  const isDesktop = variant === 'desktop'
  // Measures the button that owns the click handler, not the icon inside it that was hit. Call it
  // while the event is being handled, since `currentTarget` is not kept afterwards.
  const boxOf = (event: MouseEvent) => event.currentTarget.getBoundingClientRect()
  // On desktop the badges give way under `with-tools`, the same variant that reveals the create
  // and menu buttons, so both need not fit at once. The star repeats this rule because it has a
  // colour of its own, and the lock stays visible.
  const badgeClass = clsx('size-3.5 text-faint', isDesktop && 'with-tools:hidden')
  // A plain button instead of `IconButton`, whose tooltips would slow down scrolling.
  const button = clsx('ui-icon-button max-md:text-faint', isDesktop ? 'size-[22px] pointer-coarse:size-9' : 'h-10 w-8')
  // The flags of a node are numbers, and `!!` keeps React from printing a 0 for those that are
  // off. `count` is compared with undefined instead, so an empty folder does show its 0.
  // `useScrollRestoration` finds rows by `data-knowledge-tree-node-id`, so the attribute must hold
  // the plain node id. On mobile an empty span as wide as the create button takes its place where
  // creating is not allowed, which keeps the menu buttons of all rows in one column.
  return (
    <div
      role="treeitem"
      aria-label={title}
      aria-level={level + 1}
      aria-selected={isActive}
      tabIndex={isTabStop ? 0 : -1}
      data-knowledge-tree-node-id={node.id}
      data-mobile-knowledge-tree-node-id={node.id}
      data-desktop-knowledge-tree-node-id={isDesktop ? node.id : undefined}
      style={{ height, paddingLeft: 8 + Math.min(level, maxIndent) * 14 }}
      className="ui-row ui-host select-none gap-0 pr-1"
    >
      <button
        type="button"
        tabIndex={-1}
        title={title}
        onClick={(event) => handlers.open(node, event.ctrlKey || event.metaKey)}
        className="flex h-full min-w-0 flex-1 items-center gap-2 text-left outline-none"
      >
        <span className={clsx('grid shrink-0 place-items-center', isDesktop ? 'w-4' : 'w-5 text-xl [&_svg]:size-4')}>
          <NodeIcon node={node} />
        </span>
        <span className="min-w-0 flex-1">
          <span className={clsx('block truncate text-primary', !isDesktop && 'text-lg')}>
            <IconText text={title} />
          </span>
          {details && <span className="block truncate text-tertiary text-xs">{details}</span>}
        </span>
        {!!node.isPasswordProtected && (
          <Lock role="img" aria-label={t('tree.badge.protected')} className="size-3.5 text-faint" />
        )}
        {!isFolder && !!node.isPinned && <Pin role="img" aria-label={t('tree.badge.pinned')} className={badgeClass} />}
        {!isFolder && !!node.isFavorite && (
          <Star
            role="img"
            aria-label={t('tree.badge.favorite')}
            className={clsx('size-3.5 fill-current text-star', isDesktop && 'with-tools:hidden')}
          />
        )}
        {isSharedRoot(node) && (
          <span
            className={clsx(
              'shrink-0 rounded-[4px] border px-1.5 font-medium text-2xs text-tertiary',
              isDesktop && 'with-tools:hidden',
            )}
          >
            {t('tree.badge.shared')}
          </span>
        )}
        {count !== undefined && (
          <small
            data-mobile-knowledge-tree-first-level-note-count
            role="img"
            aria-label={t('tree.countInFolder', { title, count })}
            className={clsx(
              'font-normal text-quaternary tabular-nums',
              isDesktop ? 'text-xs with-tools:hidden' : 'text-base',
            )}
          >
            {count}
          </small>
        )}
        {isFolder && <ChevronRight className={badgeClass} />}
      </button>
      {!isFolder && hasChildren && (
        <button
          type="button"
          tabIndex={-1}
          title={t('navigator.showChildren', { title })}
          aria-label={t('navigator.showChildren', { title })}
          onClick={() => handlers.toggle(node)}
          className={clsx(button, isDesktop && 'with-tools:hidden')}
        >
          <ListTree className="size-4" />
        </button>
      )}
      <span className={clsx('shrink-0', isDesktop ? 'hidden with-tools:flex' : 'ml-1 flex')}>
        {node.access.capabilities.canCreate ? (
          <button
            type="button"
            tabIndex={-1}
            title={t('navigator.createUnder', { title })}
            aria-label={t('navigator.createUnder', { title })}
            aria-haspopup="menu"
            onClick={(event) => handlers.openCreateMenu(node, boxOf(event))}
            className={button}
          >
            <Plus className="size-4" />
          </button>
        ) : (
          !isDesktop && <span className="size-8" />
        )}
        <button
          type="button"
          tabIndex={-1}
          title={t('navigator.more', { title })}
          aria-label={t('navigator.more', { title })}
          aria-haspopup="menu"
          onClick={(event) => {
            // The menu is anchored at the button's lower right corner with a gap of 4 pixels: a
            // button that ends at 300, 40 opens it at 300, 44.
            const { right, bottom } = boxOf(event)
            handlers.openMenuAt(right, bottom + 4, node)
          }}
          className={button}
        >
          <Ellipsis className="size-4" />
        </button>
      </span>
    </div>
  )
})
