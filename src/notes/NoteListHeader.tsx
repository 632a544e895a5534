import type { TFunction } from 'i18next'
import { CalendarDays, FileText, Plus, Trash2 } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { type AppState, useAppValue } from '@/shell/store'
import { IconButton } from '@/ui/IconButton'
import type { NoteCreateKind } from './commands/createNote'
import { NewNoteMenu } from './dialogs/NewNoteMenu'
import { NoteSortMenu } from './NoteSortMenu'
import type { NoteListSort } from './noteSort'
import { OpenDrawerButton } from './OpenDrawerButton'

interface NoteListHeaderProps {
  sort: NoteListSort
  onSort(sort: NoteListSort): void
  isCalendarOpen: boolean
  /** A day narrows the list. */
  hasDay: boolean
  onToggleCalendar(): void
  /** Missing: the user only reads here. */
  onCreate?: (kind: NoteCreateKind) => void
  onEmptyTrash(): void
}

/** The view's title and tools. On phones the title stands in the middle, and a button leads to the drawer. */
export function NoteListHeader(props: NoteListHeaderProps) {
  const { t } = useTranslation()
  const { prefs, setPref } = useUserPreferences()
  const viewMode = useAppValue((state) => state.viewMode)
  const isInTrash = viewMode === 'trash'
  const isCalendarOn = props.isCalendarOpen || props.hasDay
  return (
    <header
      data-mobile-safe-topbar=""
      className="flex shrink-0 items-center gap-0.5 pt-(--safe-area-top,0px) pr-2 pl-4 max-md:min-h-13 max-md:pl-2 md:h-[calc(44px+var(--safe-area-top,0px))]"
    >
      <OpenDrawerButton />
      <FileText aria-hidden className="mr-1.5 size-[15px] shrink-0 text-faint max-md:hidden" />
      <h1 className="min-w-0 flex-1 truncate font-semibold text-md text-primary tracking-tight max-md:text-center max-md:text-lg">
        <ViewTitle />
      </h1>
      {!isInTrash && viewMode !== 'search' && (
        <>
          <NoteSortMenu
            value={props.sort}
            onChange={props.onSort}
            showNoteTime={prefs.showNoteListUpdatedTime}
            onToggleShowTime={() => setPref('showNoteListUpdatedTime', !prefs.showNoteListUpdatedTime)}
          />
          <IconButton
            label={t('noteList.dateFilter')}
            aria-expanded={props.isCalendarOpen}
            className={isCalendarOn ? 'relative bg-active text-accent-strong' : undefined}
            onClick={props.onToggleCalendar}
          >
            <CalendarDays />
            {props.hasDay && <span className="absolute top-1 right-1 size-1.5 rounded-full bg-accent" />}
          </IconButton>
        </>
      )}
      {isInTrash ? (
        <IconButton label={t('sidebar.emptyTrash')} danger onClick={props.onEmptyTrash}>
          <Trash2 />
        </IconButton>
      ) : (
        props.onCreate && (
          <NewNoteMenu
            onPick={props.onCreate}
            trigger={
              <IconButton label={t('common.newNote')}>
                <Plus />
              </IconButton>
            }
          />
        )
      )}
    </header>
  )
}

function ViewTitle() {
  const { t } = useTranslation()
  const view = useAppValue(
    ({ viewMode, notebooks, sharedNotebooks, selectedNotebookId, tags, selectedTagIds, searchQuery }) => ({
      ...{ viewMode, notebooks, sharedNotebooks, selectedNotebookId, tags, selectedTagIds, searchQuery },
    }),
  )
  return <>{titleOf(view, t)}</>
}

type TitledView = Pick<
  AppState,
  'viewMode' | 'notebooks' | 'sharedNotebooks' | 'selectedNotebookId' | 'tags' | 'selectedTagIds' | 'searchQuery'
>

function titleOf(view: TitledView, t: TFunction): string {
  const { viewMode, notebooks, sharedNotebooks, selectedNotebookId, tags, selectedTagIds, searchQuery } = view
  const tagName = (id: string) => tags.find((tag) => tag.id === id)?.name
  const [firstTag] = selectedTagIds
  if (viewMode === 'notebook') {
    const notebook = [...notebooks, ...sharedNotebooks].find(({ id }) => id === selectedNotebookId)
    return notebook?.name ?? t('noteList.notebook')
  }
  if (viewMode === 'favorites') return t('noteList.favorite')
  if (viewMode === 'trash') return t('sidebar.trash')
  if (viewMode === 'search') return t('noteList.search', { query: searchQuery })
  if (viewMode !== 'tag') return t('noteList.allNotes')
  if (!firstTag) return t('noteList.tag')
  if (selectedTagIds.length === 1) return `# ${tagName(firstTag) ?? t('noteList.tag')}`
  return selectedTagIds.map((id) => `#${tagName(id) ?? '?'}`).join(' + ')
}
