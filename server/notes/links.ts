import type { FastifyRequest } from 'fastify'
import type { ContentFormat } from '@/api/records'
import type { KnowledgeGraph } from '@/api/routes/blocks'
import type { NoteBacklink } from '@/api/routes/notes'
import { noteLinkLabel } from '@/content/noteLink'
import { listLinkTargets, listOutgoingLinks } from '@/content/outgoingLinks'
import { sliceText } from '@/lib/sliceText'
import { localizerFor } from '../httpError'
import type { Auth } from '../rights/auth'
import type { Access, Database, Principal, Resource } from '../types'
import { titlesFor, withLinkTitles } from './linkTitles'

interface LinkedText {
  id: string
  content: string
  contentFormat: ContentFormat
}

/** The user for whom links are listed. Notes that they can't read don't appear, not even in counts. */
export interface Reader {
  user: Principal
  /** Folders that the user hasn't unlocked. */
  locked: ReadonlySet<string>
  /** In plain text, the title of links without one, in the user's language. */
  linkLabel?: string
}

export const maxBacklinks = 200
const excerptLength = 200
/** Characters before and after a link from which its excerpt is made, since a paragraph can be very long. */
const contextLength = 2000
/** A drawing of more notes is illegible. */
const maxNodes = 300

/** Updates the links of a note. Runs with every save, so it writes only the differences. */
export function recordLinks(db: Database, { id, content, contentFormat }: LinkedText): void {
  const targets = new Map(
    listLinkTargets(content, contentFormat).map((target) => [`${target.noteId} ${target.blockId ?? ''}`, target]),
  )
  const existing = db.prepare('SELECT targetNoteId, targetBlockId FROM note_links WHERE sourceNoteId = ?').all(id) as {
    targetNoteId: string
    targetBlockId: string
  }[]
  for (const { targetNoteId, targetBlockId } of existing) {
    if (targets.delete(`${targetNoteId} ${targetBlockId}`)) continue
    db.prepare('DELETE FROM note_links WHERE sourceNoteId = ? AND targetNoteId = ? AND targetBlockId = ?').run(
      id,
      targetNoteId,
      targetBlockId,
    )
  }
  for (const { noteId, blockId } of targets.values()) {
    db.prepare('INSERT INTO note_links (sourceNoteId, targetNoteId, targetBlockId) VALUES (?, ?, ?)').run(
      id,
      noteId,
      blockId ?? '',
    )
  }
}

/** Ids of the note's blocks that other notes link to or embed, including deleted blocks. */
export function listLinkedBlocks(db: Database, noteId: string): string[] {
  const linked = db.prepare(
    "SELECT DISTINCT targetBlockId FROM note_links WHERE targetNoteId = ? AND targetBlockId <> ''",
  )
  return linked.pluck().all(noteId) as string[]
}

/** In plain text, the title of links without one. */
export const linkLabel = (request: FastifyRequest) => localizerFor(request)({ en: 'Linked note', zh: noteLinkLabel })

export function readerOf({ auth, access }: { auth: Auth; access: Access }, request: FastifyRequest) {
  const user = auth.requireUser(request)
  return { user, locked: access.lockedFoldersFor(request, user), linkLabel: linkLabel(request) }
}

interface LinkTarget {
  noteId: string
  blockId?: string
}

export function listBacklinks(
  db: Database,
  access: Access,
  reader: Reader,
  target: LinkTarget,
  limit: number,
): NoteBacklink[] {
  const findText = db.prepare('SELECT content, contentFormat FROM notes WHERE id = ?')
  const titleOf = titlesFor({ db, access }, reader.user, reader.locked, reader.linkLabel ?? noteLinkLabel)
  const backlinks: NoteBacklink[] = []
  for (const { id, title } of linkingNotes(db, access, reader, target)) {
    const text = findText.get(id) as LinkedText
    for (const link of listOutgoingLinks(withLinkTitles(text, titleOf), text.contentFormat, reader.linkLabel)) {
      if (link.noteId !== target.noteId || (target.blockId && link.blockId !== target.blockId)) continue
      if (backlinks.length === limit) return backlinks
      const { sourceBlockId, linkText, context } = link
      backlinks.push({
        sourceNoteId: id,
        ...(sourceBlockId && { sourceBlockId }),
        title,
        linkType: link.blockId ? 'block' : 'note',
        excerpt: excerptAround(context, linkText),
        linkText,
      })
    }
  }
  return backlinks
}

interface LinkingNote extends Resource {
  id: string
  title: string
  notebookId: string | null
}

