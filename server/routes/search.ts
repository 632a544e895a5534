import type { Statement } from 'better-sqlite3'
import type { SearchHit } from '@/api/records'
import { findNotebook } from '../notes/folders'
import { findNoteHead } from '../notes/notes'
import { type IndexedText, rankedMatchesSql, searchedText, sourceFilesOf, sourceTextOf } from '../notes/searchIndex'
import {
  countMatches,
  distanceOfTitle,
  excerpt,
  highlight,
  matchExpression,
  matchedField,
  queryTerms,
} from '../notes/searchText'
import { clientFolderId, clientFolderIdColumn, isSameSpace, notebookKey } from '../notes/tree'
import { forReading, type RouteFamily, type SpaceQuery } from '../services'
import type { Resource, SignedInUser, Space } from '../types'

interface FoundNote extends SearchHit, Space {
  workspaceId: string | null
  userId: string
  contentText: string
  size: number
}

type SearchQuery = SpaceQuery['Querystring'] & { q?: string; noteId?: string }

const maxHits = 200
/** Maximum bytes of text searched for excerpts. Of further long notes, only the beginning is searched. */
const maxText = 10_000_000
/** Notes up to this size in bytes are loaded with their complete text. */
const maxShortText = maxText / maxHits
const size = 'octet_length(notes.content) + octet_length(notes.contentText)'

export const searchRoutes: RouteFamily = (app, { auth, access, db, documents }) => {
  const findWholeText = db.prepare('SELECT content, contentText, contentFormat FROM notes WHERE id = ?')
  const findContentText = db.prepare('SELECT contentText FROM notes WHERE id = ?').pluck()
  const hasMore = db.prepare('SELECT 1 FROM note_search WHERE note_search MATCH ? LIMIT 1 OFFSET ?')

  let lastQuery: { where: string; searchStatement: Statement } | undefined

  /** Reuses the last prepared query, because preparing it takes a while and users search repeatedly while typing. */
  function prepareSearch(where: string): Statement {
    if (lastQuery?.where === where) return lastQuery.searchStatement
    const searchStatement = db.prepare(
      `SELECT notes.id, notes.userId, notes.workspaceId, ${clientFolderIdColumn} AS notebookId, notebooks.name AS notebookName,
         notes.title, substr(notes.contentText, 1, IIF(${size} > ${maxShortText}, 500, ${maxShortText})) AS contentText,
         notes.contentFormat, ${size} AS size, notes.isPinned, notes.isFavorite, notes.updatedAt
       FROM (
         SELECT notes.rowid AS place, rank FROM ${rankedMatchesSql(8)}
         WHERE notes.isTrashed = 0 AND ${where}
         ORDER BY rank, notes.updatedAt DESC LIMIT ${maxHits}
       ) AS best
       CROSS JOIN notes ON notes.rowid = place
       LEFT JOIN notebooks ON notebooks.id = notes.notebookId
       ORDER BY best.rank, notes.updatedAt DESC`,
    )
    lastQuery = { where, searchStatement }
    return searchStatement
  }

  /** The folder of a shared note, or nothing when the user can't open that folder. */
  function folderOfShared(user: SignedInUser, noteId: string): Pick<SearchHit, 'notebookId' | 'notebookName'> {
    const note = findNoteHead(db, noteId)
    const folder = note?.notebookId ? findNotebook(db, note.notebookId) : undefined
    const mayRead = folder && access.may(user, 'read', folder)
    return {
      notebookId: note ? clientFolderId(note) : '',
      notebookName: mayRead ? folder.name : undefined,
    }
  }

  /** The requested space, or that of the note in which a link is inserted. Foreign: only parts of it are shared. */
  function searchSpaceOf(
    user: SignedInUser,
    { workspaceId, noteId }: SearchQuery,
  ): { space: Resource; isForeignSpace: boolean } {
    const note =
      noteId === undefined ? undefined : access.forFeature('notes').require(user, 'read', access.noteResource(noteId))
    const isForeignSpace = note !== undefined && !access.rightsOn(user, { ...note, node: null })
    if (isForeignSpace) return { space: { ...note, node: null }, isForeignSpace }
    return { space: access.forFeature('notes').openSpace(user, note ? note.workspaceId : workspaceId), isForeignSpace }
  }

  app.get<{ Querystring: SearchQuery }>('/search', forReading, (request) => {
    const user = auth.requireUser(request)
    const { space, isForeignSpace } = searchSpaceOf(user, request.query)
    const locked = access.lockedFoldersFor(request, user)
    const { where, values } = isForeignSpace
      ? access.rowFilter(user, space, 'read', { locked })
      : access.noteFilterWithShared(user, space, locked)
    const terms = queryTerms(request.query.q ?? '')
    const expression = matchExpression(terms)
    if (!expression) return []
    documents.flush()
    const searchStatement = prepareSearch(where)
    const findBest = (expression: string) => {
      const findAmongBest = (count: number) => searchStatement.all(expression, count, ...values) as FoundNote[]
      const found = findAmongBest(2 * maxHits)
      // The best matches overall may belong to other spaces.
      return found.length < maxHits && hasMore.get(expression, 2 * maxHits) ? findAmongBest(-1) : found
    }
    let found = findBest(expression)
    // Titles are searched separately, because frequent words in other texts could hide a matching title.
    const titleMatches = found.length < maxHits ? [] : findBest(`title : (${expression})`)
    found = titlesFirst([...found, ...titleMatches], request.query.q ?? '').slice(0, maxHits)
    const rightsOnNode = access.rightsInTree(user, space)
    const isInClosedFolder = ({ notebookId }: FoundNote) => !!notebookId && !rightsOnNode(notebookKey(notebookId))
    const sharedNotes = found.filter(
      (note) => isForeignSpace || (space.workspaceId === null && !isSameSpace(space, note)) || isInClosedFolder(note),
    )
    for (const note of sharedNotes) Object.assign(note, folderOfShared(user, note.id))
    const sources = sourceFilesOf(
      db,
      found.map(({ id }) => id),
    )
    let remainingBytes = maxText
    return found.flatMap((note) => {
      const source = sources.get(note.id)
      if (remainingBytes <= 0 && !source) return hitOf(note, terms)
      if (remainingBytes > 0 && note.size > maxShortText) note.contentText = findContentText.get(note.id) as string
      remainingBytes -= note.size
      const hit = hitOf(note, terms)
      if (!source && (note.contentFormat !== 'markdown' || hit.matchCount !== 0)) return dropWithoutMatch(hit)
      // No match in the preview text: it is in a code block, or in the document that the note was created from.
      const noteText = searchedText(findWholeText.get(note.id) as IndexedText)
      if (source && access.fileRight(user, source.attachmentId) !== 'download') {
        // The text of the file is only shown to users who may download it.
        if (!terms.every((term) => countMatches(`${note.title}\n${noteText}`, [term]) > 0)) return []
      }
      if (hit.matchCount !== 0) return hit
      const noteHit = hitOf({ ...note, contentText: noteText }, terms)
      if (!source) return dropWithoutMatch(noteHit)
      if (noteHit.matchCount !== 0 || source.size > remainingBytes) return noteHit
      remainingBytes -= source.size
      return dropWithoutMatch(hitOf({ ...note, contentText: sourceTextOf(db, note.id)?.text ?? '' }, terms))
    })
  })
}

