/*
 * Shows one day of the journal: its note, its moments, the pages that link to it, a month to
 * navigate in, and the child notes. `useJournalDay` loads the day for the selected date and scope,
 * and the child notes are found in the tree of the journal's space. The parent owns the date and
 * the scope, so navigation leaves through callbacks and returns as new props. Opening the journal
 * and opening a linked note share one tracker: a later request or leaving the page outdates the
 * earlier one, which then no longer navigates.
 */
import clsx from 'clsx'
import {
  BrushCleaning,
  ChevronLeft,
  ChevronRight,
  Clock,
  Files,
  FileText,
  FolderTree,
  Link,
  Lock,
  NotebookPen,
  Plus,
  RefreshCw,
  Type,
  Undo2,
  Zap,
} from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { isWritableNote, type Note } from '@/api/records'
import type { DiaryPost } from '@/api/routes/diary'
import type { NoteBacklink } from '@/api/routes/notes'
import { personalWorkspace } from '@/api/session'
import { useToday } from '@/lib/clock'
import { addDaysToDateKey, addMonthsToDateKey, getMonthDays } from '@/lib/dateKeys'
import { announce } from '@/lib/events'
import { formatDayAndTime, formatFullDay, formatMonth } from '@/lib/formatDate'
import { parseServerDate } from '@/lib/serverTime'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { useOpenNote } from '@/notes/commands/openNote'
import { excerptNoteContent, notePlainText } from '@/notes/journals/excerpt'
import { getOrCreateJournal, type JournalScope, resolveJournalScope } from '@/notes/journals/journals'
import { registerNewNote } from '@/notes/newNote'
import { spaceNotebookId } from '@/notes/notebookPaths'
import { createNoteAtOnce } from '@/offline'
import { toast } from '@/shell/feedback'
import { failureMessage } from '@/tree/treeStore'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Spinner, WaitingLine } from '@/ui/Spinner'
import { switchWorkspace, useMayWriteInSpace } from '@/workspace/workspaces'
import { weekdayKeys } from '../moments/calendar/MomentsCalendar'
import { MomentImageGrid, MomentVideo } from '../moments/card/MomentMedia'
import { momentMediaList, momentPlainText } from '../moments/media'
import { formatMomentClock } from '../moments/momentTime'
import { momentMoodEmoji } from '../moments/moods'
import { useJournalArchive } from './useJournalArchive'
import { getJournalSpace, useJournalDay, useSpaceTree } from './useJournalDay'
import './texts'
import '../texts'

interface DailyJournalViewProps {
  /**
   * A key in the form `YYYY-MM-DD`. The code below splits it at the dashes and cuts it by
   * position, so the order and the leading zeros matter.
   */
  selectedDate: string
  /** Increases each time the user opens a day, so that a day already shown is loaded again. */
  reloadKey: number
  onDateChange(day: string): void
  /**
   * The space is that of the journal, which can differ from the active one: a personal journal can
   * be shown while a workspace is active.
   */
  onWriteMoment(day: string, workspaceId: string): void
  journalScope: JournalScope
  onJournalScopeChange(scope: JournalScope): void
  /** `null` in the personal space. */
  activeWorkspaceId: string | null
}

/**
 * Limits the rows, not the figure in the overview: with 11 child notes the figure says 11 and the
 * list has 8 rows.
 */
const maxChildren = 8
/**
 * Also limits just the rows. The overview counts all links that were loaded.
 */
const maxBacklinks = 8

