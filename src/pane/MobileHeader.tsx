/*
 * Draws the header that phones show above an open note: the way back to the list, the title with
 * the note's place, and the most frequent actions. Lock and star go through the actions of the
 * given view, while the search is announced as an event that the editor picks up elsewhere. The
 * header holds only the state of the menu, which it shares with `PhoneMenu`, because both the
 * menu's own button and the line with the notebook can open it.
 */
import clsx from 'clsx'
import { ChevronLeft, ChevronRight, Lock, LockOpen, Pin, Search, Star } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Note } from '@/api/records'
import { announce } from '@/lib/events'
import { isInCurrentSpace } from '@/notes/notebookPaths'
import { useAppActions, useAppValue } from '@/shell/store'
import { IconButton } from '@/ui/IconButton'
import { IconText } from '@/ui/IconText'
import { type CurrentSpace, useCurrentSpace } from '@/workspace/workspaces'
import { NotebookPath } from './NotebookPicker'
import { PhoneMenu } from './PaneMenu'
import type { PaneView } from './paneView'
import { SyncStatusButton } from './SyncStatusButton'
import './texts'

interface MobileHeaderProps {
  note: Note
  view: PaneView
  /** The on-screen keyboard is open: the header shrinks to leave room for the text. */
  isCompact: boolean
}

/**
 * In the compact form the row shrinks from 52px to 40px, and the notebook line and the action
 * buttons disappear. The way back, the title and the menu remain, so the actions in the menu can
 * still be reached.
 */
export function MobileHeader({ note, view, isCompact }: MobileHeaderProps) {
  const { t } = useTranslation()
  const { controller, actions, areNotesOff } = view
  const { setMobileView } = useAppActions()
  // These two fields are spread into `SyncStatusButton`, so their names have to match its props.
  const saveState = useAppValue(({ syncStatus, lastSyncedAt }) => ({ syncStatus, lastSyncedAt }))
  // If there are other spaces, the line below the title starts with this one's name, and the
  // notebook path is shortened to make room for it.
  const space = useCurrentSpace()
  /** Pin, star and lock can only be changed in the note's own space, and not in the trash. */
  const canSetFlags = isInCurrentSpace(note) && !note.isTrashed
  // Applies to lock and star only. Searching changes nothing in the note, so it stays available
  // when the note can't be written.
  const areActionsDisabled = !controller.isWritable || areNotesOff
  const [isMenuOpen, setMenuOpen] = useState(false)
  const [isMoveListOpen, setMoveListOpen] = useState(false)
  // Called with `true` alone, it opens the menu at its start; the notebook line passes `true`
  // twice to go straight to the list of notebooks. Closing leaves `isMoveListOpen` as it was,
  // which is harmless because every opening through this function sets it anew.
  const setMenu = (open: boolean, showsMoveList = false) => {
    setMenuOpen(open)
    if (open) setMoveListOpen(showsMoveList)
  }
  // The lock button is also drawn for a locked note whose flags can't be set here, but then it is
  // disabled unless `isOpenLocked` is true. A locked note from another space thus still shows why
  // it can't be edited. The button's icon stands for what a tap will do, so it is an open lock
  // while the note is read-only. The small lock beside the title shows the present state instead,
  // and is faint if only `isOpenLocked` applies. Flags are converted with `!!` because React would
  // print a bare 0.
  return (
    <header
      data-mobile-editor-compact={isCompact}
      className={clsx(
        'flex shrink-0 items-center gap-0.5 px-2 pt-(--safe-area-top,0px) md:hidden',
        isCompact ? 'h-[calc(40px+var(--safe-area-top,0px))]' : 'h-[calc(52px+var(--safe-area-top,0px))]',
      )}
    >
      <IconButton size="lg" label={t('editor.back')} title="" onClick={() => setMobileView('list')}>
        <ChevronLeft />
      </IconButton>
      <div className="min-w-0 flex-1 px-1">
        <p className="flex items-center gap-1 font-semibold text-lg text-primary leading-5">
          {(!!note.isLocked || controller.isOpenLocked) && !note.isTrashed && (
            <Lock className={clsx('size-3.5', note.isLocked ? 'text-warning' : 'text-faint')} />
          )}
          {!!note.isPinned && <Pin className="size-3.5 fill-current text-accent" />}
          <span className="truncate">{note.title || t('editor.untitled')}</span>
        </p>
        {!isCompact && (
          <button
            type="button"
            aria-label={t('editor.moveToNotebook')}
            disabled={!!note.isTrashed}
            // The touch target is larger than the line of text.
            onClick={() => setMenu(true, true)}
            className="relative flex max-w-full text-quaternary text-xs after:absolute after:-inset-x-1 after:-top-1 after:-bottom-3"
          >
            {space.hasOtherSpaces && <WorkspaceLabel {...space} />}
            <NotebookPath notebookId={note.notebookId} isShort={space.hasOtherSpaces} />
          </button>
        )}
      </div>
      {!isCompact && (
        <>
          <SyncStatusButton compact size="lg" {...saveState} onManualSync={controller.manualSync} />
          {!note.isTrashed && (canSetFlags || !!note.isLocked || controller.isOpenLocked) && (
            <IconButton
              size="lg"
              label={t(controller.isReadOnly ? 'editor.unlockTooltip' : 'editor.lockTooltip')}
              title=""
              disabled={areActionsDisabled || !(canSetFlags || controller.isOpenLocked)}
              onClick={actions.toggleLock}
            >
              {controller.isReadOnly ? <LockOpen /> : <Lock />}
            </IconButton>
          )}
          {!controller.isHtmlView && (
            <IconButton
              size="lg"
              label={t('editor.searchInNote')}
              title=""
              onClick={() => announce('sorna:open-search')}
            >
              <Search />
            </IconButton>
          )}
          {canSetFlags && (
            <IconButton
              size="lg"
              label={t(note.isFavorite ? 'editor.unfavoriteTooltip' : 'editor.favoriteTooltip')}
              title=""
              disabled={areActionsDisabled}
              onClick={actions.toggleFavorite}
            >
              <Star className={clsx(!!note.isFavorite && 'fill-current text-star')} />
            </IconButton>
          )}
        </>
      )}
      <PhoneMenu
        note={note}
        view={view}
        isMoveListOpen={isMoveListOpen}
        open={isMenuOpen}
        onOpenChange={setMenu}
        onMoveListChange={setMoveListOpen}
      />
    </header>
  )
}

/** The workspace, shown before the note's folder in place of the parent folders. */
function WorkspaceLabel({ icon, name }: Pick<CurrentSpace, 'icon' | 'name'>) {
  // Only the name gives way in a narrow header: it is cut off with an ellipsis, while the icon and
  // the arrow keep their size.
  return (
    <span className="mr-1 flex min-w-0 items-center gap-1">
      <span aria-hidden className="shrink-0">
        <IconText text={icon} />
      </span>
      <span className="truncate">{name}</span>
      <ChevronRight className="size-3.5 shrink-0 text-faint" />
    </span>
  )
}
