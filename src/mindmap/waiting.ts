import { getOfflineScope, isOtherPageOpen, pageId } from '@/offline'

/** A document that the server hasn't confirmed, as it stands in local storage. */
export interface WaitingMap {
  id: string
  title: string
  workspaceId: string | null
  /** The document as JSON text, and the version and content that it grew from. */
  data: string
  version: number
  base: string
  /** The window that still works on it. */
  page: string
}

const prefix = () => `sorna-mindmap-unsaved:${getOfflineScope()}:`

/** `false`: storage refuses it. */
export function keepWaitingMap(map: WaitingMap): boolean {
  try {
    localStorage.setItem(prefix() + map.id, JSON.stringify(map))
    return true
  } catch {
    return false
  }
}

export function dropWaitingMap(id: string): void {
  try {
    if (readWaitingMap(prefix() + id)?.page === pageId) localStorage.removeItem(prefix() + id)
  } catch {
    // Sent once more at the next visit, which changes nothing.
  }
}

/** Those that no other open window looks after. */
export function takeWaitingMaps(): WaitingMap[] {
  return waitingKeys()
    .flatMap((key) => readWaitingMap(key) ?? [])
    .filter(({ page }) => page !== pageId && !isOtherPageOpen(page))
}

/** For whoever leaves the account. */
export function countWaitingMindMaps(): number {
  return waitingKeys().length
}

function waitingKeys(): string[] {
  try {
    return Object.keys(localStorage).filter((key) => key.startsWith(prefix()))
  } catch {
    return []
  }
}

function readWaitingMap(key: string): WaitingMap | null {
  try {
    const map = JSON.parse(localStorage.getItem(key) ?? 'null') as WaitingMap | null
    return map && typeof map.data === 'string' ? map : null
  } catch {
    return null
  }
}
