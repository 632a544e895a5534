/*
 * Lays out an open note and holds the state that its parts share. The body reports its headings
 * and a scroll function, which the outline uses to list the headings and jump to them. Toolbar and
 * mobile header get the same `view` object, so both control the same outline state. While another
 * note is loading, the current one stays mounted below an overlay.
 */
import clsx from 'clsx'
import { type ReactNode, useCallback, useDeferredValue, useEffect, useRef, useState } from 'react'
import { type Note, rightsOn } from '@/api/records'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import type { DocumentHeading } from '@/editor/saveContract'
import { usePhoneLayout } from '@/editor/viewState/usePhoneLayout'
import { useDeleteKey } from '@/notes/deleteKey'
import { getInitialCaretTarget, markNewNoteOpened } from '@/notes/newNote'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { useAppValue } from '@/shell/store'
import { useAreNotesOff } from '@/workspace/NotesOff'
import type { NoteController } from './controller'
import { MobileHeader } from './MobileHeader'
import { NoteBody } from './NoteBody'
import { NoteLoad } from './NoteLoad'
import { NoteNotice } from './NoteNotice'
import { NotePanels } from './NotePanels'
import { useNoteActions } from './noteActions'
import { NoteOutlinePanel } from './outline/NoteOutlinePanel'
import { PhoneOutline } from './outline/PhoneOutline'
import { useOutlineWidth } from './outline/useOutlineWidth'
import { useNotePresence } from './presence/useNotePresence'
import { Toolbar } from './Toolbar'
import { NoteTabsBar } from './tabs/NoteTabsBar'

