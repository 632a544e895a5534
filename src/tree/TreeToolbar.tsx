/*
 * Renders the controls above a tree in one of two layouts: a wrapping row with a menu of further
 * actions if `isCompact`, otherwise a row of single buttons with the all-notes entry below. Filter
 * text, search scope and the expanded state belong to the caller and change through its callbacks,
 * while the sort mode is read from and written to the tree preferences directly.
 */
import clsx from 'clsx'
import { ChevronsDownUp, ChevronsUpDown, Plus } from 'lucide-react'
import type { RefObject } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '@/ui/IconButton'
import type { SearchScope } from '@/ui/SearchScopeSwitch'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { AllNotesEntry, useHasAllNotesEntry } from './AllNotesEntry'
import { RefreshSpaceButton, TreeFilterBox, TreeMoreMenu, TreeSortMenu } from './TreeControls'
import { setTreeSortMode, useTreeSortMode } from './treePrefs'
import type { TreeVariant } from './useTreeNodes'

interface TreeToolbarProps {
  variant: TreeVariant
  isCompact: boolean
  filter: string
  filterRef: RefObject<HTMLInputElement | null>
  onFilter(text: string): void
  scope: SearchScope
  onScope(scope: SearchScope): void
  isAllExpanded: boolean
  canToggleAll: boolean
  onToggleAll(): void
  /**
   * `anchor` is the button's rectangle, measured at the click, so that the caller can place a menu
   * next to it.
   */
  onCreate(anchor: DOMRect): void
}

export function TreeToolbar(props: TreeToolbarProps) {
  const { variant, isCompact, onToggleAll, isAllExpanded, canToggleAll, filter } = props
  const { t } = useTranslation()
  const sort = useTreeSortMode()
  const hasAllNotes = useHasAllNotesEntry(variant)
  const toggleLabel = t(isAllExpanded ? 'tree.collapseAll' : 'tree.expandAll')
  // Shared by both layouts. The texts come after the spread, so they win over props of the same
  // name.
  const filterBox = (
    <TreeFilterBox
      {...props}
      placeholder={t('tree.filter.placeholder')}
      label={t('tree.filter.label')}
      title={t('tree.filter.tooltip')}
      clearLabel={t('tree.filter.clear')}
    />
  )
  if (isCompact) {
    // With an all-notes entry, the filter box takes a whole line and the entry shares the next one
    // with the buttons. Without it, the box stays beside them.
    return (
      <div className="flex shrink-0 flex-wrap items-center gap-x-0.5 gap-y-1 px-2 pb-1">
        <div className={clsx('flex min-w-0', hasAllNotes ? 'basis-full' : 'flex-1')}>{filterBox}</div>
        <div data-knowledge-tree-all-notes-host="mobile-toolbar" className="min-w-0 flex-1 empty:hidden">
          <AllNotesEntry variant={variant} compact />
        </div>
        <NewRootButton onCreate={props.onCreate} />
        <TreeMoreMenu
          label={t('tree.moreActions')}
          sort={sort}
          onSort={setTreeSortMode}
          toggle={{ label: toggleLabel, disabled: !canToggleAll, run: onToggleAll }}
        />
      </div>
    )
  }
  // While the trimmed filter isn't empty, the toggle's tooltip is about expanding during
  // filtering. A filter of only spaces counts as none.
  return (
    <div className="flex shrink-0 flex-col gap-1 px-2 pb-1">
      <div className="flex items-center gap-0.5">
        {filterBox}
        <TreeSortMenu
          sort={sort}
          onSort={setTreeSortMode}
          isHighlighted={sort !== 'manual'}
          label={t('tree.sort.currentLabel', { mode: t(`tree.sort.${sort}`) })}
        />
        <IconButton
          label={toggleLabel}
          title={filter.trim() ? t('tree.expandWhileFiltering') : toggleLabel}
          disabled={!canToggleAll}
          onClick={onToggleAll}
        >
          {isAllExpanded ? <ChevronsDownUp /> : <ChevronsUpDown />}
        </IconButton>
        <NewRootButton onCreate={props.onCreate} />
        <RefreshSpaceButton />
      </div>
      <div data-knowledge-tree-all-notes-host>
        <AllNotesEntry variant={variant} compact={false} />
      </div>
    </div>
  )
}

function NewRootButton({ onCreate }: Pick<TreeToolbarProps, 'onCreate'>) {
  const { t } = useTranslation()
  // The early return comes after both hooks, so each render calls the same hooks in the same
  // order.
  if (!useMayWriteInSpace()) return null
  return (
    <IconButton
      label={t('tree.create.atRoot')}
      title={t('tree.create.button')}
      aria-haspopup="menu"
      data-sorna-create-scope="root"
      onClick={(event) => onCreate(event.currentTarget.getBoundingClientRect())}
    >
      <Plus />
    </IconButton>
  )
}
