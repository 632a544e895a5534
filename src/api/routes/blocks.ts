import { folderUnlockHeaders } from '../folderUnlock'
import { apiRequest } from '../request'
import { always, getJson, route, withQuery } from '../routeHelpers'
import type { NoteBacklink } from './notes'

export interface NoteBlockSummary {
  blockId: string
  blockType: string
  plainText: string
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

export const blockRoutes = {
  getNoteBlocks: (noteId: string, limit = 500) =>
    getJson<{ blocks: NoteBlockSummary[] }>(withQuery(route`/blocks/note/${noteId}`, { limit: always(limit) })),
  getBlock: (noteId: string, blockId: string) => getJson<NoteBlock>(route`/blocks/${noteId}/${blockId}`),
  resolveNoteLink: (link: string) => getJson<NoteLinkResolution>(withQuery('/blocks/resolve', { link: always(link) })),
  getBlockBacklinks: (noteId: string, blockId: string) =>
    getJson<{ backlinks: NoteBacklink[] }>(route`/blocks/${noteId}/${blockId}/backlinks`),
  getKnowledgeGraph: (noteId?: string) =>
    apiRequest<KnowledgeGraph>(withQuery('/blocks/graph', { noteId }), { headers: folderUnlockHeaders() }),
}