/** An open note with its toolbars, notices and panels. */
export function NoteScreen({ note, controller }: { note: Note; controller: NoteController }) {
  const { prefs } = useUserPreferences()
  const actions = useNoteActions(controller)
  const presence = useNotePresence(note.id)
  // Each edit reported by the controller is passed on to presence. The effect returns what
  // `onEdit` returns, so that it can serve as cleanup when either function changes.
  useEffect(() => controller.onEdit(presence.reportEditing), [controller.onEdit, presence.reportEditing])
  const { isPhone, isCompact } = usePhoneLayout(note.id, controller.isEditable)
  const isFullscreen = useAppValue(({ editorFullscreen }) => editorFullscreen)
  // True only if a different note is pending. With no pending note, or when the same note is
  // loaded again, the ids are equal and the body stays usable.
  const isSwitching = useAppValue(({ noteLoadingState: { pendingNoteId } }) => (pendingNoteId ?? note.id) !== note.id)
  const hasSplit = useAppValue((state) => state.editorSplit !== null)

  const [headings, setHeadings] = useState<readonly DocumentHeading[]>([])
  // Kept in a ref because nothing drawn depends on it, so storing the function causes no render.
  const scrollTo = useRef<((pos: number) => void) | null>(null)
  // The identity stays the same across renders, so the editor doesn't see a new `onEditorReady`
  // each time.
  const storeScrollTo = useCallback((scroll: (pos: number) => void) => {
    scrollTo.current = scroll
  }, [])

  // Does nothing until the editor has handed over its scroll function.
  const scrollToHeading = (pos: number) => scrollTo.current?.(pos)

  const outline = useOutlineWidth()
  // The preference is only the initial value. Changing it later doesn't open or close the outline
  // of a mounted note.
  const [isOutlineOpen, setOutlineOpen] = useState(prefs.outlineDefaultOpen)
  const [isPhoneOutlineOpen, setPhoneOutlineOpen] = useState(false)
  // Fullscreen hides the outline without changing `isOutlineOpen`, so it comes back afterwards.
  // Phones use `PhoneOutline` with its own state.
  const isOutlineShown = !isPhone && isOutlineOpen && !isFullscreen
  const areNotesOff = useAreNotesOff()
  const isSearching = useAppValue(({ viewMode }) => viewMode === 'search')
  useDeleteKey(window, () => {
    // The note is hidden behind the overlay or the search in these cases, and the key must not
    // delete something the user can't see.
    const isCovered = isSwitching || isSearching
    if (isCovered || !rightsOn(note).mayMove || controller.isReadOnly || areNotesOff) return false
    // Not awaited: the handler returns true as soon as the confirmation has been requested,
    // whatever the user then chooses.
    void actions.confirmAndTrash()
    return true
  })

  const view = {
    controller,
    actions,
    presence,
    areNotesOff,
    isOutlineShown,
    // On phones this only opens the outline, which closes through its own `onClose`.
    toggleOutline: () => (isPhone ? setPhoneOutlineOpen(true) : setOutlineOpen(!isOutlineOpen)),
  }
  // On touch devices the on-screen keyboard would cover the note during its opening animation.
  const [startAt] = useState(() => (isTouchDevice() ? undefined : getInitialCaretTarget(note.id)))
  // Runs after the first render, in which `startAt` has already read the caret target. Marking the
  // note as opened any earlier could change that answer.
  useEffect(() => markNewNoteOpened(note.id), [note.id])
  // The title of a new note is drawn alone, so that it has the focus before the next key. The rest is shown with it.
  const isComplete = useDeferredValue(true, startAt === 'title' ? false : undefined)
  // Panels and the loading overlay are siblings of `InertWhileCovered`. Inside it they would
  // become inert too, and the retry button of a load error couldn't be used.
  return (
    <div
      className={clsx(
        'relative flex min-h-0 min-w-0 flex-1 flex-col bg-bg',
        isComplete ? 'animate-fade-in' : 'opacity-0',
      )}
    >
      <InertWhileCovered>
        {isComplete && !isPhone && <Toolbar note={note} view={view} />}
        {isComplete && isPhone && <MobileHeader note={note} view={view} isCompact={isCompact} />}
        {isComplete && prefs.enableNoteTabs && !hasSplit && !isPhone && <NoteTabsBar />}
        {isComplete && <NoteNotice note={note} controller={controller} actions={actions} />}
        <div inert={isSwitching} className="@container relative flex min-h-0 flex-1">
          <NoteBody
            note={note}
            controller={controller}
            startAt={startAt}
            onHeadingsChange={setHeadings}
            onEditorReady={storeScrollTo}
          />
          {isOutlineShown && (
            <NoteOutlinePanel
              headings={headings}
              width={outline.width}
              onSelect={scrollToHeading}
              onClose={() => setOutlineOpen(false)}
              onResizeStart={outline.startResize}
              onResetWidth={outline.resetWidth}
            />
          )}
        </div>
        {isPhone && (
          <PhoneOutline
            headings={headings}
            onSelect={scrollToHeading}
            open={isPhoneOutlineOpen}
            onClose={() => setPhoneOutlineOpen(false)}
          />
        )}
      </InertWhileCovered>
      {isComplete && <NotePanels note={note} controller={controller} />}
      <NoteLoadingOverlay />
    </div>
  )
}

/** The current note. It is inert while a load error covers it, so that the focus stays on the message. */
function InertWhileCovered({ children }: { children: ReactNode }) {
  // Both conditions are needed, so an error that remains in the state after loading has ended
  // doesn't block the note.
  const isCovered = useAppValue((state) => state.noteLoading && state.noteLoadingState.error !== null)
  // With `contents` the wrapper has no box of its own, and the children remain flex items of the
  // column.
  return (
    <div inert={isCovered} className="contents">
      {children}
    </div>
  )
}

/** Covers the current note while another one is loading. */
function NoteLoadingOverlay() {
  // Null while nothing is loading. The id serves as key below, so each new request mounts a fresh
  // overlay and repeats its fade.
  const requestId = useAppValue((state) => (state.noteLoading ? state.noteLoadingState.requestId : null))
  if (requestId === null) return null
  return (
    <div key={requestId} className="absolute inset-0 z-30 flex animate-fade-in flex-col">
      <NoteLoad mode="overlay" />
    </div>
  )
}
