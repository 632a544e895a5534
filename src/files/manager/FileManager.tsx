/*
 * Renders the file manager page: header, filters, list, pager, and the drawer and dialog on top.
 * `FileManager` gets its data from `useFileManager` and hands it down as `state`, so the bars, the
 * list and the pager agree on the same query and selection and send user actions back through its
 * methods. `Content` turns the loaded page into a message, a flat list or foldable groups. Upload
 * and selection controls depend on write access, which the components that need it ask for
 * themselves.
 */
import clsx from 'clsx'
import {
  BrushCleaning,
  ChevronDown,
  ChevronRight,
  CloudOff,
  FolderOpen,
  Globe,
  Grid2x2,
  Layers,
  List,
  ListChecks,
  Search,
  Trash2,
  Upload,
} from 'lucide-react'
import { type ComponentProps, type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { FileStats, LibraryFile } from '@/api/routes/files'
import { formatNumber } from '@/lib/formatDate'
import { pickFiles } from '@/platform/pickFile'
import { PageHeader } from '@/shell/PageHeader'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { IconText } from '@/ui/IconText'
import { useLayer } from '@/ui/layers'
import { Menu, MenuRadioGroup, MenuRadioItem } from '@/ui/Menu'
import { Pager } from '@/ui/Pager'
import { SearchField } from '@/ui/SearchField'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { AttachmentDetailDrawer } from '../AttachmentDetailDrawer'
import { formatFileSize } from '../formats'
import { FileGrid } from './FileGrid'
import { FileTable } from './FileTable'
import { FileUploadDialog } from './FileUploadDialog'
import { buildFileGroups, type FileGroupMode } from './fileGroups'
import { filePageSizes } from './preferences'
import type { FileManagerCategory, FileSort, ReferenceFilter } from './useFileList'
import { type FileManagerState, useFileManager } from './useFileManager'
import { useIncomingFiles } from './useIncomingFiles'
import '../texts'

/**
 * The callback is used both by the table and by the detail drawer, so the rule below has to hold
 * for either way of leaving the page.
 */
interface FileManagerProps {
  /** Opens a note. Must save pending text of the current one first. */
  onOpenNote(noteId: string): void
}

/**
 * The order here is the order in the sort menu. Each value also serves as a text key, so a new one
 * needs a text named `files.` plus the value.
 */
const sorts: readonly FileSort[] = ['created_desc', 'created_asc', 'size_desc', 'size_asc', 'name_asc', 'name_desc']

/** Lists all files of a workspace, to search, preview, share and delete them. */
export function FileManager({ onOpenNote }: FileManagerProps) {
  const { t } = useTranslation()
  // This result is passed on as a prop instead of calling the hook again further down. Several of
  // its functions are handed over as bare callbacks, such as `toggleSelecting` and `goTo`, so they
  // must work without `this`.
  const state = useFileManager()
  // Kept apart from `state`, since only this component needs it: to show the dialog and to adjust
  // the handling of dropped files.
  const [isUploadOpen, setUploadOpen] = useState(false)
  const mayWrite = useMayWriteInSpace()
  // The second argument is true for users who can't write and while the upload dialog is open.
  // Files that do arrive here take the same `uploadFiles` path as those picked from the empty
  // list.
  const drop = useIncomingFiles(state.uploadFiles, !mayWrite || isUploadOpen)
  // The layer is active only in selection mode. That is why a toggle is enough as its callback:
  // when it is called, it can only leave the mode.
  useLayer(state.isSelecting, state.toggleSelecting, 'page')
  // The section is `relative` because the drop hint is placed against its edges. The hint ignores
  // pointer events, or it would itself become the target of the drag as soon as it appears under
  // the pointer.
  return (
    <section {...drop.handlers} aria-label={t('files.title')} className="relative flex min-h-0 flex-1 flex-col bg-bg">
      <Header state={state} onUpload={() => setUploadOpen(true)} />
      <FilterBar state={state} />
      {state.query.category === 'myUploads' && <ReferenceBar state={state} />}
      {state.isSelecting && <SelectionBar state={state} />}
      <div className="min-h-0 flex-1 overflow-y-auto px-6 pt-1.5 max-md:px-4">
        <Content state={state} onOpenNote={onOpenNote} />
      </div>
      <PageNavigation state={state} />
      {drop.isOver && (
        <div className="pointer-events-none absolute inset-3 z-10 grid place-items-center rounded-window border-2 border-accent border-dashed bg-[color-mix(in_srgb,var(--color-bg)_82%,transparent)] font-medium text-accent-strong text-lg">
          {t('files.dropHere')}
        </div>
      )}
      <AttachmentDetailDrawer
        attachmentId={state.openId}
        onClose={() => state.setOpenId(null)}
        onJumpToNote={onOpenNote}
        onAfterDelete={(id) => state.removeFromList([id])}
        onAfterRename={state.renameInList}
        canDelete
        isImageHostMode={state.isImageHostMode}
      />
      <FileUploadDialog
        open={isUploadOpen}
        onClose={() => setUploadOpen(false)}
        onUploaded={() => void state.loadFolders()}
      />
    </section>
  )
}

function Header({ state, onUpload }: { state: FileManagerState; onUpload(): void }) {
  const { t } = useTranslation()
  const mayWrite = useMayWriteInSpace()
  // `busy` holds the name of one running task or null. The header shows a spinner for its own
  // task, but the clean-up button is disabled during any of them.
  const { stats, isImageHostMode, isSelecting, reclaimable, busy, view, grouping } = state
  // A result with zero items is treated like no result, so the checks below need to test only one
  // value.
  const unused = reclaimable && reclaimable.items > 0 ? reclaimable : undefined
  // The size is undefined if there is nothing to clean up. The formatted text is then not shown,
  // because each use of it depends on `unused`.
  const reclaimableSize = formatFileSize(unused?.bytes)
  // The totals stay out until the statistics have loaded. Image host mode replaces them with a
  // hint and hides the controls for view and grouping, while the clean-up button remains for
  // anyone who can write or has files to remove.
  return (
    <PageHeader
      title={t(isImageHostMode ? 'files.host' : 'files.title')}
      detail={
        <span className="flex items-center gap-2.5 text-sm md:@max-2xl:hidden">
          <span className="truncate">
            {isImageHostMode
              ? t('files.hostHint')
              : stats &&
                t('files.totals', {
                  count: stats.total,
                  total: formatNumber(stats.total),
                  size: formatFileSize(stats.totalBytes),
                  images: formatNumber(stats.images.count),
                  files: formatNumber(stats.files.count),
                })}
          </span>
          {stats?.storage && <StorageBadge storage={stats.storage} />}
        </span>
      }
    >
      <HeaderButton
        icon={<Globe />}
        label={t(isImageHostMode ? 'files.leaveHost' : 'files.host')}
        title={t(isImageHostMode ? 'files.leaveHost' : 'files.enterHost')}
        pressed={isImageHostMode}
        onClick={state.toggleImageHostMode}
      />
      {!isImageHostMode && (
        <span className="flex items-center gap-1 max-md:hidden">
          <IconButton label={t('files.gridView')} pressed={view === 'grid'} onClick={() => state.setView('grid')}>
            <Grid2x2 />
          </IconButton>
          <IconButton label={t('files.listView')} pressed={view === 'list'} onClick={() => state.setView('list')}>
            <List />
          </IconButton>
          <Menu
            align="end"
            trigger={
              <IconButton label={t('files.grouping')} pressed={grouping !== 'flat'}>
                <Layers />
              </IconButton>
            }
          >
            <MenuRadioGroup value={grouping} onValueChange={(mode) => state.chooseGrouping(mode as FileGroupMode)}>
              <MenuRadioItem value="flat">{t('files.flat')}</MenuRadioItem>
              <MenuRadioItem value="notebook">{t('files.byNotebook')}</MenuRadioItem>
              <MenuRadioItem value="folder">{t('files.byFolder')}</MenuRadioItem>
            </MenuRadioGroup>
          </Menu>
        </span>
      )}
      {mayWrite && (
        <HeaderButton
          icon={<ListChecks />}
          label={t(isSelecting ? 'files.leaveSelect' : 'files.select')}
          title={t(isSelecting ? 'files.leaveSelect' : 'files.enterSelect')}
          pressed={isSelecting}
          onClick={state.toggleSelecting}
        />
      )}
      {/* Users who can't write may still have unreferenced files of their own. */}
      {(mayWrite || unused) && (
        <HeaderButton
          icon={busy === 'cleaning' ? <Spinner /> : <BrushCleaning />}
          label={t('files.cleanUp')}
          title={unused ? t('files.cleanUpFound', { n: unused.items, size: reclaimableSize }) : t('files.cleanUpIdle')}
          disabled={busy !== null}
          onClick={state.cleanUp}
          className={clsx(unused && 'text-warning!')}
        >
          {unused && (
            <small className="text-xs max-xl:hidden">
              {t('files.cleanUpCount', { n: unused.items, size: reclaimableSize })}
            </small>
          )}
        </HeaderButton>
      )}
      {mayWrite && (
        <Button
          icon={<Upload />}
          busy={busy === 'uploading'}
          aria-label={t('files.upload')}
          onClick={onUpload}
          className="max-md:size-10 max-md:px-0 md:ml-1"
        >
          <span className="max-md:hidden">{t(busy === 'uploading' ? 'files.uploadShort' : 'files.upload')}</span>
        </Button>
      )}
    </PageHeader>
  )
}

/**
 * Takes all properties of `IconButton`, so a caller can pass states such as `pressed` or
 * `disabled` without declaring them here. Children appear after the label.
 */
interface HeaderButtonProps extends ComponentProps<typeof IconButton> {
  icon: ReactNode
}

/** A header button that shows its label if there is enough space. */
function HeaderButton({ icon, label, children, className, ...rest }: HeaderButtonProps) {
  // `rest` comes first, so the label and size set here win over anything in it. The class name of
  // the caller is appended, not given priority, which is why the warning color is passed with an
  // important mark.
  return (
    <IconButton
      {...rest}
      label={label}
      size="md"
      className={clsx('w-auto! gap-1.5 px-2 font-medium text-sm max-md:size-10', className)}
    >
      {icon}
      <span className="@max-3xl:hidden">{label}</span>
      {children}
    </IconButton>
  )
}

function StorageBadge({ storage }: { storage: NonNullable<FileStats['storage']> }) {
  const { t } = useTranslation()
  const { mode, bucket, prefix } = storage
  // Only these two modes have a bucket to show. Any other value is labelled as local storage and
  // keeps the faint dot.
  const isRemote = mode === 'object' || mode === 'fallback'
  // A bucket "media" with the prefix "team" gives "media · /team". Without a prefix only "media"
  // is left, and without both the text is empty, so the tooltip falls back to the label alone.
  const detail = isRemote ? [bucket, prefix && `/${prefix}`].filter(Boolean).join(' · ') : ''
  const label = t(
    mode === 'object'
      ? 'files.storage.objectEnabled'
      : mode === 'fallback'
        ? 'files.storage.objectFallback'
        : 'files.storage.local',
  )
  const color = { object: 'bg-success', fallback: 'bg-warning' }[mode] ?? 'bg-faint'
  return (
    <span
      title={detail ? `${label} · ${detail}` : label}
      className="flex shrink-0 items-center gap-1.5 font-normal text-tertiary text-xs tracking-normal max-md:hidden"
    >
      <span className={clsx('size-1.5 rounded-full bg-[var(--color-text-faint)]', isRemote && color)} />
      {label}
      {detail && <span className="max-w-40 truncate max-xl:hidden">· {detail}</span>}
    </span>
  )
}

function FilterBar({ state }: { state: FileManagerState }) {
  const { t } = useTranslation()
  // The search field is bound to `search`, not to `query.q`. The text being typed and the filter
  // of the list are therefore separate values and may differ for a while.
  const { stats, query, isImageHostMode, search, setSearch } = state
  // Each entry holds the category, its count and an optional tooltip. The count is undefined until
  // the statistics arrive, which hides the number, whereas a real 0 is shown.
  const categories: [FileManagerCategory, number | undefined, string?][] = [
    ['all', stats?.total],
    ['image', stats?.images.count],
    ['file', stats?.files.count],
    ['myUploads', stats?.myUploads?.total, t('files.myUploadsHint')],
    ['unreferenced', stats?.unreferenced?.count, t('files.unreferencedHint')],
  ]
  return (
    <div className="flex shrink-0 flex-wrap items-center gap-x-2 border-line border-b px-4 max-md:px-2">
      <nav
        aria-label={t('files.type')}
        className="-mb-px flex min-w-0 flex-1 gap-0.5 overflow-x-auto [scrollbar-width:none] md:min-w-90 max-md:order-1 max-md:basis-full"
      >
        {categories.map(([category, count, hint]) => {
          const isCurrent = query.category === category
          // `aria-current` is undefined instead of false for the other tabs. React would write
          // false as an attribute value, and the styles match on the mere presence of the
          // attribute, so all tabs would look current.
          return (
            <button
              key={category}
              type="button"
              title={hint}
              aria-current={isCurrent || undefined}
              onClick={() => state.chooseCategory(category)}
              className={clsx(
                'relative flex h-9.5 shrink-0 items-center gap-1.5 whitespace-nowrap px-2 font-medium text-tertiary -outline-offset-2 hover:text-primary',
                'after:absolute after:inset-x-2 after:bottom-0 after:h-0.5 after:rounded-full aria-[current]:text-primary aria-[current]:after:bg-accent',
                category === 'unreferenced' && count !== undefined && count > 0 && 'text-warning!',
              )}
            >
              {t(category === 'unreferenced' && isImageHostMode ? 'files.unreferencedHost' : `files.${category}`)}
              {count !== undefined && (
                <small className="font-normal text-quaternary text-xs tabular-nums">{formatNumber(count)}</small>
              )}
            </button>
          )
        })}
      </nav>
      <SearchField
        label={t('files.searchPlaceholder')}
        value={search}
        onChange={setSearch}
        className="my-1 w-53 max-md:ml-2 max-md:flex-1"
      />
      <Select
        aria-label={t('files.sort')}
        value={query.sort}
        options={sorts.map((sort) => ({ value: sort, label: t(`files.${sort}`) }))}
        onValueChange={(sort) => state.changeQuery({ sort })}
        className="w-auto! border-transparent! bg-transparent! text-sm"
      />
    </div>
  )
}

function ReferenceBar({ state }: { state: FileManagerState }) {
  const { t } = useTranslation()
  // Missing statistics count as 0 in this bar, unlike in the tabs above, where the number is left
  // out.
  const myUploads = state.stats?.myUploads
  return (
    <div className="flex shrink-0 items-center gap-1 border-line border-b px-6 py-1.5 text-sm text-tertiary max-md:px-4">
      <span className="mr-1">{t('files.referenceState')}</span>
      <SegmentedChoice<ReferenceFilter>
        look="plain"
        label={t('files.referenceState')}
        value={state.query.reference}
        options={[
          { value: 'all', label: t('files.all'), count: myUploads?.total ?? 0 },
          {
            value: 'referenced',
            label: t('files.referenced'),
            count: myUploads?.referenced ?? 0,
            title: t('files.referencedHint'),
          },
          {
            value: 'unreferenced',
            label: t('files.notReferenced'),
            count: myUploads?.unreferenced ?? 0,
            title: t('files.notReferencedHint'),
          },
        ]}
        onChange={(reference) => state.changeQuery({ reference })}
      />
    </div>
  )
}

function SelectionBar({ state }: { state: FileManagerState }) {
  const { t } = useTranslation()
  // `selectedIds` is the whole selection, and `selectedOnPage` counts only the part on the loaded
  // page. Deleting and clearing depend on the former, so they stay available even if no selected
  // file is in view.
  const { isPageSelected, selectedIds, selectedOnPage, loadedPage, busy } = state
  // `as const` keeps the exact values as types. Otherwise both would widen to `string`, which
  // doesn't fit a property that takes only certain names.
  const buttonProps = { size: 'sm', variant: 'ghost' } as const
  // The page button depends on the loaded items, not on the selection, since an empty page has
  // nothing to select. The count is a live region, so screen readers announce changes to it.
  return (
    <div className="flex min-h-10 shrink-0 animate-drop-in flex-wrap items-center gap-1.5 bg-active px-4">
      <Button
        {...buttonProps}
        disabled={loadedPage.items.length === 0}
        title={t(isPageSelected ? 'files.deselectPageHint' : 'files.selectPageHint')}
        onClick={state.togglePage}
      >
        {t(isPageSelected ? 'files.deselectPage' : 'files.selectPage')}
      </Button>
      <span aria-live="polite" className="mx-2 tabular-nums">
        <b className="font-semibold">{t('files.chosen', { n: selectedIds.size })}</b>{' '}
        {loadedPage.items.length > 0 && t('files.chosenOf', { k: selectedOnPage, total: loadedPage.total })}
      </span>
      <span className="flex-1" />
      <Button {...buttonProps} disabled={selectedIds.size === 0} onClick={state.clearSelection}>
        {t('files.clearSelection')}
      </Button>
      <Button
        {...buttonProps}
        icon={<Trash2 />}
        busy={busy === 'deleting'}
        disabled={selectedIds.size === 0}
        onClick={state.deleteSelected}
        className="text-danger"
      >
        {t('files.deleteChosen')}
      </Button>
    </div>
  )
}

function Content({ state, onOpenNote }: { state: FileManagerState; onOpenNote(noteId: string): void }) {
  const { t } = useTranslation()
  const { loadedPage, loadState, query, folders } = state
  const { items } = loadedPage
  // A failure is checked first and replaces the list even if items from an earlier load are still
  // there.
  if (loadState === 'failed') {
    return (
      <EmptyState
        failed
        icon={<CloudOff />}
        title={t('files.loadFailed')}
        action={<Button onClick={state.retry}>{t('files.retry')}</Button>}
        className="h-full"
      />
    )
  }
  // Folder grouping is built even for an empty list, since the folders themselves can be shown
  // without files. In the other modes an empty list has no groups.
  const groups =
    items.length > 0 || state.grouping === 'folder' ? buildFileGroups(state.grouping, items, folders) : undefined
  if (items.length === 0) {
    // The spinner appears only if there is nothing to show yet. While another page loads, the
    // present items stay visible and the pager shows the activity.
    if (loadState === 'loading') {
      return (
        <div className="grid h-full place-items-center text-tertiary">
          <Spinner label={t('files.loading')} className="size-5" />
        </div>
      )
    }
    // The reference filter needs no check of its own: its bar is offered only under `myUploads`,
    // and that category already counts as a filter.
    const hasFilter = query.q !== '' || query.category !== 'all'
    // An empty list goes on to the groups only if no filter is set and there are at least two of
    // them. Three empty folders are thus shown as three headings, while a single one gives way to
    // the empty state.
    if (hasFilter || !groups || groups.length <= 1) {
      // This button opens the file picker directly instead of the upload dialog that the header
      // uses.
      return <FileListEmptyState hasFilter={hasFilter} onUpload={async () => state.uploadFiles(await pickFiles())} />
    }
  }
  // Shared by the flat list and the groups, so both follow the chosen view. Every call gets the
  // same `state`, which lets a selection reach across groups.
  const renderFiles = (entries: readonly LibraryFile[]) =>
    state.view === 'grid' ? (
      <FileGrid items={entries} state={state} />
    ) : (
      <FileTable items={entries} state={state} onJumpToNote={onOpenNote} />
    )

  if (!groups) return renderFiles(items)
  // The key identifies a group both for React and in `state.collapsed`. It has to be unique, and
  // it must stay the same between loads, or folded groups would open again.
  return groups.map(({ key, label, icon, items: entries }) => {
    // The files of a folded group are not rendered at all, so opening it mounts them anew. Its
    // heading still shows how many there are.
    const isFolded = state.collapsed.has(key)
    return (
      <section key={key}>
        <button
          type="button"
          aria-expanded={!isFolded}
          onClick={() => state.toggleGroup(key)}
          className="-ml-1.5 flex h-8 items-center gap-1.5 rounded-button px-1 pr-2 hover:bg-hover"
        >
          {isFolded ? (
            <ChevronRight className="size-3.5 text-faint" />
          ) : (
            <ChevronDown className="size-3.5 text-faint" />
          )}
          {icon && <IconText text={icon} />}
          <b className="font-semibold">{label}</b>
          <small className="text-quaternary text-xs">({entries.length})</small>
        </button>
        {!isFolded &&
          (entries.length > 0 ? (
            renderFiles(entries)
          ) : (
            <p className="py-2 pl-5 text-sm text-tertiary">{t('files.emptyGroup')}</p>
          ))}
      </section>
    )
  })
}

/**
 * Tells apart a search without matches and a library without files. Only the latter offers an
 * upload, because a new file wouldn't help to find the one searched for.
 */
function FileListEmptyState({ hasFilter, onUpload }: { hasFilter: boolean; onUpload(): void }) {
  const { t } = useTranslation()
  // Users without write access get the plain title, without the hint and the button.
  const mayWrite = useMayWriteInSpace()
  return hasFilter ? (
    <EmptyState
      icon={<Search />}
      title={t('files.noMatches')}
      description={t('files.noMatchesHint')}
      className="h-full"
    />
  ) : (
    <EmptyState
      icon={<FolderOpen />}
      title={t('files.empty')}
      description={mayWrite && t('files.emptyHint')}
      action={
        mayWrite && (
          <Button icon={<Upload />} onClick={onUpload}>
            {t('files.upload')}
          </Button>
        )
      }
      className="h-full"
    />
  )
}

function PageNavigation({ state }: { state: FileManagerState }) {
  const { t } = useTranslation()
  const { query, pages, loadedPage, loadState } = state
  const { page, pageSize } = query
  const isLoading = loadState === 'loading'
  // The pager disappears only if it has nothing to offer. If 30 files fit on one page of 50 but
  // the first size is 20, it stays so that a smaller size can be chosen. It also stays on a page
  // after the last one, so the user can get back.
  if (pages === 1 && page === 1 && loadedPage.total <= filePageSizes[0]) return null
  // The size selector works with strings, so the number is converted for it and back again on
  // change. It is disabled while a page loads.
  return (
    <Pager
      page={page}
      pageCount={pages}
      text={t('files.page', { page, pages, total: loadedPage.total })}
      busy={isLoading}
      onChange={state.goTo}
    >
      <span className="max-md:hidden">{t('files.perPage')}</span>
      <span className="max-md:hidden">
        <Select
          aria-label={t('files.perPage')}
          value={String(pageSize)}
          disabled={isLoading}
          options={filePageSizes.map((n) => ({ value: String(n), label: t('files.perPageValue', { n }) }))}
          onValueChange={(size) => state.choosePageSize(Number(size))}
          className="w-auto! border-transparent! bg-transparent! text-sm"
        />
      </span>
    </Pager>
  )
}
