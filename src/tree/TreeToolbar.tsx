import clsx from 'clsx'
import { ChevronsDownUp, ChevronsUpDown, Ellipsis, Plus, RefreshCw, Search, X } from 'lucide-react'
import type { RefObject } from 'react'
import { useTranslation } from 'react-i18next'
import { useFieldLayer } from '@/ui/layers'
import { Menu, MenuItem, MenuLabel, MenuRadioGroup, MenuRadioItem, MenuSeparator } from '@/ui/Menu'
import { type SearchScope, SearchScopeSwitch } from '@/ui/SearchScopeSwitch'
import { AllNotesEntry } from './AllNotesEntry'
import { type TreeSortMode, treeSortModes } from './model'
import { getTreeSortMode, setTreeSortMode } from './treePrefs'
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
  isLoading: boolean
  onRefresh(): void
  onCreate(anchor: DOMRect): void
}

/** The filter and what concerns the whole tree: in a narrow or compact tree behind one button, else side by side. */
export function TreeToolbar(props: TreeToolbarProps) {
  const { variant, isCompact, onToggleAll, isAllExpanded, canToggleAll, isLoading, onRefresh, filter } = props
  const { t } = useTranslation()
  const toggleLabel = t(isAllExpanded ? 'fixed.tree.collapseAll' : 'fixed.tree.expandAll')
  if (isCompact) {
    return (
      <div className="flex shrink-0 flex-col gap-1 px-2 pb-1">
        <FilterBox {...props} />
        <div className="flex items-center gap-0.5">
          <div data-knowledge-tree-all-notes-host="mobile-toolbar" className="min-w-0 flex-1">
            <AllNotesEntry variant={variant} compact />
          </div>
          <NewRootButton onCreate={props.onCreate} />
          <MoreMenu {...props} toggleLabel={toggleLabel} />
        </div>
      </div>
    )
  }
  return (
    <div className="flex shrink-0 flex-col gap-1 px-2 pb-1">
      <div className="flex items-center gap-0.5">
        <FilterBox {...props} />
        <button
          type="button"
          disabled={!canToggleAll}
          title={filter.trim() ? t('fixed.tree.expandWhileFiltering') : toggleLabel}
          aria-label={toggleLabel}
          onClick={onToggleAll}
          className="ui-icon-button"
        >
          {isAllExpanded ? <ChevronsDownUp /> : <ChevronsUpDown />}
        </button>
        <NewRootButton onCreate={props.onCreate} />
        <button
          type="button"
          disabled={isLoading}
          title={t('fixed.tree.refresh')}
          aria-label={t('fixed.tree.refresh')}
          onClick={onRefresh}
          className="ui-icon-button"
        >
          <RefreshCw className={clsx('size-[15px]', isLoading && 'animate-spin')} />
        </button>
      </div>
      <div data-knowledge-tree-all-notes-host="">
        <AllNotesEntry variant={variant} compact={false} />
      </div>
    </div>
  )
}

function FilterBox({ filter, filterRef, onFilter, scope, onScope }: TreeToolbarProps) {
  const { t } = useTranslation()
  const clearing = useFieldLayer(filter !== '', () => onFilter(''))
  return (
    <div data-tree-filter-surface="true" className="relative flex min-w-0 flex-1 items-center">
      <Search aria-hidden className="pointer-events-none absolute left-2 size-3.5 text-faint" />
      <input
        ref={filterRef}
        value={filter}
        data-knowledge-tree-search=""
        data-search-scope="tree"
        placeholder={t('fixed.tree.filter.placeholder')}
        aria-label={t('fixed.tree.filter.label')}
        title={t('fixed.tree.filter.tooltip')}
        enterKeyHint="search"
        onChange={(event) => onFilter(event.target.value)}
        {...clearing}
        className={clsx(
          'ui-field h-7 text-ellipsis border-line pl-7 pointer-coarse:h-9',
          filter ? 'pr-[72px] pointer-coarse:pr-[104px]' : 'pr-12 pointer-coarse:pr-[72px]',
        )}
      />
      <div className="absolute right-1 flex items-center">
        {filter && (
          <button
            type="button"
            title={t('fixed.tree.filter.clear')}
            aria-label={t('fixed.tree.filter.clear')}
            onClick={() => {
              onFilter('')
              filterRef.current?.focus()
            }}
            className="ui-icon-button size-5 pointer-coarse:size-8"
          >
            <X className="size-3.5" />
          </button>
        )}
        <SearchScopeSwitch compact scope={scope} onChange={onScope} />
      </div>
    </div>
  )
}

function NewRootButton({ onCreate }: Pick<TreeToolbarProps, 'onCreate'>) {
  const { t } = useTranslation()
  return (
    <button
      type="button"
      title={t('fixed.tree.create.button')}
      aria-label={t('fixed.tree.create.atRoot')}
      aria-haspopup="menu"
      data-sorna-create-scope="root"
      onClick={(event) => onCreate(event.currentTarget.getBoundingClientRect())}
      className="ui-icon-button"
    >
      <Plus />
    </button>
  )
}

interface MoreMenuProps extends TreeToolbarProps {
  toggleLabel: string
}

function MoreMenu({ toggleLabel, canToggleAll, onToggleAll, isLoading, onRefresh }: MoreMenuProps) {
  const { t } = useTranslation()
  const trigger = (
    <button
      type="button"
      title={t('fixed.tree.moreActions')}
      aria-label={t('fixed.tree.moreActions')}
      className="ui-icon-button"
    >
      <Ellipsis />
    </button>
  )
  return (
    <Menu trigger={trigger} align="end">
      <MenuLabel>{t('fixed.tree.sort.title')}</MenuLabel>
      <MenuRadioGroup value={getTreeSortMode()} onValueChange={(mode) => setTreeSortMode(mode as TreeSortMode)}>
        {treeSortModes.map((mode) => (
          <MenuRadioItem key={mode} value={mode}>
            {t(`fixed.tree.sort.${mode}`)}
          </MenuRadioItem>
        ))}
      </MenuRadioGroup>
      <MenuSeparator />
      <MenuItem disabled={!canToggleAll} onSelect={onToggleAll}>
        {toggleLabel}
      </MenuItem>
      <MenuItem disabled={isLoading} onSelect={onRefresh}>
        {t('fixed.tree.refreshShort')}
      </MenuItem>
    </Menu>
  )
}
