import { openUnsentStore } from '@/offline'

interface UnsentMindMap {
  title: string
  /** The write stamp of the title change. Omitted if the title wasn't changed here. */
  titleStep?: string
  /** The base for merging the title, and the form that changed it. Missing in records of older versions. */
  baseTitle?: string
  writer?: string
  workspaceId: string | null
  /** The document as JSON text, and the version and document on which it is based. */
  data: string
  version: number
  base: string
  /** Hashes of documents sent since. The server may have stored them although the response was lost. */
  sent?: readonly string[]
}

export const unsentMindMaps = openUnsentStore<UnsentMindMap>('mindmaps')

export const countUnsentMindMaps = () => unsentMindMaps.list().length
