/*
 * Draws one row of the tree: indent, chevron, icon, title, badges and buttons. It keeps no state;
 * what it shows comes from props, and clicks go to the shared handlers together with the node.
 * Being memoized, a row renders again when one of its props changes, so node and handlers should
 * keep their identity between renders. Its inner buttons are taken out of the tab order, leaving
 * the row itself as the one possible tab stop.
 */
import clsx from 'clsx'
import { ChevronRight, Ellipsis, File, FileCode, Folder, Lock, Pin, Plus, Star } from 'lucide-react'
import { type MouseEvent, memo } from 'react'
import { useTranslation } from 'react-i18next'
import { IconText } from '@/ui/IconText'
import { onFirstClick } from '@/ui/onFirstClick'
import { isSharedRoot, type KnowledgeTreeNode } from './model'
import { nodeTitle } from './nodeTitle'
import type { TreeVariant } from './useTreeNodes'

export interface TreeRowHandlers {
  /** `isBeside`: in the split view. */
  open(node: KnowledgeTreeNode, isBeside?: boolean): void
  toggle(node: KnowledgeTreeNode): void
  /**
   * The anchor is the box of the clicked button in window coordinates, from which the create menu
   * works out its place.
   */
  openCreateMenu(node: KnowledgeTreeNode, anchor: DOMRect): void
  openMenuAt(x: number, y: number, node: KnowledgeTreeNode): void
}

interface TreeRowProps {
  node: KnowledgeTreeNode
  /**
   * Counts from 0 for the root, while aria-level counts from 1 and therefore gets level + 1.
   */
  level: number
  /**
   * Without children the row has no aria-expanded, which would announce it as expandable, and a
   * spacer as wide as the chevron keeps the icons aligned.
   */
  hasChildren: boolean
  isExpanded: boolean
  isActive: boolean
  /**
   * A locked folder shows no create button even if the user may create in it.
   */
  isUnlocked: boolean
  /** The row in the tab order; arrow keys lead to the others. */
  isTabStop: boolean
  isDraggable: boolean
  /** Documents below it, for root folders. */
  count?: number
  /**
   * On desktop the buttons are hidden until the with-tools variant applies, and the count then
   * makes way for them. Elsewhere both stay visible.
   */
  variant: TreeVariant
  handlers: TreeRowHandlers
}

/** Minimum width of a row: chevron, icon and some letters. */
const minRowWidth = '120px'
/** A plain button instead of `IconButton`, whose tooltips would slow down scrolling. */
const rowButton = 'ui-icon-button size-[22px] pointer-coarse:size-9 max-md:text-faint'

/**
 * Takes just the two fields it reads, so callers can pass less than a full node.
 */
export function NodeIcon({ node }: { node: Pick<KnowledgeTreeNode, 'nodeType' | 'icon'> }) {
  // A custom icon is used for folders alone; a markdown file or note with an icon still gets the
  // symbol of its type.
  if (node.nodeType === 'folder' && node.icon) {
    return (
      <span aria-hidden className="w-4 shrink-0 text-center">
        <IconText text={node.icon} />
      </span>
    )
  }
  // The lookup has to cover each node type, since a missing one would leave Icon undefined and
  // fail on rendering.
  const Icon = { folder: Folder, markdown: FileCode, note: File }[node.nodeType]
  return <Icon aria-hidden className="mx-px size-3.5 text-faint" />
}

/** One chevron's width per level, limited so that titles stay readable. */
export function indentOf(level: number, variant: TreeVariant): string {
  // Level 3 gives 50 pixels on desktop and 36 elsewhere. The limit applies in deep trees: level 10
  // on desktop would be 162 pixels, but in a list 240 pixels wide it is held at 240 - 120 = 120.
  const fullIndent = variant === 'desktop' ? level * 16 + 2 : level * 12
  return `min(${fullIndent}px, 100% - ${minRowWidth})`
}

