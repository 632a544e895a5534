import { getCurrentWorkspace, getTokenUserId, personalWorkspace, setCurrentWorkspace } from '@/api/session'
import type { SharedNotebook } from './store'

/** What this window begins with when its page comes back. */
interface ShownAtStart {
  note?: { id: string; title: string; notebookId: string; isInFront: boolean }
  /** Of somebody else: joined just now, or shown in the list. */
  notebook?: Pick<SharedNotebook, 'id' | 'name' | 'icon' | 'canCreate'>
}

const key = 'sorna-shown-at-start'

/** Each window has its own, for one account in one space. */
export function keepShownAtStart(shown: ShownAtStart): void {
  const record = { ...shown, userId: getTokenUserId(), workspaceId: getCurrentWorkspace() }
  try {
    sessionStorage.setItem(key, JSON.stringify(record))
  } catch {
    // The window then begins with the list.
  }
}

/** Folders of others lie in the personal space, whatever space the window was in. */
export function startWithJoinedNotebook(notebook: NonNullable<ShownAtStart['notebook']>): void {
  setCurrentWorkspace(personalWorkspace)
  keepShownAtStart({ notebook })
}

export function readShownAtStart(): ShownAtStart {
  try {
    const record = JSON.parse(sessionStorage.getItem(key) ?? 'null')
    const isOfHere = record?.userId === getTokenUserId() && record?.workspaceId === getCurrentWorkspace()
    return isOfHere ? record : {}
  } catch {
    return {}
  }
}
