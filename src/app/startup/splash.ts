import { useEffect } from 'react'
import { getAuthToken } from '@/api/session'
import { useAreNotebooksLoaded } from '@/notes/useNoteRows'
import { NoteScreen } from '@/pane/EditorPane'
import { RichTextEditor } from '@/pane/editors'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { isGuestPage } from '@/shell/paths'

/*
 * The splash screen of the host page covers the application until notes can be written in: before, nothing would
 * receive what the user types into a new one. Below it, all lists load already.
 */

/** Milliseconds. On slow connections, the application is shown before, and a new note says that it is loading. */
const maxWait = 700
const fadeDuration = 220
const leavingClass = 'app-boot-splash--leaving'

const findSplash = () => document.getElementById('app-boot-splash')

export const isSplashShown = () => findSplash()?.classList.contains(leavingClass) === false

function removeSplash(): void {
  const splash = findSplash()
  splash?.classList.add(leavingClass)
  setTimeout(() => splash?.remove(), fadeDuration)
}

/** Call after the first render. Pages without an editor for new notes are shown at once. */
export function scheduleSplashRemoval(): void {
  if (isGuestPage() || !getAuthToken() || isTouchDevice()) removeSplash()
  else setTimeout(removeSplash, maxWait)
}

/** Loads nothing on touch screens: there, new notes get no focus, and the editors load when the page is idle. */
export async function loadEditors(): Promise<void> {
  if (isTouchDevice()) return
  // One after the other: browsers send few requests at a time, and the user may be signing in. After a failure, the note
  // offers to try again.
  for (const screen of [NoteScreen, RichTextEditor]) await screen.load().catch(() => {})
}

/** The editors load after the folders, so that they don't delay the first lists on slow connections. */
export function useSplashRemoval(): void {
  const areNotebooksLoaded = useAreNotebooksLoaded()
  useEffect(() => {
    if (areNotebooksLoaded) void loadEditors().then(removeSplash)
  }, [areNotebooksLoaded])
}
