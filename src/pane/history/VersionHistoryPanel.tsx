/*
 * Shows a note's earlier versions in a list beside a preview, and lets the user restore one or
 * clear the history. Selecting a row loads its full content, and a request tracker drops answers
 * that a later selection or clearing has overtaken. Restoring first saves pending edits, then asks
 * the server, passes the restored note to the caller and closes the dialog. Restoring and clearing
 * both take a second click. The restoring state lives in the panel, because it also blocks
 * closing.
 */
import clsx from 'clsx'
import { CloudOff, History, X } from 'lucide-react'
import { type ReactNode, type Ref, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { Note } from '@/api/records'
import { ApiError } from '@/api/request'
import type { NoteVersion } from '@/api/routes/sharing'
import { messageOf } from '@/lib/errors'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { MarkdownPreview } from '@/markdown/preview/MarkdownPreview'
import { RelativeTime } from '@/notes/RelativeTime'
import { toast } from '@/shell/feedback'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { ErrorLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { onFirstClick } from '@/ui/onFirstClick'
import { ScrollArea } from '@/ui/ScrollArea'
import { Spinner } from '@/ui/Spinner'
import { moveFocusByArrowKey } from '../NotebookPicker'
import { type NoteVersions, useVersions } from './useVersions'
import { formatVersionTime, getContentFormatLabel, getVersionPreviewText } from './versionText'
import '../texts'

interface VersionHistoryPanelProps {
  noteId: string
  noteTitle: string
  /** Why versions can be viewed but not restored. */
  readOnlyReason?: 'lock' | 'trash'
  /** Saves everything typed to the server, or rejects. */
  beforeRestore(): Promise<void>
  /**
   * Receives the note as the server returned it, just before `onClose` is called.
   */
  onRestore(restored: Note): void
  onClose(): void
}

/**
 * Exists from the moment a row is clicked: first with the version from the list, then with the
 * full one from the server.
 */
interface SelectedVersion {
  version: NoteVersion
  /** undefined while it is loading. */
  markdown?: string
}

/**
 * `label` is the ending of a translation key, so `guest_edit` is looked up as
 * `versions.typeGuestEdit`. The literal types let the compiler check the assembled key.
 */
const labels: Record<NoteVersion['changeType'], { label: 'Edit' | 'Restore' | 'Comment' | 'GuestEdit'; tone: string }> =
  {
    edit: { label: 'Edit', tone: 'text-quaternary' },
    restore: { label: 'Restore', tone: 'text-success' },
    comment: { label: 'Comment', tone: 'text-accent-strong' },
    guest_edit: { label: 'GuestEdit', tone: 'text-warning' },
  }

/** The previous versions of a note, which can be viewed, restored and deleted. */
export function VersionHistoryPanel(props: VersionHistoryPanelProps) {
  const { noteId, noteTitle, onClose } = props
  const { t } = useTranslation()
  const list = useVersions(noteId)
  const [selected, setSelected] = useState<SelectedVersion | null>(null)
  // `useState` calls `trackLatestRequest` once and keeps the function it returns, so all renders
  // share one tracker. Calling `beginRequest` outdates earlier requests and returns a check for
  // the new one.
  const [beginRequest] = useState(trackLatestRequest)
  // Held here rather than in the restore buttons because the dialog and its close button need it
  // too.
  const [isRestoring, setRestoring] = useState(false)
  const listRef = useRef<HTMLDivElement>(null)
  // While the first page is loading or has failed, a total of 0 says nothing about the note, so
  // the header leaves out the count. A total above 0 is shown in any state.
  const isTotalKnown = list.state === 'ready' || list.total > 0

  const select = async (version: NoteVersion) => {
    // Comes before the check for a repeated click on purpose: closing a preview must also outdate
    // its pending answer, which would otherwise open it again.
    const isLatest = beginRequest()
    if (selected?.version.id === version.id) {
      setSelected(null)
      return
    }
    // Shows title, time and restore button at once from the list's data. Without `markdown`, the
    // preview displays a spinner in place of the text.
    setSelected({ version })
    try {
      const full = await api.getNoteVersion(noteId, version.id)
      // If version 7 is clicked while version 5 is still loading, the answer for 5 fails this
      // check and can't replace the preview of 7.
      if (isLatest()) setSelected({ version: full, markdown: getVersionPreviewText(full) })
    } catch (error) {
      console.error('加载版本内容失败:', error)
      // The failure message takes the place of the text, so the spinner ends and the version stays
      // selected.
      if (isLatest()) setSelected({ version, markdown: t('versions.loadFailed') })
    }
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={t('versions.title')}
      isTitleHidden
      size="xl"
      // Keep the dialog open: text typed before the restored content arrives would be lost.
      dismissible={!isRestoring}
      initialFocus={listRef}
      className="md:h-[744px]"
    >
      <header className="flex h-[60px] shrink-0 items-center gap-2.5 border-line border-b pr-3 pl-5 max-md:pr-1.5 max-md:pl-4">
        <History className="size-[18px] shrink-0 text-tertiary max-md:hidden" />
        <div className="min-w-0 flex-1">
          <p aria-hidden className="truncate font-semibold text-lg leading-5 tracking-tight">
            {t('versions.title')}
          </p>
          <p className="truncate text-sm text-tertiary tabular-nums">
            {noteTitle || t('versions.noTitle')}
            {isTotalKnown && ` · ${t('versions.countLabel', { count: list.total })}`}
          </p>
        </div>
        {list.mayClear && list.total > 0 && (
          <ClearButtons
            noteId={noteId}
            onCleared={() => {
              // Outdates a version that is still loading, as its late answer would bring a deleted
              // version back into the preview.
              beginRequest()
              list.clearList()
              setSelected(null)
            }}
          />
        )}
        <IconButton
          size="md"
          label={t('common.close')}
          title=""
          disabled={isRestoring}
          onClick={onClose}
          className="max-md:size-11"
        >
          <X />
        </IconButton>
      </header>
      <div className="flex min-h-0 flex-1 max-md:flex-col">
        <VersionList ref={listRef} list={list} selectedId={selected?.version.id} onSelect={select} />
        {list.total === 0 ? null : selected ? (
          <Preview
            key={selected.version.id}
            {...props}
            {...selected}
            isRestoring={isRestoring}
            setRestoring={setRestoring}
          />
        ) : (
          <p className="grid min-h-0 flex-1 place-items-center bg-bg p-6 text-center text-tertiary">
            {t('versions.selectHint')}
          </p>
        )}
      </div>
    </Dialog>
  )
}

/** Deletes the history after a second click as confirmation. */
function ClearButtons({ noteId, onCleared }: { noteId: string; onCleared(): void }) {
  const { t } = useTranslation()
  // The first click only sets this, which swaps the button for a cancel and confirm pair. Nothing
  // is deleted until the second.
  const [isAsking, setAsking] = useState(false)
  const [isClearing, setClearing] = useState(false)
  const clear = async () => {
    setClearing(true)
    try {
      const { count } = await api.clearNoteVersions(noteId)
      // The list is emptied only after the server has confirmed the deletion, so a failure leaves
      // it as it was.
      onCleared()
      toast.success(t('versions.clearSuccess', { count }))
    } catch (error) {
      console.error('清空版本历史失败:', error)
      const reason = messageOf(error, '')
      toast.error(`${t('versions.clearFailed')}${reason ? `: ${reason}` : ''}`)
      // `isAsking` stays true after a failure, so the confirm button remains and can be pressed
      // again.
      setClearing(false)
    }
  }

  if (!isAsking) {
    return (
      <Button size="sm" variant="ghost" onClick={() => setAsking(true)} className="hover:text-danger">
        {t('versions.clear')}
      </Button>
    )
  }
  return (
    <>
      <Button size="sm" variant="ghost" disabled={isClearing} onClick={() => setAsking(false)}>
        {t('versions.cancel')}
      </Button>
      <Button size="sm" variant="destructive" busy={isClearing} onClick={onFirstClick(clear)}>
        {t('versions.clearConfirmTitle')}
      </Button>
    </>
  )
}

interface VersionListProps {
  ref: Ref<HTMLDivElement>
  list: NoteVersions
  selectedId: string | undefined
  onSelect(version: NoteVersion): void
}

/**
 * Renders the loaded rows followed by a single footer, which stands for whatever the list is
 * doing: loading, failed, empty or waiting to be scrolled further.
 */
function VersionList({ ref, list, selectedId, onSelect }: VersionListProps) {
  const { t } = useTranslation()
  const { versions, total, state, loadMore } = list
  // One button serves both kinds of failure, since `loadMore` is used for the first page as well
  // as for later ones.
  const retry = (
    <Button size="sm" variant="outline" onClick={loadMore}>
      {t('versionPanel.retry')}
    </Button>
  )
  // The order of these cases matters. Failure is tested before a total of 0, because a first page
  // that couldn't be loaded must not be presented as an empty history. If all versions are loaded,
  // the footer stays null.
  let listFooter: ReactNode = null
  if (state === 'loading') listFooter = <Spinner label={t('common.loading')} className="mx-auto my-5" />
  else if (state === 'failed' && versions.length > 0) {
    // Rows already loaded stay usable, so the error takes just one line below them instead of the
    // large empty state.
    listFooter = (
      <ErrorLine
        text={
          <>
            {t('versionPanel.listFailed')}
            {retry}
          </>
        }
        className="mt-1 flex items-center justify-between gap-2"
      />
    )
  } else if (state === 'failed') {
    listFooter = <EmptyState failed icon={<CloudOff />} title={t('versionPanel.listFailed')} action={retry} />
  } else if (total === 0) {
    listFooter = <EmptyState icon={<History />} title={t('versions.empty')} description={t('versions.emptyHint')} />
  } else if (versions.length < total) listFooter = <LoadMoreSentinel key={versions.length} onVisible={loadMore} />
  return (
    <ScrollArea
      ref={ref}
      tabIndex={-1}
      onKeyDown={moveFocusByArrowKey}
      className={clsx(
        'p-1.5 outline-none',
        // Uses the full width if there are no versions.
        total === 0 ? 'flex-1' : 'shrink-0 border-line max-md:h-[262px] max-md:border-b md:w-[336px] md:border-r',
      )}
    >
      {versions.map((version) => (
        <VersionRow
          key={version.id}
          version={version}
          selected={version.id === selectedId}
          onSelect={() => onSelect(version)}
        />
      ))}
      {listFooter}
    </ScrollArea>
  )
}

/** Calls `onVisible` when the end of the list is scrolled into view. */
function LoadMoreSentinel({ onVisible }: { onVisible(): void }) {
  const sentinel = useRef<HTMLDivElement>(null)
  // Always calls the newest `onVisible` without being a dependency, so the observer needn't be
  // rebuilt on each render.
  const notifyVisible = useEffectEvent(onVisible)
  // An observer reports once right after it starts observing. As the list keys this component by
  // the number of loaded versions, each new page brings a new observer, and loading goes on if the
  // end is still in view. One that lived on would stay silent, because nothing about its
  // visibility had changed.
  useEffect(() => {
    // Measures against the scrolling parent, enlarged by 200px, so the next page is requested
    // shortly before the end is reached.
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && notifyVisible(), {
      root: sentinel.current?.parentElement ?? null,
      rootMargin: '200px',
    })
    if (sentinel.current) observer.observe(sentinel.current)
    return () => observer.disconnect()
  }, [])
  return <div ref={sentinel} className="h-px" />
}

interface VersionRowProps {
  version: NoteVersion
  selected: boolean
  onSelect(): void
}

function VersionRow({ version, selected, onSelect }: VersionRowProps) {
  const { t } = useTranslation()
  // A change type without an entry in `labels` is shown as an edit instead of breaking the row.
  const { label, tone } = labels[version.changeType] ?? labels.edit
  return (
    <button
      type="button"
      aria-pressed={selected}
      onClick={onSelect}
      className={clsx(
        'flex h-[54px] w-full flex-col justify-center gap-0.5 rounded-button px-2.5 text-left text-secondary text-sm focus-visible:outline-offset-[-2px] max-md:h-14',
        selected ? 'bg-active' : 'hover:bg-hover',
      )}
    >
      <span className="flex w-full items-center leading-[18px] tabular-nums">
        <span className={clsx('w-[66px] shrink-0 truncate font-medium text-xs', tone)}>
          {t(`versions.type${label}`)}
        </span>
        <span className="font-semibold text-base text-primary">v{version.version}</span>
        <span className="ml-auto text-quaternary text-xs">
          <RelativeTime value={version.createdAt} format={formatVersionTime} />
        </span>
      </span>
      <span className="flex w-full min-w-0 gap-2 leading-[18px]">
        <span className="max-w-full shrink-0 truncate">{version.title || t('versions.noTitle')}</span>
        {version.changeSummary && <span className="truncate text-quaternary">{version.changeSummary}</span>}
      </span>
    </button>
  )
}

interface RestoreProps extends VersionHistoryPanelProps {
  isRestoring: boolean
  /**
   * Writes the panel's state: true when a restore starts, false again only if it fails.
   */
  setRestoring(isRestoring: boolean): void
}

/**
 * Tells three cases apart: undefined `markdown` is still loading, blank text gets a note that the
 * version is empty, and anything else is rendered. The panel keys this component by version id, so
 * a confirmation begun for one version doesn't carry over to the next.
 */
function Preview({ version, markdown, ...restoreProps }: RestoreProps & SelectedVersion) {
  const { t } = useTranslation()
  return (
    <section className="flex min-h-0 min-w-0 flex-1 flex-col bg-bg">
      <header className="flex shrink-0 items-start gap-2 pt-[18px] pr-5 pl-8 max-md:pt-4 max-md:pr-4 max-md:pl-6">
        <div className="min-w-0 flex-1">
          <h3 className="truncate font-semibold text-[22px] text-primary leading-[30px] tracking-tight max-md:text-xl">
            {version.title || t('versions.noTitle')}
          </h3>
          <p className="mt-0.5 flex flex-wrap items-center gap-2 text-sm text-tertiary tabular-nums">
            {t('versions.versionLabel', { version: version.version })} ·{' '}
            <RelativeTime value={version.createdAt} format={formatVersionTime} />
            <Badge>{getContentFormatLabel(version.contentFormat)}</Badge>
          </p>
        </div>
        <RestoreButtons {...restoreProps} versionId={version.id} />
      </header>
      <div className="min-h-0 flex-1 px-2 max-md:px-0">
        {markdown === undefined ? (
          <Spinner label={t('common.loading')} className="mx-auto my-10 size-5" />
        ) : markdown.trim() ? (
          <MarkdownPreview markdown={markdown} compact isMain className="pb-4" />
        ) : (
          <p className="px-6 py-4 text-tertiary">{t('versions.emptyContent')}</p>
        )}
      </div>
    </section>
  )
}

/**
 * Shows the reason if restoring isn't possible, otherwise one button that turns into a cancel and
 * confirm pair.
 */
function RestoreButtons({
  noteId,
  versionId,
  readOnlyReason,
  beforeRestore,
  onRestore,
  onClose,
  isRestoring,
  setRestoring,
}: RestoreProps & { versionId: string }) {
  const { t } = useTranslation()
  const [isAsking, setAsking] = useState(false)

  // Saving and restoring have separate catch blocks because they fail differently: after a failed
  // save, no restore has been requested, and the message says that the text wasn't saved.
  const restore = async () => {
    setRestoring(true)
    try {
      // Has to finish before the restore request, so that what was just typed is on the server
      // when the old version replaces it.
      await beforeRestore()
    } catch (error) {
      console.error('恢复版本失败:', error)
      toast.error(t('versionPanel.notSaved'))
      setRestoring(false)
      return
    }
    try {
      onRestore(await api.restoreNoteVersion(noteId, versionId))
      // The restoring state isn't cleared on success, which keeps the dialog locked until the
      // caller removes it.
      onClose()
    } catch (error) {
      console.error('恢复版本失败:', error)
      // Show error messages of the server, but not those of the network.
      const reason = error instanceof ApiError && error.status ? ` ${error.message}` : ''
      toast.error(t('versionPanel.restoreFailed', { reason }))
      // Unlocks the dialog but leaves the confirm button in place for another try.
      setRestoring(false)
    }
  }

  // Stands below the `useState` calls since React needs the same hooks on every render, and the
  // reason can change while the panel is open.
  if (readOnlyReason)
    return <p className="max-w-44 pt-1.5 text-right text-sm text-tertiary">{t(`versionPanel.${readOnlyReason}`)}</p>
  if (!isAsking) {
    return (
      <Button size="sm" variant="outline" onClick={() => setAsking(true)} className="max-md:h-9">
        {t('versions.restore')}
      </Button>
    )
  }
  return (
    <>
      <Button size="sm" variant="ghost" disabled={isRestoring} onClick={() => setAsking(false)} className="max-md:h-9">
        {t('versions.cancel')}
      </Button>
      <Button size="sm" busy={isRestoring} onClick={onFirstClick(restore)} className="max-md:h-9">
        {t('versions.restoreConfirm')}
      </Button>
    </>
  )
}