/** The tree handles the keyboard, drag and touch events of its rows. */
export const TreeRow = memo(function TreeRow({
  node,
  level,
  hasChildren,
  isExpanded,
  isActive,
  isUnlocked,
  isTabStop,
  isDraggable,
  count,
  variant,
  handlers,
}: TreeRowProps) {
  const { t } = useTranslation()
  // Used for the label, the tooltip and the visible text, so they agree with each other.
  const title = nodeTitle(node)
  // Both are needed: the permission comes from the node, the lock from the folders that are
  // currently open.
  const canCreate = node.access.capabilities.canCreate && isUnlocked
  // currentTarget is the button that has the listener. target could be the icon inside it, whose
  // smaller box would shift the menu. It must be read during the event, as it is cleared
  // afterwards.
  const boxOf = (event: MouseEvent) => event.currentTarget.getBoundingClientRect()
  const badge = 'size-3 text-faint'
  const labelClass = 'shrink-0 rounded-[4px] border px-1 font-normal text-2xs text-tertiary'
  return (
    <div
      role="treeitem"
      aria-label={title}
      aria-level={level + 1}
      aria-expanded={hasChildren ? isExpanded : undefined}
      aria-selected={isActive}
      tabIndex={isTabStop ? 0 : -1}
      data-knowledge-tree-node-id={node.id}
      draggable={isDraggable}
      style={{ paddingLeft: indentOf(level, variant) }}
      className="ui-row ui-host select-none gap-0 pr-1 data-[drop]:bg-accent-muted data-[drop]:outline-1 data-[drop]:outline-accent data-[drop]:-outline-offset-1"
    >
      {hasChildren ? (
        <button
          type="button"
          tabIndex={-1}
          aria-label={t(isExpanded ? 'tree.collapse' : 'tree.expand')}
          onClick={onFirstClick(() => handlers.toggle(node))}
          className="grid h-full w-6 shrink-0 place-items-center text-faint hover:text-primary max-md:w-8"
        >
          <ChevronRight className={clsx('size-3 transition-transform duration-100', isExpanded && 'rotate-90')} />
        </button>
      ) : (
        <span className="w-6 shrink-0 max-md:w-8" />
      )}
      <button
        type="button"
        tabIndex={-1}
        title={title}
        onClick={onFirstClick(({ ctrlKey, metaKey }) => handlers.open(node, ctrlKey || metaKey))}
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 text-left outline-none"
      >
        <NodeIcon node={node} />
        <span className="min-w-0 flex-1 truncate">
          <IconText text={title} />
        </span>
        {!!node.isPasswordProtected && <Lock role="img" aria-label={t('tree.badge.protected')} className={badge} />}
        {!!node.isPinned && <Pin role="img" aria-label={t('tree.badge.pinned')} className={badge} />}
        {!!node.isFavorite && (
          <Star role="img" aria-label={t('tree.badge.favorite')} className="size-3 fill-current text-star" />
        )}
        {isSharedRoot(node) && <span className={labelClass}>{t('tree.badge.shared')}</span>}
        {node.access.source === 'inherited' && <span className={labelClass}>{t('tree.badge.inherited')}</span>}
        {count !== undefined && (
          <small
            data-knowledge-tree-notebook-count
            role="img"
            aria-label={t('tree.countInFolder', { title, count })}
            className={clsx(
              'px-1 font-normal text-quaternary text-xs tabular-nums',
              variant === 'desktop' && 'with-tools:hidden',
            )}
          >
            {count}
          </small>
        )}
      </button>
      <span className={clsx('shrink-0', variant === 'desktop' ? 'hidden with-tools:flex' : 'flex')}>
        {canCreate && (
          <button
            type="button"
            tabIndex={-1}
            title={t('tree.create.button')}
            aria-label={t('tree.create.in', { title })}
            aria-haspopup="menu"
            data-sorna-create-scope="node"
            onClick={(event) => handlers.openCreateMenu(node, boxOf(event))}
            className={rowButton}
          >
            <Plus className="size-3.5" />
          </button>
        )}
        <button
          type="button"
          tabIndex={-1}
          title={t('tree.more')}
          aria-label={t('tree.more')}
          aria-haspopup="menu"
          onClick={(event) => {
            // Opens at the button's lower right corner with a gap of 4 pixels: a button ending at
            // 240 and 128 puts the menu at 240 and 132.
            const { right, bottom } = boxOf(event)
            handlers.openMenuAt(right, bottom + 4, node)
          }}
          className={rowButton}
        >
          <Ellipsis className="size-3.5" />
        </button>
      </span>
    </div>
  )
})