export function DailyJournalView({
  selectedDate,
  reloadKey,
  onDateChange,
  onWriteMoment,
  journalScope: scope,
  onJournalScopeChange,
  activeWorkspaceId,
}: DailyJournalViewProps) {
  const { t } = useTranslation()
  const today = useToday()
  // `day` is null as long as nothing is loaded. The page then shows a spinner, or the error if
  // `hasFailed` is set. A loaded day comes first, so it stays visible even if `hasFailed` is set.
  const { day, hasFailed, reload } = useJournalDay(selectedDate, scope, reloadKey)
  // The tree of the journal's space, not of the active one, or the child notes of a personal
  // journal would be missing inside a workspace.
  const nodes = useSpaceTree(getJournalSpace(scope))
  const archive = useJournalArchive(reload)
  const openNote = useOpenNote()
  // While true, a waiting line replaces the whole view.
  const [isOpening, setOpening] = useState(false)
  const [isCreatingChild, setCreatingChild] = useState(false)

  const isWorkspaceJournal = scope.kind === 'workspace'
  // Null while the day loads and also for a day without a journal. To tell the two apart, check
  // `day`.
  const note = day?.note ?? null
  // If set, the child notes and the links are hidden, but the moments of the day stay visible.
  const lockedFolder = day?.lockedFolder
  // Counts as writable until the day is loaded, so the sidebar doesn't say "read-only" in the
  // meantime. `createChild` stops even so, because there is no `node` yet.
  const canWrite = day?.canWrite ?? true
  // Tree nodes have their own ids, so the journal's node is found by the resource it stands for,
  // with type and id compared together. The result is null without a note and undefined if the
  // tree doesn't contain it; the code below treats both alike.
  const node = note && nodes.find(({ resourceType, resourceId }) => resourceType === 'note' && resourceId === note.id)
  // For a day that is loading or locked, the figures for characters and child notes show a dash. A
  // 0 would look like an empty journal.
  const isShown = day !== null && !lockedFolder
  // `parentId` refers to the id of a tree node, not of a note. Deleted nodes can still be in the
  // tree, marked by `isDeleted`, and must not be listed or counted.
  const children = node ? nodes.filter(({ parentId, isDeleted }) => parentId === node.id && isDeleted === 0) : []
  const spaceLabel = t(isWorkspaceJournal ? 'dailyRecords.workspace' : 'dailyRecords.personal')

  // One tracker for the life of the view. Each call starts a new request and returns a function
  // that tells whether it is still the latest.
  const [beginOpening] = useState(trackLatestRequest)
  // Drops notes that arrive later: the user may be writing on another page.
  useEffect(() => () => void beginOpening(), [beginOpening])

  const openJournalNote = (journalNote: Note, isNew = false) => {
    // The space changes before the note opens, because the note may belong to another space than
    // the active one. A note without a workspace id counts as personal.
    switchWorkspace(journalNote.workspaceId || personalWorkspace)
    openNote(journalNote.id, { note: journalNote, isNew, showsFolderInList: true })
  }

  // Serves the button for an existing journal as well as the one that creates it.
  // `getOrCreateJournal` finds or creates the entry, `getNote` then loads the whole note by its
  // id, and `existed` decides on the message.
  const openJournal = async () => {
    setOpening(true)
    // Taken before the first await, so that leaving the page during either request is noticed. The
    // journal may then have been created without being opened.
    const isLatest = beginOpening()
    // True for a day without a journal, but also for a journal that exists and has no text. Worked
    // out before the requests, from the day as the user saw it on clicking.
    const startsWriting = canWrite && !note?.contentText
    try {
      const entry = await getOrCreateJournal(selectedDate, scope)
      const journal = await api.getNote(entry.id)
      // One check after both requests is enough, since nothing between them changes the page.
      if (!isLatest()) return
      // Registered before the note opens, so that the mark is in place by then.
      if (startsWriting) registerNewNote(journal.id, 'text')
      openJournalNote(journal, !entry.existed)
      // The first key is for a journal that existed, the second for a new one. `as const` keeps
      // the keys as literal types instead of plain strings.
      const [openedKey, createdKey] = isWorkspaceJournal
        ? (['dailyRecords.openedWorkspace', 'dailyRecords.createdWorkspace'] as const)
        : (['dailyRecords.opened', 'dailyRecords.created'] as const)
      toast.success(t(entry.existed ? openedKey : createdKey))
    } catch (error) {
      toast.error(failureMessage(error, 'dailyRecords.createFailed'))
    } finally {
      // In `finally` because of the early return above: an outdated request would otherwise leave
      // the waiting line in place of the view.
      setOpening(false)
    }
  }

  // Needs the right to write and a journal to hang the child on. The right is checked first, so a
  // reader isn't told to create a journal that they may not create.
  const createChild = async () => {
    if (!canWrite) {
      toast.info(t('dailyRecords.childRefused'))
      return
    }
    // Also the case while the day or the tree is still loading, so the same hint appears then.
    if (!node) {
      toast.info(t('dailyRecords.journalFirst'))
      return
    }
    // Disables both buttons that create a child, so a second click doesn't make a second note.
    setCreatingChild(true)
    try {
      const title = t('dailyRecords.newChild')
      const { notebookId } = note ?? { notebookId: spaceNotebookId(getJournalSpace(scope)) }
      // The parent is given as the tree node's id, in line with the filter for `children` above.
      // The note is created in the journal's space, whichever space is active.
      const child = await createNoteAtOnce({ notebookId, parentId: node.id, title }, getJournalSpace(scope))
      // The child has just a default title, so it is marked with `title`, where a journal without
      // text is marked with `text`.
      registerNewNote(child.id, 'title')
      openJournalNote(child, true)
      toast.success(t('dailyRecords.childCreated'))
    } catch (error) {
      toast.error(failureMessage(error, 'dailyRecords.childFailed'))
    }
    // Reached after a failure too, because the `catch` doesn't throw again.
    setCreatingChild(false)
  }

  // Serves the linked pages and the child notes of the sidebar. There is no waiting line here, so
  // the view stays usable while the note loads. If the user clicks one page and then another, the
  // answer for the first is dropped and the second opens.
  const openLinkedNote = async (noteId: string) => {
    const isLatest = beginOpening()
    try {
      const linked = await api.getNote(noteId)
      if (isLatest()) openJournalNote(linked)
    } catch (error) {
      toast.error(failureMessage(error, 'dailyRecords.openFailed'))
    }
  }

  // This return has to stay below all hooks, since React needs the same hooks in each render. The
  // line is invisible for its first 150 ms, so a quick answer doesn't make it flash.
  if (isOpening) {
    return (
      <WaitingLine className="flex-1 animate-fade-in [animation-delay:150ms] [animation-fill-mode:backwards]">
        {t('dailyRecords.opening')}
      </WaitingLine>
    )
  }
  // Without a note or a readable time there is no date, and the line with the last change is left
  // out.
  const updatedAt = parseServerDate(note?.updatedAt)
  // Kept as strings for the path, so March stays `03` and doesn't become `3`.
  const [year, month] = selectedDate.split('-')
  const buttonProps = { size: 'sm', variant: 'ghost' } as const
  // The card of the day tests `note` first, then the locked folder, and offers to create a journal
  // if neither is there. The scope switch needs an active workspace, as the personal space has no
  // second scope. Organizing and cleaning are offered for the personal journal alone. The
  // character figure spreads the text into an array and so counts code points: a letter and an
  // emoji such as 😀 give 2, where `length` would give 3.
  return (
    <div className="flex min-h-0 flex-1 max-lg:flex-col max-lg:overflow-y-auto">
      <div className="min-w-0 lg:flex-1 lg:overflow-y-auto">
        <div className="mx-auto w-full max-w-[760px] space-y-4 px-4 pt-3 pb-8 md:px-8">
          {activeWorkspaceId && (
            <section data-journal-scope-switch className="flex flex-wrap items-center justify-between gap-2">
              <p>
                <span className="mr-2 font-semibold">{t('dailyRecords.scope')}</span>
                <span className="text-tertiary">{t('dailyRecords.scopeHint')}</span>
              </p>
              <SegmentedChoice
                look="raised"
                label={t('dailyRecords.scope')}
                value={scope.kind}
                options={[
                  { value: 'personal', label: t('dailyRecords.personal') },
                  { value: 'workspace', label: t('dailyRecords.workspace') },
                ]}
                onChange={(kind) =>
                  onJournalScopeChange(resolveJournalScope(kind === 'personal' ? personalWorkspace : activeWorkspaceId))
                }
              />
            </section>
          )}
          <header>
            <div className="-ml-2 flex items-center">
              <Button
                {...buttonProps}
                icon={<ChevronLeft />}
                onClick={() => onDateChange(addDaysToDateKey(selectedDate, -1))}
              >
                {t('dailyRecords.previousDay')}
              </Button>
              <Button {...buttonProps} onClick={() => onDateChange(today)}>
                {t('dailyRecords.today')}
              </Button>
              <Button {...buttonProps} onClick={() => onDateChange(addDaysToDateKey(selectedDate, 1))}>
                {t('dailyRecords.nextDay')}
                <ChevronRight />
              </Button>
            </div>
            <h2 className="flex flex-wrap items-center gap-3 pt-1 pb-1.5 font-semibold text-2xl">
              {formatFullDay(selectedDate)}
              {selectedDate === today && <Badge tone="accent">{t('dailyRecords.today')}</Badge>}
            </h2>
            <div className="-ml-2 flex items-center">
              {!isWorkspaceJournal && (
                <>
                  <Button
                    {...buttonProps}
                    icon={<FolderTree />}
                    title={t('journalArchive.organizeHint')}
                    busy={archive.busy === 'organize'}
                    onClick={archive.organize}
                  >
                    <span className="max-md:sr-only">{t('journalArchive.organize')}</span>
                  </Button>
                  <Button
                    {...buttonProps}
                    icon={<BrushCleaning />}
                    title={t('journalArchive.cleanHint')}
                    busy={archive.busy === 'clean'}
                    disabled={archive.busy === 'organize'}
                    onClick={archive.clean}
                  >
                    <span className="max-md:sr-only">{t('journalArchive.clean')}</span>
                  </Button>
                  {archive.canUndo && (
                    <Button
                      {...buttonProps}
                      icon={<Undo2 />}
                      title={t('journalArchive.undoHint')}
                      busy={archive.busy === 'undo'}
                      onClick={archive.undo}
                    >
                      <span className="max-md:sr-only">{t('journalArchive.undo')}</span>
                    </Button>
                  )}
                </>
              )}
              <span className="flex-1" />
              <IconButton label={t('dailyRecords.refresh')} onClick={reload}>
                <RefreshCw />
              </IconButton>
            </div>
          </header>
          {day ? (
            <>
              <section className="rounded-card border border-line">
                <header className="flex items-center gap-3 px-4 pt-3">
                  <NotebookPen className="size-4.5 shrink-0 text-accent" />
                  <div className="min-w-0 flex-1">
                    <h3 className="font-semibold">{t('dailyRecords.journalOfDay')}</h3>
                    <p className="truncate text-sm text-tertiary">
                      {t('dailyRecords.path', { space: spaceLabel, year, month, day: selectedDate })}
                    </p>
                  </div>
                  {note && (
                    <Button size="sm" variant="outline" onClick={openJournal}>
                      {t(canWrite ? 'dailyRecords.open' : 'common.open')}
                    </Button>
                  )}
                </header>
                {note ? (
                  <button
                    type="button"
                    onClick={openJournal}
                    className="block w-full rounded-b-card px-4 pt-3 pb-3.5 text-left hover:bg-hover"
                  >
                    <JournalExcerpt
                      text={excerptNoteContent(note.content, note.contentText)}
                      mayWrite={isWritableNote(note)}
                    />
                    {updatedAt && (
                      <span className="mt-3 flex items-center gap-1.5 text-sm text-tertiary">
                        <Clock className="size-3.5" />
                        {t('dailyRecords.updatedAt', {
                          time: formatDayAndTime(updatedAt),
                        })}
                      </span>
                    )}
                  </button>
                ) : lockedFolder ? (
                  <EmptyState
                    icon={<Lock />}
                    title={t('dailyRecords.locked')}
                    description={t('dailyRecords.lockedHint', { name: lockedFolder.name })}
                    action={
                      <Button
                        onClick={() => announce('sorna:unlock-folder', { ...lockedFolder, onUnlocked: () => {} })}
                      >
                        {t('dailyRecords.unlock')}
                      </Button>
                    }
                    className="!py-7"
                  />
                ) : (
                  <EmptyState
                    title={t('dailyRecords.none')}
                    description={t('dailyRecords.noneHint')}
                    action={
                      <Button disabled={!canWrite} onClick={openJournal}>
                        {t(canWrite ? 'dailyRecords.create' : 'dailyRecords.readOnly')}
                      </Button>
                    }
                    className="!py-7"
                  />
                )}
              </section>
              <DayMoments
                moments={day.moments}
                workspaceId={getJournalSpace(scope)}
                onWriteMoment={() => onWriteMoment(selectedDate, getJournalSpace(scope))}
              />
              {!lockedFolder && <LinkedPages backlinks={day.backlinks} onOpen={openLinkedNote} />}
            </>
          ) : hasFailed ? (
            <EmptyState
              failed
              title={t('dailyRecords.loadFailed')}
              action={
                <Button size="sm" variant="outline" onClick={reload}>
                  {t('dailyRecords.refresh')}
                </Button>
              }
            />
          ) : (
            <div className="grid h-60 place-items-center text-tertiary">
              <Spinner />
            </div>
          )}
        </div>
      </div>
      <aside className="shrink-0 divide-y divide-line border-line px-5 max-lg:border-t lg:w-80 lg:overflow-y-auto lg:border-l">
        <MonthCard selectedDate={selectedDate} onDateChange={onDateChange} label={formatMonth(selectedDate)} />
        <section className="py-4">
          <h3 className="pb-2 font-semibold">{t('dailyRecords.overview')}</h3>
          <div className="grid grid-cols-2 gap-3">
            <StatItem icon={<Zap />} value={day?.moments.length ?? '–'} label={t('dailyRecords.momentCount')} />
            <StatItem
              icon={<Type />}
              value={isShown ? [...notePlainText(note?.content ?? '', note?.contentText ?? '')].length : '–'}
              label={t('dailyRecords.characters')}
            />
            <StatItem icon={<Link />} value={day?.backlinks?.length ?? '–'} label={t('dailyRecords.linkedPages')} />
            <StatItem icon={<Files />} value={isShown ? children.length : '–'} label={t('dailyRecords.children')} />
          </div>
        </section>
        {!lockedFolder && (
          <section className="py-4">
            <header className="flex items-center justify-between pb-1">
              <h3 className="font-semibold">{t('dailyRecords.children')}</h3>
              {canWrite && (
                <IconButton label={t('dailyRecords.newChild')} disabled={isCreatingChild} onClick={createChild}>
                  {isCreatingChild ? <Spinner /> : <Plus />}
                </IconButton>
              )}
            </header>
            {children.length === 0 ? (
              <button
                type="button"
                disabled={!canWrite || isCreatingChild}
                onClick={createChild}
                className="w-full rounded-card border border-line border-dashed px-3 py-3.5 text-tertiary hover:bg-hover disabled:pointer-events-none"
              >
                {t(canWrite ? 'dailyRecords.noChildren' : 'dailyRecords.childrenReadOnly')}
              </button>
            ) : (
              children.slice(0, maxChildren).map(({ id, title, resourceId }) => (
                <button
                  key={id}
                  type="button"
                  onClick={() => void openLinkedNote(String(resourceId))}
                  className="-mx-2 flex h-8 w-[calc(100%+1rem)] items-center gap-2 rounded-button px-2 text-left text-secondary hover:bg-hover"
                >
                  <FileText className="size-4 shrink-0 text-faint" />
                  <span className="truncate">{title}</span>
                </button>
              ))
            )}
          </section>
        )}
      </aside>
    </div>
  )
}

