import { callServer } from '../callServer'
import { folderUnlockHeaders } from '../folderUnlock'
import type { Note } from '../records'
import { always, getJson, getJsonWithFolderUnlock, route, sendJson, withQuery } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import type { NoteBacklink } from './notes'

export interface NoteBlockSummary {
  blockId: string
  blockType: string
  plainText: string
  /** Markdown: nothing in the text tells this block yet. `anchorBlock` comes before a link to it. */
  isUnmarked?: boolean
}

export interface NoteBlock extends NoteBlockSummary {
  /** Markdown notes: where the block begins, in UTF-16 units. */
  startOffset?: number
}

export interface NoteLinkResolution {
  note: { id: string; title: string; notebookName?: string; excerpt?: string }
  /** null when the block is gone. */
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
      withQuery(route`/blocks/note/${noteId}`, { limit: always(limit) }),
    ),
  /** The blocks that links or embeds lead to: they keep their ids when the note is converted. */
  getLinkedBlocks: (noteId: string) => getJson<{ blockIds: string[] }>(route`/blocks/note/${noteId}/linked`),
  getBlock: (noteId: string, blockId: string) =>
    getJsonWithFolderUnlock<NoteBlock>(route`/blocks/${noteId}/${blockId}`),
  /** The note with the block's marker in its text. Refused with 404 when the block has changed since it was listed. */
  anchorBlock: (noteId: string, blockId: string) => sendJson<Note>('POST', route`/blocks/${noteId}/${blockId}/anchor`),
  resolveNoteLink: (link: string) =>
    getJsonWithFolderUnlock<NoteLinkResolution>(withQuery('/blocks/resolve', { link: always(link) })),
  getBlockBacklinks: (noteId: string, blockId: string) =>
    getJson<{ backlinks: NoteBacklink[] }>(route`/blocks/${noteId}/${blockId}/backlinks`),
  getKnowledgeGraph: (noteId?: string) =>
    getJsonWithFolderUnlock<KnowledgeGraph>(withQuery('/blocks/graph', { noteId })),
}

/** As much of an answer as may be missing, when something else than the server gives it. */
interface BlockPlace {
  note?: { id?: unknown }
  block?: { blockId?: unknown } | null
  redirect?: { redirected?: unknown }
}

/** Where a link leads now. A click doesn't wait long for it, nor does it sign anybody out: null where the server doesn't say. */
export function findLinkedBlock(link: string): Promise<BlockPlace | null> {
  const address = getBaseUrl() + withQuery('/blocks/resolve', { link })
  const call = { timeout: resolveTimeout, headers: folderUnlockHeaders() }
  return callServer(address, call, (response) => (response.ok ? response.json() : null))
}
