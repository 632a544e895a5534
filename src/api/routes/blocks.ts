import { callServer } from '../callServer'
import { folderUnlockHeaders } from '../folderUnlock'
import type { Note } from '../records'
import { getJson, getJsonWithFolderUnlock, keepEmpty, route, sendJson, withQuery } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import type { NoteBacklink } from './notes'

export interface NoteBlockSummary {
  blockId: string
  blockType: string
  plainText: string
  /** Markdown only: the block has no marker in the text yet. Call `anchorBlock` before linking to it. */
  isUnmarked?: boolean
}

export interface NoteBlock extends NoteBlockSummary {
  /** Markdown only: offset of the block in UTF-16 units. */
  startOffset?: number
}

export interface NoteLinkResolution {
  note: { id: string; title: string; notebookName?: string; excerpt?: string }
  /** null if the block was deleted. */
  block: NoteBlockSummary | null
  redirect?: { redirected: boolean }
}

export interface KnowledgeGraph {
  nodes: { id: string; title: string }[]
  edges: { sourceNoteId: string; targetNoteId: string; linkType: 'note' | 'block' }[]
}

const resolveTimeout = 10_000

export const blockRoutes = {
  getNoteBlocks: (noteId: string, limit = 500) =>
    getJsonWithFolderUnlock<{ blocks: NoteBlockSummary[] }>(
      withQuery(route`/blocks/note/${noteId}`, { limit: keepEmpty(limit) }),
    ),
  /** Ids of blocks that are linked or embedded. They must survive a conversion of the note. */
  getLinkedBlocks: (noteId: string) => getJson<{ blockIds: string[] }>(route`/blocks/note/${noteId}/linked`),
  getBlock: (noteId: string, blockId: string) =>
    getJsonWithFolderUnlock<NoteBlock>(route`/blocks/${noteId}/${blockId}`),
  /** Adds a marker to the block and returns the note. Fails with 404 if the block has changed since it was listed. */
  anchorBlock: (noteId: string, blockId: string) => sendJson<Note>('POST', route`/blocks/${noteId}/${blockId}/anchor`),
  resolveNoteLink: (link: string) =>
    getJsonWithFolderUnlock<NoteLinkResolution>(withQuery('/blocks/resolve', { link: keepEmpty(link) })),
  getBlockBacklinks: (noteId: string, blockId: string) =>
    getJson<{ backlinks: NoteBacklink[] }>(route`/blocks/${noteId}/${blockId}/backlinks`),
  getKnowledgeGraph: (noteId?: string) =>
    getJsonWithFolderUnlock<KnowledgeGraph>(withQuery('/blocks/graph', { noteId })),
}

/** All fields are optional, since the response may come from a proxy. */
interface LinkedBlock {
  note?: { id?: unknown }
  block?: { blockId?: unknown } | null
  redirect?: { redirected?: unknown }
}

/** For clicks: with a short time limit and without a forced sign-out. null if the server doesn't know the link. */
export function findLinkedBlock(link: string): Promise<LinkedBlock | null> {
  const address = getBaseUrl() + withQuery('/blocks/resolve', { link })
  const call = { timeout: resolveTimeout, headers: folderUnlockHeaders() }
  return callServer(address, call, (response) => (response.ok ? response.json() : null))
}
