import { getOfflineScope, isOtherPageOpen, type KeptWords, openShelf } from '@/offline'

/** A document that the server hasn't confirmed. */
interface WaitingMap {
  title: string
  /** When it was given this title here. Without it, others may have renamed it since. */
  titleStep?: string
  workspaceId: string | null
  /** The document as JSON text, and the version and the document that it grew from. */
  data: string
  version: number
  base: string
  /** Marks of what was sent since, and may have arrived without an answer. */
  sent?: readonly string[]
}

export const waitingMaps = openShelf<WaitingMap>('mindmaps')

/** For whoever leaves the account, and for those who send what is left. */
export function countWaitingMindMaps(): number {
  takeOverFormer()
  return waitingMaps.list().length
}

/** Those that no other open window looks after. What an earlier version left is this window's own from the start. */
export function listUnattended(): KeptWords<WaitingMap>[] {
  return waitingMaps.list().filter(({ page }) => !isOtherPageOpen(page))
}

/** Earlier versions had one place for each map, whichever window wrote it; of `base`, only a mark. */
function takeOverFormer(): void {
  const prefix = `sorna-mindmap-unsaved:${getOfflineScope()}:`
  try {
    for (const key of Object.keys(localStorage).filter((name) => name.startsWith(prefix))) {
      const { id, page, ...map } = JSON.parse(localStorage.getItem(key) ?? '{}') as WaitingMap & Record<string, string>
      if (!id || typeof map.data !== 'string' || isOtherPageOpen(page) || waitingMaps.read(id)) continue
      if (waitingMaps.keep(id, map)) localStorage.removeItem(key)
    }
  } catch {
    // Written by something else, or there is no storage.
  }
}
