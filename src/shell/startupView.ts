import { getCurrentWorkspace, getTokenUserId, personalWorkspace, setCurrentWorkspace } from '@/api/session'
import type { SharedNotebook } from './store'

/** What this window opens after a reload. `isInFront`: phones show the note instead of the list. */
interface StartupView {
  note?: { id: string; title: string; notebookId: string; isInFront: boolean }
  /** A notebook shared by another user: just joined, or selected in the list. */
  notebook?: Pick<SharedNotebook, 'id' | 'name' | 'icon' | 'canCreate'>
}

const storageKey = 'sorna-shown-at-start'

/** Stored per window, and only valid for the same user and workspace. */
export function saveStartupView(view: StartupView): void {
  const record = { ...view, userId: getTokenUserId(), workspaceId: getCurrentWorkspace() }
  try {
    sessionStorage.setItem(storageKey, JSON.stringify(record))
  } catch {
    // The window then opens the note list.
  }
}

/** Shared notebooks are listed in the personal space, so the window switches to it. */
export function openJoinedNotebookOnReload(notebook: NonNullable<StartupView['notebook']>): void {
  setCurrentWorkspace(personalWorkspace)
  saveStartupView({ notebook })
}

export function readStartupView(): StartupView {
  try {
    const record = JSON.parse(sessionStorage.getItem(storageKey) ?? 'null')
    const isValid = record?.userId === getTokenUserId() && record?.workspaceId === getCurrentWorkspace()
    return isValid ? record : {}
  } catch {
    return {}
  }
}
