/*
 * Shows a filterable, paged list of managed note shares with counts, and lets the user copy, open,
 * edit, switch, reset, rotate or delete each link. `useShareManagement` holds the list, the
 * filters and the busy and error state; the page, `Filters` and `Pages` read from that one object
 * and send changes back to it. Each share is bound to its callbacks by `rowProps` and drawn as a
 * card or a table row, depending on the available width. Editing happens in a dialog, and closing
 * it refreshes the list.
 */
import clsx from 'clsx'
import { CloudOff, RefreshCw, Share2 } from 'lucide-react'
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ManagedNoteShare, ShareStats } from '@/api/routes/sharing'
import { messageOf } from '@/lib/errors'
import { useLeaveAndOpenNote } from '@/notes/commands/openNote'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { PageHeader } from '@/shell/PageHeader'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { Pager } from '@/ui/Pager'
import { SearchField } from '@/ui/SearchField'
import { Select } from '@/ui/Select'
import { WaitingLine } from '@/ui/Spinner'
import { useIsNarrow } from '@/ui/useIsNarrow'
import { NoteShareDialog } from './NoteShareDialog'
import { PublicOriginPanel } from './PublicOriginPanel'
import { shareLinkPermissionLabel, sharePermissions, shareStatusBadge, shareStatuses } from './records'
import { ShareManagementCard, ShareManagementTableRow, type ShareRowProps } from './ShareRows'
import { openInNewTab, usePublicOrigin } from './usePublicOrigin'
import { type ShareManagement, useShareManagement } from './useShareManagement'
import './texts'

/**
 * Each name is also a translation key under `shareManagement`. The order has to match the cells in
 * `ShareManagementTableRow`, which are written out by hand.
 */
const columns = ['noteAndLink', 'status', 'permission', 'security', 'access', 'expiry', 'actions'] as const

