import { getCurrentWorkspace, getTokenUserId, personalWorkspace, setCurrentWorkspace } from '@/api/session'
import type { SharedNotebook } from './store'

/** What this window opens after a reload. `isInFront`: phones show the note instead of the list. */
interface ShownAtStart {
  note?: { id: string; title: string; notebookId: string; isInFront: boolean }
  /** A notebook shared by another user: just joined, or selected in the list. */
  notebook?: Pick<SharedNotebook, 'id' | 'name' | 'icon' | 'canCreate'>
}

const key = 'sorna-shown-at-start'

/** Stored per window, and only valid for the same user and workspace. */
export function keepShownAtStart(shown: ShownAtStart): void {
  const record = { ...shown, userId: getTokenUserId(), workspaceId: getCurrentWorkspace() }
  try {
    sessionStorage.setItem(key, JSON.stringify(record))
  } catch {
    // The window then opens the note list.
  }
}

/** Shared notebooks are listed in the personal space, so the window switches to it. */
export function startWithJoinedNotebook(notebook: NonNullable<ShownAtStart['notebook']>): void {
  setCurrentWorkspace(personalWorkspace)
  keepShownAtStart({ notebook })
}

export function readShownAtStart(): ShownAtStart {
  try {
    const record = JSON.parse(sessionStorage.getItem(key) ?? 'null')
    const isValid = record?.userId === getTokenUserId() && record?.workspaceId === getCurrentWorkspace()
    return isValid ? record : {}
  } catch {
    return {}
  }
}