/** Sorts notes whose titles match the query to the top, and otherwise keeps the order. */
function titlesFirst(notes: readonly FoundNote[], query: string): FoundNote[] {
  const distanceOf = distanceOfTitle(query)
  const byId = new Map(notes.map((note) => [note.id, { note, distance: distanceOf(note.title) }]))
  return [...byId.values()].sort((a, b) => a.distance - b.distance).map(({ note }) => note)
}

/** Drops hits without any match in their text, because the index ignores some characters. */
const dropWithoutMatch = (hit: SearchHit): SearchHit | [] => (hit.matchCount === 0 ? [] : hit)

/** Copies fields one by one, which is faster than spreading the whole row. */
function hitOf(note: FoundNote, terms: readonly string[]): SearchHit {
  const { id, userId, workspaceId, notebookId, notebookName, contentText } = note
  const title = highlight(note.title, terms)
  const textMatches = countMatches(contentText, terms)
  // Avoids searching a long text again when it has no match.
  const snippet = excerpt(contentText, textMatches > 0 ? terms : [])
  return {
    id,
    userId,
    workspaceId,
    notebookId,
    notebookName,
    title: note.title,
    contentFormat: note.contentFormat,
    isPinned: note.isPinned,
    isFavorite: note.isFavorite,
    updatedAt: note.updatedAt,
    titleHtml: title.html,
    snippet,
    snippetHtml: highlight(snippet, terms).html,
    matchCount: title.count + textMatches,
    matchedField: matchedField(title.count, textMatches),
  }
}
