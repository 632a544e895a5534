import { openUnsentStore } from '@/offline'

/** A document that the server hasn't confirmed. */
interface WaitingMap {
  title: string
  /** When it was given this title here. Without it, others may have renamed it since. */
  titleStep?: string
  /** What it was called before, and who names it. Missing in what older pages have left. */
  baseTitle?: string
  writer?: string
  workspaceId: string | null
  /** The document as JSON text, and the version and the document that it grew from. */
  data: string
  version: number
  base: string
  /** Marks of what was sent since, and may have arrived without an answer. */
  sent?: readonly string[]
}

export const unsentMindMaps = openUnsentStore<WaitingMap>('mindmaps')

/** For whoever leaves the account, and for those who send what is left. */
export const countUnsentMindMaps = () => unsentMindMaps.list().length
