/*
 * Draws the title row above the note list, with buttons that depend on the view mode. The sort
 * order and the calendar belong to the parent, which passes them in and receives changes through
 * callbacks. The view mode comes from the store and the time display from the user's preferences.
 * The title reads its own data in `ViewTitle`, so a renamed tag or notebook concerns that
 * component and not the buttons.
 */
import clsx from 'clsx'
import type { TFunction } from 'i18next'
import { CalendarDays, Plus, Trash2 } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { PageHeader } from '@/shell/PageHeader'
import { type AppState, useAppValue } from '@/shell/store'
import { IconButton } from '@/ui/IconButton'
import type { NoteCreateKind } from './commands/createNote'
import { NewNoteMenu } from './dialogs/NewNoteMenu'
import { NoteSortMenu } from './NoteSortMenu'
import type { NoteListSort } from './noteSort'

interface NoteListHeaderProps {
  sort: NoteListSort
  onSort(sort: NoteListSort): void
  isCalendarOpen: boolean
  /** The list is filtered by a day of the calendar. */
  hasDay: boolean
  onToggleCalendar(): void
  /**
   * The button for new notes is shown only when this is given; `NoteList` leaves it out for users
   * who may not create notes.
   */
  onCreate?(kind: NoteCreateKind): void
  /**
   * Works in the same way for the button that empties the trash.
   */
  onEmptyTrash?(): void
}

export function NoteListHeader({
  sort,
  onSort,
  isCalendarOpen,
  hasDay,
  onToggleCalendar,
  onCreate,
  onEmptyTrash,
}: NoteListHeaderProps) {
  const { t } = useTranslation()
  const { prefs, setPref } = useUserPreferences()
  const viewMode = useAppValue(({ viewMode }) => viewMode)
  const isInTrash = viewMode === 'trash'
  // The button stays highlighted while a day filters the list, even with the calendar closed,
  // whereas `aria-expanded` follows the calendar alone.
  const isCalendarOn = isCalendarOpen || hasDay
  return (
    <PageHeader isColumn title={<ViewTitle />} className="md:pt-(--safe-area-top,0px)">
      {!isInTrash && viewMode !== 'search' && (
        <>
          <NoteSortMenu
            value={sort}
            onChange={onSort}
            isTimeShown={prefs.showNoteListUpdatedTime}
            onToggleTime={() => setPref('showNoteListUpdatedTime', !prefs.showNoteListUpdatedTime)}
          />
          <IconButton
            label={t('noteList.dateFilter')}
            aria-expanded={isCalendarOpen}
            onClick={onToggleCalendar}
            className={clsx(isCalendarOn && 'relative bg-active text-accent-strong')}
          >
            <CalendarDays />
            {hasDay && <span className="absolute top-1 right-1 size-1.5 rounded-full bg-accent" />}
          </IconButton>
        </>
      )}
      {isInTrash && onEmptyTrash && (
        <IconButton label={t('sidebar.emptyTrash')} danger onClick={onEmptyTrash}>
          <Trash2 />
        </IconButton>
      )}
      {!isInTrash && onCreate && (
        <NewNoteMenu
          onPick={onCreate}
          trigger={
            <IconButton label={t('common.newNote')}>
              <Plus />
            </IconButton>
          }
        />
      )}
    </PageHeader>
  )
}

function ViewTitle() {
  const { t } = useTranslation()
  const view = useAppValue(
    ({ viewMode, notebooks, sharedNotebooks, selectedNotebookId, tags, selectedTagIds, searchQuery }) => ({
      viewMode,
      notebooks,
      sharedNotebooks,
      selectedNotebookId,
      tags,
      selectedTagIds,
      searchQuery,
    }),
  )
  return <>{titleOf(view, t)}</>
}

type TitledView = Pick<
  AppState,
  'viewMode' | 'notebooks' | 'sharedNotebooks' | 'selectedNotebookId' | 'tags' | 'selectedTagIds' | 'searchQuery'
>

/**
 * The first matching mode decides. Names that can't be found fall back to a general word or a
 * question mark, so the title is never blank for a deleted or not yet loaded notebook or tag.
 */
function titleOf(
  { viewMode, notebooks, sharedNotebooks, selectedNotebookId, tags, selectedTagIds, searchQuery }: TitledView,
  t: TFunction,
): string {
  const tagName = (id: string) => tags.find((tag) => tag.id === id)?.name
  const [firstTag] = selectedTagIds
  if (viewMode === 'notebook') {
    // Own notebooks come before shared ones, so they win if an id is in both.
    const notebook = [...notebooks, ...sharedNotebooks].find(({ id }) => id === selectedNotebookId)
    return notebook?.name ?? t('noteList.notebook')
  }
  if (viewMode === 'favorites') return t('noteList.favorite')
  if (viewMode === 'trash') return t('sidebar.trash')
  if (viewMode === 'search') return t('noteList.search', { query: searchQuery })
  // Catches the modes not named above, such as `all`. From here on, the view is filtered by tags.
  if (viewMode !== 'tag') return t('noteList.allNotes')
  if (!firstTag) return t('noteList.tag')
  if (selectedTagIds.length === 1) return `# ${tagName(firstTag) ?? t('noteList.tag')}`
  // Unknown tags keep their place: for two ids of which only the first is known as "work", this
  // gives `#work + #?`. A single tag has a space after the sign instead, as in `# work`.
  return selectedTagIds.map((id) => `#${tagName(id) ?? '?'}`).join(' + ')
}