/**
 * Consists of spans because it is shown inside a button, where HTML allows no paragraphs. Without
 * text it says that the journal is empty, and the hint to write appears just for users who may do
 * so.
 */
function JournalExcerpt({ text, mayWrite }: { text: string; mayWrite: boolean }) {
  const { t } = useTranslation()
  if (text) return <span className="block whitespace-pre-wrap break-words text-md leading-relaxed">{text}</span>
  return (
    <>
      <span className="block font-medium text-secondary">{t('dailyRecords.emptyText')}</span>
      {mayWrite && <span className="block text-sm text-tertiary">{t('dailyRecords.emptyTextHint')}</span>}
    </>
  )
}

interface DayMomentsProps {
  moments: readonly DiaryPost[]
  /**
   * The space of the journal, used to decide whether the user may write here.
   */
  workspaceId: string
  onWriteMoment(): void
}

/**
 * A day without moments has two forms: for users who may write, the whole empty area is a button
 * that starts a moment; for others it is plain text.
 */
function DayMoments({ moments, workspaceId, onWriteMoment }: DayMomentsProps) {
  const { t } = useTranslation()
  // Asked for the space and not taken from the journal's `canWrite`, which describes the journal
  // of the day.
  const mayWrite = useMayWriteInSpace(workspaceId)
  return (
    <section>
      <header className="flex items-center justify-between border-line border-b pb-1.5">
        <h3 className="font-semibold">{t('dailyRecords.momentsOfDay')}</h3>
        {mayWrite && (
          <button type="button" onClick={onWriteMoment} className="text-accent-strong hover:underline">
            {t('dailyRecords.record')}
          </button>
        )}
      </header>
      {moments.length === 0 && !mayWrite && (
        <p className="px-3 py-5 text-center text-secondary">{t('dailyRecords.noMoments')}</p>
      )}
      {moments.length === 0 && mayWrite && (
        <button
          type="button"
          onClick={onWriteMoment}
          className="w-full rounded-b-card px-3 py-5 text-center hover:bg-hover"
        >
          <span className="block text-secondary">{t('dailyRecords.noMoments')}</span>
          <span className="block text-sm text-tertiary">{t('dailyRecords.noMomentsHint')}</span>
        </button>
      )}
      <ul className="divide-y divide-line">
        {moments.map((moment) => {
          // One list serves the images, the video and the badge.
          const media = momentMediaList(moment)
          // The first video gets a player. With two videos in a moment, the second isn't shown,
          // while all images go to the grid.
          const video = media.find(({ type }) => type === 'video')
          // A moment without text shows a general label instead, and one whose mood has no emoji
          // gets a speech bubble, so the columns of the row stay filled.
          return (
            <li key={moment.id} className="flex items-baseline gap-3 py-1.5">
              <span className="text-tertiary tabular-nums">{formatMomentClock(moment.createdAt)}</span>
              <span>{momentMoodEmoji(moment.mood) || '💬'}</span>
              <div className="min-w-0 flex-1 whitespace-pre-wrap break-words">
                {momentPlainText(moment) || t('diary.mediaEntry')}
                <MomentImageGrid ids={media.filter(({ type }) => type === 'image').map(({ id }) => id)} />
                {video && <MomentVideo id={video.id} />}
              </div>
              {media.length > 0 && <Badge>{t('dailyRecords.hasMedia')}</Badge>}
            </li>
          )
        })}
      </ul>
    </section>
  )
}