/** Readable notes outside the recycle bin that link to the note or block, last changed first. */
function linkingNotes(db: Database, access: Access, { user, locked }: Reader, target: LinkTarget): LinkingNote[] {
  const notes = db
    .prepare(
      `SELECT id, title, notebookId, userId, workspaceId, 'note:' || id AS node FROM notes
       WHERE isTrashed = 0 AND id <> @noteId AND id IN (
         SELECT sourceNoteId FROM note_links WHERE targetNoteId = @noteId AND (@blockId = '' OR targetBlockId = @blockId))
       ORDER BY updatedAt DESC, id`,
    )
    .all({ blockId: '', ...target }) as LinkingNote[]
  const { may } = access.forFeature('notes')
  return notes.filter((note) => !(note.notebookId && locked.has(note.notebookId)) && may(user, 'read', note))
}

/** At most `excerptLength` characters around the link. Starts at the beginning of a word. */
function excerptAround(context: string, linkText: string): string {
  const contextStart = Math.max(0, context.indexOf(linkText) - contextLength)
  const text = context
    .slice(contextStart, contextStart + 2 * contextLength)
    .replace(/\s+/g, ' ')
    .trim()
  if (text.length <= excerptLength) return text
  const from = Math.min(text.indexOf(linkText) - 60, text.length - excerptLength)
  const start = from <= 0 ? 0 : from + (/^\S{0,20} /.exec(text.slice(from))?.[0].length ?? 0)
  const piece = sliceText(text, start, start + excerptLength).trim()
  return `${start > 0 ? '…' : ''}${piece}${start + excerptLength < text.length ? '…' : ''}`
}

/** Number of links from other notes to these blocks. */
export function countBlockLinks(
  db: Database,
  access: Access,
  reader: Reader,
  noteId: string,
  blockIds: ReadonlySet<string>,
): number {
  const linking = new Set(linkingNotes(db, access, reader, { noteId }).map(({ id }) => id))
  const links = db
    .prepare("SELECT sourceNoteId, targetBlockId FROM note_links WHERE targetNoteId = ? AND targetBlockId <> ''")
    .all(noteId) as { sourceNoteId: string; targetBlockId: string }[]
  return links.filter((link) => linking.has(link.sourceNoteId) && blockIds.has(link.targetBlockId)).length
}

/** The notes that are linked with one note, or else the most linked of all readable notes. */
export function readGraph(db: Database, access: Access, { user, locked }: Reader, noteId?: string): KnowledgeGraph {
  const { where, values } = access.noteFilterEverywhere(user, locked)
  const linked = noteId
    ? `SELECT ? UNION SELECT targetNoteId FROM note_links WHERE sourceNoteId = ?
       UNION SELECT sourceNoteId FROM note_links WHERE targetNoteId = ?`
    : 'SELECT sourceNoteId FROM note_links UNION SELECT targetNoteId FROM note_links'
  const readable = db
    .prepare(`SELECT id, title FROM notes WHERE id IN (${linked}) AND isTrashed = 0 AND ${where} ORDER BY title, id`)
    .all(...(noteId ? [noteId, noteId, noteId] : []), ...values) as KnowledgeGraph['nodes']
  const readableIds = new Set(readable.map(({ id }) => id))
  const edges = (
    db
      .prepare(
        `SELECT DISTINCT sourceNoteId, targetNoteId, IIF(targetBlockId = '', 'note', 'block') AS linkType FROM note_links
         WHERE sourceNoteId <> targetNoteId AND sourceNoteId IN (SELECT value FROM json_each(?))`,
      )
      .all(JSON.stringify([...readableIds])) as KnowledgeGraph['edges']
  ).filter(({ targetNoteId }) => readableIds.has(targetNoteId))
  const links = new Map<string, number>()
  for (const { sourceNoteId, targetNoteId } of edges) {
    for (const id of [sourceNoteId, targetNoteId]) links.set(id, (links.get(id) ?? 0) + 1)
  }
  const weight = (id: string) => (id === noteId ? Number.POSITIVE_INFINITY : (links.get(id) ?? 0))
  const nodes = readable
    .filter(({ id }) => weight(id) > 0)
    .sort((a, b) => Number(weight(b.id) > weight(a.id)) - Number(weight(a.id) > weight(b.id)))
    .slice(0, maxNodes)
  const shown = new Set(nodes.map(({ id }) => id))
  return { nodes, edges: edges.filter((edge) => shown.has(edge.sourceNoteId) && shown.has(edge.targetNoteId)) }
}
