/*
 * Provides the toolbar parts of a content tree: a filter field, a sort menu, a menu for narrow
 * toolbars and a refresh button. The filter text, scope and sort order belong to the caller and
 * come in as props with callbacks. During a full-text search, however, the field edits the search
 * query in the app store instead. The two menus share SortEntries, and both ways to refresh share
 * one function and one busy state.
 */
import clsx from 'clsx'
import { ArrowDownUp, Ellipsis, RefreshCw, Search, X } from 'lucide-react'
import type { RefObject } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { refreshCurrentSpace, useIsRefreshing } from '@/notes/refreshSpace'
import { useAppActions, useAppValue } from '@/shell/store'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { useFieldLayer } from '@/ui/layers'
import { Menu, MenuItem, MenuLabel, MenuRadioGroup, MenuRadioItem, MenuSeparator } from '@/ui/Menu'
import { type SearchScope, SearchScopeSwitch } from '@/ui/SearchScopeSwitch'
import { type TreeSortMode, treeSortModes } from './model'

interface TreeFilterBoxProps {
  filter: string
  /**
   * Owned by the caller, which can thus focus the field; the clear button uses it too.
   */
  filterRef: RefObject<HTMLInputElement | null>
  onFilter(text: string): void
  scope: SearchScope
  /**
   * Called by the scope switch, and also by Enter with the scope already in use, so the caller may
   * receive an unchanged value.
   */
  onScope(scope: SearchScope): void
  placeholder: string
  label: string
  title?: string
  clearLabel: string
  /** The keyboard shortcut, shown while the field is empty. */
  shortcut?: string
  'data-mobile-knowledge-tree-search'?: boolean
}

export function TreeFilterBox({
  filter,
  filterRef,
  onFilter,
  scope,
  onScope,
  placeholder,
  label,
  title,
  clearLabel,
  shortcut,
  'data-mobile-knowledge-tree-search': navigatorMarker,
}: TreeFilterBoxProps) {
  const { t } = useTranslation()
  const searchQuery = useAppValue((state) => state.searchQuery)
  // Undefined outside the content scope, so this label also serves as the switch between the two
  // sources of text below.
  const { setSearchQuery } = useAppActions()
  // During a full-text search, the field has the same text as that of the search.
  const fullText = scope === 'content' ? t('search.scopeFullText') : undefined
  // Value and setter are chosen as a pair, so typing can't write to the source that isn't shown.
  // With the filter "plan" and the query "tax", the content scope shows "tax", and going back
  // shows "plan" again, untouched.
  const [text, setText] = fullText ? [searchQuery, setSearchQuery] : [filter, onFilter]
  // Gets whether there is text to clear, and how to clear it. The resulting props are spread after
  // onChange and onKeyDown, so they win over earlier props of the same name.
  const fieldProps = useFieldLayer(text !== '', () => setText(''))
  return (
    <div data-tree-filter-surface className="@container relative flex min-w-0 flex-1 items-center">
      <Search className="pointer-events-none absolute left-2 size-3.5 text-faint" />
      <Input
        ref={filterRef}
        value={text}
        data-knowledge-tree-search={navigatorMarker === undefined ? '' : undefined}
        data-mobile-knowledge-tree-search={navigatorMarker}
        data-search-scope="tree"
        placeholder={fullText ?? placeholder}
        aria-label={fullText ?? label}
        title={fullText ?? title}
        enterKeyHint="search"
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => event.key === 'Enter' && !isComposing(event.nativeEvent) && onScope(scope)}
        {...fieldProps}
        className={clsx(
          'h-7 text-ellipsis border-line pl-7 pointer-coarse:h-9',
          text ? 'pr-[72px] pointer-coarse:pr-[104px]' : 'pr-12 pointer-coarse:pr-[72px]',
          shortcut && !text && '@min-[250px]:pr-[132px]',
        )}
      />
      <div className="absolute right-1 flex items-center">
        {shortcut && !text && <kbd className="ui-key @min-[250px]:inline mr-1 hidden">{shortcut}</kbd>}
        {text && (
          <IconButton
            label={clearLabel}
            onClick={() => {
              // Clearing the text removes this button, and with it the focus if it was here.
              // Moving the focus to the field lets the user type on.
              setText('')
              filterRef.current?.focus()
            }}
            className="relative size-5 pointer-coarse:size-8 pointer-coarse:after:absolute pointer-coarse:after:inset-x-0 pointer-coarse:after:-inset-y-1.5"
          >
            <X className="size-3.5" />
          </IconButton>
        )}
        <SearchScopeSwitch compact scope={scope} onChange={onScope} />
      </div>
    </div>
  )
}