interface LinkedPagesProps {
  /**
   * Null if the links couldn't be loaded, an empty list if there are none. The two cases have
   * different texts, so keep them apart.
   */
  backlinks: readonly NoteBacklink[] | null
  onOpen(noteId: string): void
}

function LinkedPages({ backlinks, onOpen }: LinkedPagesProps) {
  const { t } = useTranslation()
  // `!backlinks?.length` holds for null and for an empty list, and the text inside then tells them
  // apart. A row shows the excerpt, or else the text of the link, or else a general sentence. The
  // index can serve as key because the rows hold no state.
  return (
    <section>
      <h3 className="border-line border-b pb-1.5 font-semibold">{t('dailyRecords.backlinks')}</h3>
      {!backlinks?.length && (
        <p className="px-3 py-5 text-center text-sm text-tertiary">
          {t(backlinks ? 'dailyRecords.noBacklinks' : 'dailyRecords.backlinksFailed')}
        </p>
      )}
      <ul className="divide-y divide-line">
        {backlinks?.slice(0, maxBacklinks).map(({ sourceNoteId, title, excerpt, linkText }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a note may link to the day twice
          <li key={index}>
            <button
              type="button"
              onClick={() => onOpen(sourceNoteId)}
              className="flex w-full gap-2.5 py-2 text-left hover:bg-hover"
            >
              <FileText className="mt-0.5 size-4 shrink-0 text-faint" />
              <span className="min-w-0">
                <span className="block truncate font-medium">{title || t('common.untitledNote')}</span>
                <span className="line-clamp-2 text-sm text-tertiary">
                  {excerpt || linkText || t('dailyRecords.linksHere')}
                </span>
              </span>
            </button>
          </li>
        ))}
      </ul>
    </section>
  )
}