export function ShareManagementPage() {
  const { t } = useTranslation()
  const { publicOrigin, shareUrlOf } = usePublicOrigin()
  // Kept whole as well as destructured, because `Filters` and `Pages` take the complete object.
  const management = useShareManagement()
  const { list, busy, error, refresh, runAction } = management
  // The share whose dialog is open, or null. It is a copy of the reference, independent of the
  // list, so the dialog stays open even if a refresh drops that row.
  const [editedShare, setEditedShare] = useState<ManagedNoteShare | null>(null)
  // Sits on the scroll container, which is rendered in all states, so the width can be measured
  // before the first rows arrive.
  const area = useRef<HTMLDivElement>(null)
  const isNarrow = useIsNarrow(area, 840)
  const leaveAndOpenNote = useLeaveAndOpenNote()
  // Null before the first answer counts as empty. The loading state is checked first below, so the
  // empty message doesn't flash up meanwhile.
  const rows = list?.items ?? []
  // 'none' shows no panel, 'localhost' a banner below the header, and any other value a badge
  // inside the header.
  const { risk } = publicOrigin

  const copy = async (share: ManagedNoteShare) => {
    // A falsy result from the clipboard helper leads to the error toast, so the user doesn't paste
    // old content by mistake.
    if (await copyTextToClipboard(shareUrlOf(share))) toast.success(t('shareManagement.copied'))
    else toast.error(t('shareManagement.copyFailed'))
  }

  // Opens the note only if it can be shown. A share can outlive its note, so both obstacles are
  // checked before leaving the page.
  const showNote = ({ noteId, noteTitle, noteMissing, noteIsTrashed }: ManagedNoteShare) => {
    // A missing note takes precedence: if both flags are set, the message says that it is missing,
    // not that it is in the trash.
    if (noteMissing || noteIsTrashed) {
      toast.warning(t(noteMissing ? 'shareManagement.noteMissing' : 'shareManagement.noteTrashed'))
      return
    }
    // The title is passed along from the row, as the note itself hasn't been loaded here.
    leaveAndOpenNote(noteId, {
      summary: { title: noteTitle },
      // The error's own message is preferred, with the translated text as the fallback handed to
      // `messageOf`.
      onError: (error) => toast.error(messageOf(error, t('shareManagement.noteFailed'))),
    })
  }

  // Binds one share to the page's handlers. Cards and table rows receive the same props, so a new
  // action has to be wired up only here.
  const rowProps = (share: ManagedNoteShare): ShareRowProps => ({
    share,
    // `void` drops the promise, since the row callbacks return nothing. `copy` reports its result
    // through a toast.
    onCopy: () => void copy(share),
    onOpen: () => openInNewTab(shareUrlOf(share)),
    onOpenNote: () => showNote(share),
    // Only stores the share; the dialog is mounted by the condition at the end of the markup.
    onEdit: () => setEditedShare(share),
    onAction: (action) => void runAction(share, action),
  })
  // The list area shows the first state that applies: loading, error, empty, cards, table. Only
  // 'loading' replaces the rows. While `busy` is 'refreshing' the old rows stay visible and the
  // refresh icon spins, which is why retrying after an error asks for 'loading' explicitly. The
  // pager is left out during loading, after an error and when the total is 0.
  return (
    <section className="flex min-h-0 min-w-0 flex-1 flex-col bg-bg">
      <PageHeader
        title={t('shareManagement.title')}
        detail={<span className="hidden @2xl:inline">{t('shareManagement.subtitle')}</span>}
      >
        {risk !== 'none' && risk !== 'localhost' && <PublicOriginPanel publicOrigin={publicOrigin} variant="badge" />}
        <Button
          size="sm"
          variant="ghost"
          aria-label={t('shareManagement.refresh')}
          disabled={busy !== null}
          icon={<RefreshCw className={clsx(busy === 'refreshing' && 'animate-spin')} />}
          onClick={refresh}
        >
          <span className="max-md:hidden">{t('shareManagement.refresh')}</span>
        </Button>
      </PageHeader>
      {risk === 'localhost' && <PublicOriginPanel publicOrigin={publicOrigin} variant="banner" />}
      <Counts stats={list?.stats} />
      <Filters management={management} />

      <div
        ref={area}
        aria-busy={busy !== null}
        className="@container min-h-0 flex-1 overflow-auto border-line border-t"
      >
        {busy === 'loading' ? (
          <WaitingLine className="py-16">{t('shareManagement.loading')}</WaitingLine>
        ) : error ? (
          <EmptyState
            failed
            icon={<CloudOff />}
            title={error}
            action={<Button onClick={() => void management.load('loading')}>{t('shareManagement.retry')}</Button>}
            className="py-16!"
          />
        ) : rows.length === 0 ? (
          <EmptyState
            icon={<Share2 />}
            title={t('shareManagement.empty')}
            description={t('shareManagement.emptyHint')}
            className="py-16!"
          />
        ) : isNarrow ? (
          <ul>
            {rows.map((share) => (
              <ShareManagementCard key={share.id} {...rowProps(share)} />
            ))}
          </ul>
        ) : (
          <table className="w-full border-collapse">
            <thead className="sticky top-0 z-10 bg-bg text-left text-tertiary text-xs">
              <tr className="h-[30px] shadow-[inset_0_-1px_var(--color-border)]">
                {columns.map((column, index) => (
                  <th
                    key={column}
                    className={clsx(
                      'font-semibold',
                      index === 0 && 'w-[30%] min-w-[268px] pl-6',
                      // Hidden first on narrow screens, in favour of the titles.
                      ['security', 'access'].includes(column) && '@max-[1080px]:hidden',
                    )}
                  >
                    {t(`shareManagement.${column}`)}
                  </th>
                ))}
              </tr>
            </thead>
            <tbody>
              {rows.map((share) => (
                <ShareManagementTableRow key={share.id} {...rowProps(share)} />
              ))}
            </tbody>
          </table>
        )}
      </div>
      {busy !== 'loading' && !error && (list?.total ?? 0) > 0 && <Pages management={management} />}

      {editedShare && (
        <NoteShareDialog
          noteId={editedShare.noteId}
          noteTitle={editedShare.noteTitle || t('shareManagement.noteDeleted')}
          initialShareId={editedShare.id}
          onClose={() => {
            // Unmounts the dialog, so the next share to be edited starts with a fresh one.
            setEditedShare(null)
            // Links may have been changed, created or deleted in the dialog. It isn't tracked
            // whether that happened, so closing without changes refreshes as well.
            void refresh()
          }}
        />
      )}
    </section>
  )
}