interface SortProps {
  sort: TreeSortMode
  onSort(mode: TreeSortMode): void
}

interface TreeSortMenuProps extends SortProps {
  label: string
  /** Highlights an order other than the default. */
  isHighlighted: boolean
  /**
   * The orders to offer; if omitted, SortEntries lists all treeSortModes.
   */
  modes?: readonly TreeSortMode[]
}

/**
 * The props not needed for the trigger's highlight are handed on unchanged to SortEntries. The
 * trigger's tooltip names the current order, so it can be seen without opening the menu.
 */
export function TreeSortMenu({ label, isHighlighted, ...sortProps }: TreeSortMenuProps) {
  const { t } = useTranslation()
  const trigger = (
    <IconButton
      label={label}
      title={t('tree.sort.current', { mode: t(`tree.sort.${sortProps.sort}`) })}
      data-knowledge-tree-sort-button
      className={clsx('data-[state=open]:bg-active', isHighlighted && 'text-accent-strong')}
    >
      <ArrowDownUp />
    </IconButton>
  )
  return (
    <Menu trigger={trigger} align="end">
      <SortEntries {...sortProps} />
    </Menu>
  )
}

/**
 * The menu reports its value as a plain string. The cast holds because the items are built from
 * `modes` alone.
 */
function SortEntries({ sort, onSort, modes = treeSortModes }: SortProps & { modes?: readonly TreeSortMode[] }) {
  const { t } = useTranslation()
  return (
    <MenuRadioGroup data-knowledge-tree-sort-menu value={sort} onValueChange={(mode) => onSort(mode as TreeSortMode)}>
      {modes.map((mode) => (
        <MenuRadioItem key={mode} value={mode}>
          {t(`tree.sort.${mode}`)}
        </MenuRadioItem>
      ))}
    </MenuRadioGroup>
  )
}

/**
 * Sort order and callback are optional but belong together: with only one of them, the whole sort
 * section is left out.
 */
interface TreeMoreMenuProps extends Partial<SortProps> {
  label: string
  modes?: readonly TreeSortMode[]
  /**
   * An extra entry whose text, state and effect are all decided by the caller; without it, the
   * menu goes on to the refresh entry.
   */
  toggle?: { label: string; disabled: boolean; run(): void }
}

/** The controls that don't fit into a narrow toolbar. */
export function TreeMoreMenu({ label, sort, onSort, modes, toggle }: TreeMoreMenuProps) {
  const { t } = useTranslation()
  // RefreshSpaceButton reads the same state, so a refresh started from either control disables
  // both.
  const isRefreshing = useIsRefreshing()
  const trigger = (
    <IconButton label={label}>
      <Ellipsis />
    </IconButton>
  )
  return (
    <Menu trigger={trigger} align="end">
      {sort && onSort && (
        <>
          <MenuLabel>{t('tree.sort.title')}</MenuLabel>
          <SortEntries sort={sort} onSort={onSort} modes={modes} />
          <MenuSeparator />
        </>
      )}
      {toggle && (
        <MenuItem disabled={toggle.disabled} onSelect={toggle.run}>
          {toggle.label}
        </MenuItem>
      )}
      <MenuItem data-sorna-workspace-refresh disabled={isRefreshing} onSelect={refresh}>
        {t('tree.refresh')}
      </MenuItem>
    </Menu>
  )
}

/**
 * Takes no arguments, so it can be passed directly as a handler and ignores the event. The promise
 * is dropped, since progress reaches the controls through useIsRefreshing.
 */
const refresh = () => void refreshCurrentSpace('manual', { notify: true, force: true })

/** Reloads the whole space, not only the tree. */
export function RefreshSpaceButton() {
  const { t } = useTranslation()
  // Disables the button against a second start, tells assistive technology that work is going on,
  // and spins the icon.
  const isRefreshing = useIsRefreshing()
  return (
    <IconButton
      label={t('tree.refresh')}
      data-sorna-workspace-refresh
      disabled={isRefreshing}
      aria-busy={isRefreshing}
      onClick={refresh}
    >
      <RefreshCw className={clsx('size-[15px]', isRefreshing && 'animate-spin')} />
    </IconButton>
  )
}
