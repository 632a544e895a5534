/*
 * Decides what fills the editor column. An open note is drawn by `NoteScreen`, which is loaded on
 * demand; without one, there is a loading view or an invitation to select or create a note. A note
 * that is already drawn takes precedence over the loading flag, so it stays visible while the next
 * one is fetched. On phones the column covers the list, so the views without a note bring their
 * own header with a way back.
 */
import { ChevronLeft, FileText } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { announce } from '@/lib/events'
import { useMayCreateNotes } from '@/notes/lockedNotebooks'
import { getShortcutLabel, useShortcutChanges } from '@/shell/shortcuts'
import { useAppActions, useAppValue } from '@/shell/store'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { lazyComponent } from '@/ui/lazyComponent'
import { NotesOff, useAreNotesOff } from '@/workspace/NotesOff'
import { useNoteController } from './controller'
import { ExpandListButton } from './ExpandListButton'
import { NoteLoad } from './NoteLoad'

/**
 * The dynamic import loads the editor's code only when it is needed. `BackHeader` can be used here
 * before its definition because function declarations are hoisted.
 */
export const NoteScreen = lazyComponent(async () => (await import('./NoteScreen')).NoteScreen, {
  Waiting: NoteLoad,
  Header: BackHeader,
})

/** The editor column: the open note with its toolbars, or a loading or empty view. */
export function EditorPane() {
  const controller = useNoteController()
  const isLoading = useAppValue(({ noteLoading }) => noteLoading)
  const isNoteDrawn = useIsNoteDrawn()
  if (controller.note && isNoteDrawn) return <NoteScreen note={controller.note} controller={controller} />
  return isLoading ? <NoteLoad /> : <EmptyScreen />
}

/** After a room without notes, the last note isn't drawn again if another one is opening: that would delay it. */
function useIsNoteDrawn(): boolean {
  // With note a active and b pending this is true; with nothing pending, or a itself, it is false.
  // If no note is active, any pending id counts as another one.
  const isOtherOpening = useAppValue(
    ({ activeNote, noteLoadingState: { pendingNoteId } }) => pendingNoteId !== null && pendingNoteId !== activeNote?.id,
  )
  // Only the first render can start with false. Once the value is true it stays so until the
  // column is unmounted, and later changes of note never hide the current one.
  const [isDrawn, setDrawn] = useState(!isOtherOpening)
  // Setting the state during rendering makes React repeat this render right away, without an
  // effect or an intermediate view. The check of `isDrawn` prevents an endless loop.
  if (!isDrawn && !isOtherOpening) setDrawn(true)
  return isDrawn
}

function EmptyScreen() {
  const { t } = useTranslation()
  useShortcutChanges()
  const shortcut = getShortcutLabel('new-note')
  const canCreateNotes = useMayCreateNotes()
  const areNotesOff = useAreNotesOff()
  // This return has to stay below the hooks, since React needs them to be called in the same order
  // in every render.
  if (areNotesOff) {
    return (
      <div className="relative flex flex-1 flex-col bg-bg">
        <BackHeader />
        <NotesOff />
      </div>
    )
  }
  // Users who may not create notes see neither the button nor the shortcut. The shortcut is also
  // left out if it has no label.
  return (
    <div className="relative flex flex-1 flex-col bg-bg">
      <BackHeader />
      <ExpandListButton className="absolute top-2 left-3 max-md:hidden" />
      {/* Fades in after a delay, since a note may be about to open. */}
      <div className="flex flex-1 animate-fade-in flex-col items-center justify-center gap-1 p-6 text-center [animation-delay:150ms] [animation-fill-mode:backwards] max-md:pb-28">
        <FileText className="mb-3 size-9 stroke-[1.1] text-faint max-md:hidden" />
        <p className="font-medium text-md text-secondary">{t('editor.selectNote')}</p>
        {canCreateNotes && (
          <Button variant="ghost" onClick={() => announce('sorna:new-note')} className="text-accent-strong">
            {t('editor.orCreateNew')}
          </Button>
        )}
        {shortcut && canCreateNotes && (
          <p className="mt-4 flex items-center gap-2 text-quaternary text-sm max-md:hidden">
            <kbd className="rounded-button border border-line bg-surface px-1.5 py-0.5 text-xs">{shortcut}</kbd>
            {t('editor.newNoteShortcut')}
          </p>
        )}
      </div>
    </div>
  )
}

/**
 * The height includes the safe area at the top, which is also the padding. With an inset of 47px
 * the header is 99px high, and the button still has its 52px.
 */
function BackHeader() {
  const { t } = useTranslation()
  const { setMobileView } = useAppActions()
  return (
    <header className="flex h-[calc(52px+var(--safe-area-top,0px))] shrink-0 items-center px-2 pt-(--safe-area-top,0px) md:hidden">
      <IconButton size="lg" label={t('editor.back')} title="" onClick={() => setMobileView('list')}>
        <ChevronLeft />
      </IconButton>
    </header>
  )
}
