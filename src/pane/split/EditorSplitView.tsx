/*
 * Lays out the main editor and, when the store holds a split, a second pane beside or below it.
 * The share of each pane comes from one CSS variable on the container: dragging previews write it
 * directly without rendering, and the final ratio goes through useRatio, which stores it by
 * direction. The hooks around it route the print key to the pane in use and restore the focus
 * after a note switch, both by looking at where the focus is in this DOM structure.
 */
import clsx from 'clsx'
import { type CSSProperties, type RefObject, useEffect, useRef, useState } from 'react'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { useNoteContext } from '@/notes/commands'
import { printNote } from '@/notes/commands/exports'
import { useShortcutKeys } from '@/shell/shortcuts'
import { type EditorSplitState, useAppValue } from '@/shell/store'
import { lazyComponent } from '@/ui/lazyComponent'
import { returnFocusSoon } from '@/ui/returnFocus'
import { useIsPhone } from '@/ui/useIsPhone'
import { useAreNotesOff } from '@/workspace/NotesOff'
import { NoteEditorHost } from '../NoteEditorHost'
import { readSplitRatio, writeSplitRatio } from './splitRatio'

export const SecondPane = lazyComponent(async () => (await import('./SecondPane')).SecondPane)
/**
 * Shows nothing while loading, so the notes below appear without a placeholder above them.
 */
const Tabs = lazyComponent(async () => (await import('../tabs/NoteTabsBar')).NoteTabsBar, { Waiting: () => null })

/** The editor column with one or two notes. Opening or closing the second pane doesn't remount the first. */
export function EditorSplitView() {
  const split = useAppValue(({ editorSplit }) => editorSplit)
  const { prefs } = useUserPreferences()
  const isPhone = useIsPhone()
  // A phone stacks the panes whatever direction the split asks for. The ratio is then also the one
  // stored for 'down'.
  const direction = isPhone ? 'down' : (split?.direction ?? 'right')
  const container = useRef<HTMLDivElement>(null)
  const noteStart = useFocusAfterSwitch()
  // The first pane grows by the ratio and the second by 1 minus it: 0.6 gives them 60% and 40% of
  // the space left by the separator.
  const { ratio, setRatio } = useRatio(direction)
  usePrintKey(container)
  const isDown = direction === 'down'
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      {split && prefs.enableNoteTabs && !isPhone && <Tabs />}
      <div
        ref={container}
        style={{ '--split-ratio': ratio } as CSSProperties}
        className={clsx('flex min-h-0 min-w-0 flex-1', isDown && 'flex-col')}
      >
        <div className={clsx('flex min-h-0 min-w-0 basis-0 flex-col', split ? 'grow-(--split-ratio)' : 'grow')}>
          <span ref={noteStart} tabIndex={-1} className="absolute outline-none" />
          <NoteEditorHost />
        </div>
        {split && (
          <SecondPane
            split={split}
            direction={direction}
            container={container}
            ratio={ratio}
            onPreview={(previewRatio) => container.current?.style.setProperty('--split-ratio', String(previewRatio))}
            onChange={setRatio}
          />
        )}
      </div>
    </div>
  )
}

/** Ctrl+P prints like the menu of the note with the focus. The browser prints whatever has no such menu. */
function usePrintKey(container: RefObject<HTMLElement | null>): void {
  const context = useNoteContext()
  const areNotesOff = useAreNotesOff()
  useShortcutKeys('print-note', () => {
    const { activeNote, editorSplit, viewMode } = context.getState()
    const { activeElement, body } = document
    // Text that can't be edited has no focus, but a selection.
    const focused = activeElement === body ? (getSelection()?.anchorNode ?? null) : activeElement
    // The second note must stay the last child of the container for this test to work. Without a
    // split the last child is the first pane, hence the check for null.
    const isInSecondPane = editorSplit !== null && container.current?.lastElementChild?.contains(focused)
    // While the second pane's note is still loading, the active note is printed instead.
    const note = (isInSecondPane && editorSplit.note) || activeNote
    // Returning false leaves the key to the browser.
    if (!note || viewMode === 'search' || areNotesOff || !printNote.isOffered([note])) return false
    void printNote.run(context, [note])
  })
}

/** Where the focus goes when the focused element leaves with its note, for example a link to another note. */
function useFocusAfterSwitch(): RefObject<HTMLSpanElement | null> {
  const noteStart = useRef<HTMLSpanElement>(null)
  // A ref, since the value must survive the renders of a switch without causing another one.
  const hadFocus = useRef(false)
  const noteId = useAppValue(({ activeNote }) => activeNote?.id)
  // A pending id equal to the active one is a reload of the same note, which doesn't count as a
  // switch.
  const isSwitching = useAppValue(({ activeNote, noteLoadingState: { pendingNoteId } }) => {
    return pendingNoteId !== null && pendingNoteId !== activeNote?.id
  })
  // Read during rendering, since the previous note then becomes inert.
  if (isSwitching) hadFocus.current ||= !!noteStart.current?.parentElement?.contains(document.activeElement)
  useEffect(() => {
    const isLost = hadFocus.current && noteId
    // Reset before anything else, so a later switch doesn't take the focus because of an earlier
    // one.
    hadFocus.current = false
    // The result is handed to React as the cleanup, which runs when the note changes again or the
    // editor unmounts.
    return isLost ? returnFocusSoon(noteStart.current) : undefined
  }, [noteId])

  return noteStart
}

function useRatio(direction: EditorSplitState['direction']) {
  const [state, setState] = useState(() => ({ direction, ratio: readSplitRatio(direction) }))
  // A direction change takes effect in this very render, so the panes are never drawn with the
  // other direction's ratio. Setting the state during rendering ends after one repeat, because the
  // directions then match.
  const current = state.direction === direction ? state : { direction, ratio: readSplitRatio(direction) }
  if (current !== state) setState(current)
  return {
    ratio: current.ratio,
    // Keeps what writeSplitRatio returns rather than the argument, so state follows the written
    // value.
    setRatio: (ratio: number) => setState({ direction, ratio: writeSplitRatio(direction, ratio) }),
  }
}
