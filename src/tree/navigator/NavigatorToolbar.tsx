/*
 * Renders the bar above the navigator's list, with the search field, the create button and the
 * controls for sorting and expanding. It holds no state: the values come in as props, and changes
 * leave through the callbacks. The search field and the create button are built once and placed in
 * one of two layouts. The compact layout puts sorting and expanding into one menu, while the wide
 * one gives each its own button.
 */
import { ChevronsDownUp, ChevronsUpDown, Plus } from 'lucide-react'
import type { RefObject } from 'react'
import { useTranslation } from 'react-i18next'
import { fixedKeys, formatKeyCombo } from '@/shell/shortcuts'
import { IconButton } from '@/ui/IconButton'
import type { SearchScope } from '@/ui/SearchScopeSwitch'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import type { KnowledgeTreeNode, TreeSortMode } from '../model'
import { nodeTitle } from '../nodeTitle'
import { RefreshSpaceButton, TreeFilterBox, TreeMoreMenu, TreeSortMenu } from '../TreeControls'
import './texts'

interface NavigatorToolbarProps {
  isCompact: boolean
  filter: string
  filterRef: RefObject<HTMLInputElement | null>
  onFilter(text: string): void
  scope: SearchScope
  onScope(scope: SearchScope): void
  /** undefined if the list has a fixed order. */
  sort: TreeSortMode | undefined
  onSort(mode: TreeSortMode): void
  /** undefined if there is nothing to expand. */
  expansion: { isExpanded: boolean; canChange: boolean; toggle(): void } | undefined
  /**
   * Where new items go. If undefined, they go to the top level, and the right to write in the
   * space decides instead of the folder's own capabilities.
   */
  folder: KnowledgeTreeNode | undefined
  /**
   * Gets the rectangle of the create button in viewport coordinates, as a place for the menu.
   */
  onCreate(anchor: DOMRect): void
}

/** The most useful order here comes first. */
const sortModes: readonly TreeSortMode[] = ['updated-desc', 'title-asc', 'title-desc', 'created-desc', 'manual']

/**
 * `props` is kept whole besides being destructured, because the search field receives all of it.
 */
export function NavigatorToolbar(props: NavigatorToolbarProps) {
  const { isCompact, filter, sort, onSort, expansion, folder } = props
  const { t } = useTranslation()
  const mayWriteInSpace = useMayWriteInSpace()
  // Names what a click will do, not the present state. Without `expansion` it reads as "expand
  // all", but then neither layout uses it.
  const toggleLabel = t(expansion?.isExpanded ? 'tree.collapseAll' : 'tree.expandAll')
  const createLabel = folder ? t('navigator.createIn', { title: nodeTitle(folder) }) : t('tree.create.button')
  // Disabled rather than hidden without the right to create, so the bar keeps its shape while the
  // user moves between folders.
  const createButton = (
    <IconButton
      label={createLabel}
      aria-haspopup="menu"
      disabled={!(folder ? folder.access.capabilities.canCreate : mayWriteInSpace)}
      onClick={(event) => props.onCreate(event.currentTarget.getBoundingClientRect())}
    >
      <Plus />
    </IconButton>
  )
  const shortcut = formatKeyCombo(fixedKeys.tree)
  // The spread hands on the filter, its ref, the scope and their callbacks. It has to come first,
  // so that the attributes after it win over props of the same name. The tooltip names the
  // shortcut in both layouts, the field itself only in the wide one.
  const searchField = (
    <TreeFilterBox
      {...props}
      data-mobile-knowledge-tree-search
      placeholder={t(isCompact ? 'navigator.searchShort' : 'navigator.search')}
      label={t('navigator.search')}
      title={`${t('navigator.search')} (${shortcut})`}
      clearLabel={t('navigator.clearSearch')}
      shortcut={isCompact ? undefined : shortcut}
    />
  )
  if (isCompact) {
    return (
      <div className="flex shrink-0 items-center gap-0.5 px-2 pb-1">
        {searchField}
        {createButton}
        <TreeMoreMenu
          label={t('navigator.moreActions')}
          sort={sort}
          onSort={onSort}
          modes={sortModes}
          toggle={expansion && { label: toggleLabel, disabled: !expansion.canChange, run: expansion.toggle }}
        />
      </div>
    )
  }
  // The sort button is highlighted for any order but `updated-desc`, so `title-asc` stands out. A
  // filter of blanks only counts as no filter, and the toggle then keeps its normal tooltip.
  return (
    <div className="flex shrink-0 items-center gap-0.5 px-2 pb-1">
      {searchField}
      {sort && (
        <TreeSortMenu
          sort={sort}
          onSort={onSort}
          modes={sortModes}
          isHighlighted={sort !== 'updated-desc'}
          label={t('navigator.sortLabel', { mode: t(`tree.sort.${sort}`) })}
        />
      )}
      {expansion && (
        <IconButton
          label={toggleLabel}
          title={filter.trim() ? t('navigator.toggleWhileSearching') : toggleLabel}
          disabled={!expansion.canChange}
          onClick={expansion.toggle}
        >
          {expansion.isExpanded ? <ChevronsDownUp /> : <ChevronsUpDown />}
        </IconButton>
      )}
      {createButton}
      <RefreshSpaceButton />
    </div>
  )
}