interface MonthCardProps {
  selectedDate: string
  /**
   * The name of the month, already formatted by the parent.
   */
  label: string
  onDateChange(day: string): void
}

/**
 * Has no month of its own: the arrows move the selected day by a month, so paging also opens the
 * journal of another day.
 */
function MonthCard({ selectedDate, label, onDateChange }: MonthCardProps) {
  const { t } = useTranslation()
  // The first seven characters of a key are its year and month. A cell that differs there belongs
  // to a neighbouring month: it is dimmed but can still be chosen. The label is the number from
  // position 8 on, so a key that ends in `-05` shows 5. Screen readers get the whole key, because
  // the number alone can occur twice in the grid.
  return (
    <section className="py-4">
      <header className="flex items-center gap-1 pb-2">
        <h3 className="flex-1 font-semibold">{t('dailyRecords.calendar')}</h3>
        <IconButton label={t('diary.previousMonth')} onClick={() => onDateChange(addMonthsToDateKey(selectedDate, -1))}>
          <ChevronLeft />
        </IconButton>
        <span className="font-medium">{label}</span>
        <IconButton label={t('diary.nextMonth')} onClick={() => onDateChange(addMonthsToDateKey(selectedDate, 1))}>
          <ChevronRight />
        </IconButton>
      </header>
      <div className="grid grid-cols-7 place-items-center gap-y-0.5">
        {weekdayKeys.map((weekday) => (
          <span key={weekday} className="text-sm text-tertiary">
            {t(`calendar.week.${weekday}`)}
          </span>
        ))}
        {getMonthDays(selectedDate).map((cell) => (
          <button
            key={cell}
            type="button"
            aria-label={cell}
            aria-pressed={cell === selectedDate}
            onClick={() => onDateChange(cell)}
            className={clsx(
              'size-8 rounded-full tabular-nums',
              cell === selectedDate ? 'bg-accent-strong text-inverse' : 'hover:bg-hover',
              cell.slice(0, 7) !== selectedDate.slice(0, 7) && 'text-quaternary',
            )}
          >
            {Number(cell.slice(8))}
          </button>
        ))}
      </div>
    </section>
  )
}

/**
 * `value` may be a string for the dash that stands for a figure not yet known.
 */
function StatItem({ icon, value, label }: { icon: ReactNode; value: number | string; label: string }) {
  return (
    <p className="flex items-start gap-2 [&_svg]:mt-1 [&_svg]:size-3.5 [&_svg]:text-faint">
      {icon}
      <span>
        <span className="block font-semibold text-lg tabular-nums leading-tight">{value}</span>
        <span className="text-sm text-tertiary">{label}</span>
      </span>
    </p>
  )
}