/** Without numbers until `stats` is loaded. */
function Counts({ stats }: { stats?: ShareStats }) {
  const { t } = useTranslation()
  // Sums up the links that stopped working without being switched off. `revoked` may be absent and
  // then counts as 0: 2 expired and 1 exhausted give 3. Without `stats` the result stays
  // undefined.
  const attention = stats && stats.expired + stats.exhausted + (stats.revoked ?? 0)
  // The first entry is both the React key and the translation key. An undefined number is shown as
  // a dash, but a real 0 stays "0", and a 0 for 'attention' isn't coloured as a warning.
  const counts = [
    ['total', stats?.total],
    ['active', stats?.active],
    ['disabled', stats?.disabled],
    ['attention', attention],
  ] as const
  return (
    <dl className="flex flex-wrap gap-x-9 gap-y-2 px-6 pb-3.5 max-md:gap-x-5 max-md:px-4">
      {counts.map(([label, count]) => (
        <div key={label} className="flex items-baseline gap-2 max-md:flex-col-reverse max-md:gap-0">
          <dt className="order-1 text-tertiary max-md:order-none max-md:text-xs">{t(`shareManagement.${label}`)}</dt>
          <dd
            className={clsx(
              'font-semibold text-xl tabular-nums',
              label === 'attention' && !!attention && 'text-warning',
            )}
          >
            {count ?? '–'}
          </dd>
        </div>
      ))}
    </dl>
  )
}

/**
 * Search field and menus above the list. Each menu passes only the field it changes to
 * `changeFilters`, and the value 'all' stands for no restriction. Status and permission options
 * are derived from the shared lists in `records`, so a new status or permission appears here
 * without further changes.
 */
function Filters({ management }: { management: ShareManagement }) {
  const { t } = useTranslation()
  // The search text is held apart from `filters` and has its own setter.
  const { filters, changeFilters, search, setSearch } = management
  // The exclamation marks make these classes override the sizes that `Select` sets itself.
  const selectClass = 'h-[30px]! w-auto! shrink-0 max-md:h-10!'
  return (
    <div className="flex items-center gap-2 px-6 pb-3 max-md:overflow-x-auto max-md:px-4 max-md:[scrollbar-width:none] md:flex-wrap">
      <SearchField
        label={t('shareManagement.search')}
        placeholder={t('shareManagement.searchHint')}
        value={search}
        onChange={setSearch}
        className="min-w-52! flex-1"
      />
      <Select
        aria-label={t('shareManagement.byStatus')}
        value={filters.status}
        options={[
          { value: 'all' as const, label: t('shareManagement.allStatuses') },
          ...shareStatuses.map((value) => ({ value, label: shareStatusBadge(value).label })),
        ]}
        onValueChange={(status) => changeFilters({ status })}
        className={selectClass}
      />
      <Select
        aria-label={t('shareManagement.byPermission')}
        value={filters.permission}
        options={[
          { value: 'all' as const, label: t('shareManagement.allPermissions') },
          ...sharePermissions.map((value) => ({ value, label: shareLinkPermissionLabel(value) })),
        ]}
        onValueChange={(permission) => changeFilters({ permission })}
        className={selectClass}
      />
      <Select
        aria-label={t('shareManagement.byPassword')}
        value={filters.password}
        options={[
          { value: 'all', label: t('shareManagement.allPasswords') },
          { value: 'yes', label: t('shareManagement.passwordSet') },
          { value: 'no', label: t('shareManagement.noPassword') },
        ]}
        onValueChange={(password) => changeFilters({ password })}
        className={selectClass}
      />
      <Select
        aria-label={t('shareManagement.sortField')}
        value={filters.sort}
        options={(['updatedAt', 'createdAt', 'expiresAt', 'noteTitle'] as const).map((value) => ({
          value,
          label: t(`shareManagement.${value}`),
        }))}
        onValueChange={(sort) => changeFilters({ sort })}
        className={clsx(selectClass, 'xl:ml-3')}
      />
      <Select
        aria-label={t('shareManagement.sortOrder')}
        value={filters.order}
        options={(['desc', 'asc'] as const).map((value) => ({ value, label: t(`shareManagement.${value}`) }))}
        onValueChange={(order) => changeFilters({ order })}
        className={selectClass}
      />
    </div>
  )
}

/**
 * Page navigation with a summary text. It is rendered only if the total is above 0, so the
 * fallback to 0 below just satisfies the type.
 */
function Pages({ management }: { management: ShareManagement }) {
  const { t } = useTranslation()
  const { filters, changeFilters, list, pages } = management
  // Taken from the filters rather than from `list.page`: it is the page that was asked for.
  // Choosing another one is therefore an ordinary filter change.
  const { page } = filters
  const message = t('shareManagement.pages', { total: list?.total ?? 0, page, pages })
  return <Pager page={page} pageCount={pages} text={message} onChange={(next) => changeFilters({ page: next })} />
}
