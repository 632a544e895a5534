import type { Note } from '../records'
import { always, getJson, getUnlocked, route, sendJson, withQuery } from '../routeHelpers'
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

export const blockRoutes = {
  getNoteBlocks: (noteId: string, limit = 500) =>
    getJson<{ blocks: NoteBlockSummary[] }>(withQuery(route`/blocks/note/${noteId}`, { limit: always(limit) })),
  getBlock: (noteId: string, blockId: string) => getJson<NoteBlock>(route`/blocks/${noteId}/${blockId}`),
  /** The note with the block's marker in its text. Refused with 404 when the block has changed since it was listed. */
  anchorBlock: (noteId: string, blockId: string) => sendJson<Note>('POST', route`/blocks/${noteId}/${blockId}/anchor`),
  resolveNoteLink: (link: string) => getJson<NoteLinkResolution>(withQuery('/blocks/resolve', { link: always(link) })),
  getBlockBacklinks: (noteId: string, blockId: string) =>
    getJson<{ backlinks: NoteBacklink[] }>(route`/blocks/${noteId}/${blockId}/backlinks`),
  getKnowledgeGraph: (noteId?: string) => getUnlocked<KnowledgeGraph>(withQuery('/blocks/graph', { noteId })),
}
