import type { Statement } from 'better-sqlite3'
import type { SearchHit } from '@/api/records'
import { findNotebook } from '../notes/folders'
import { findNoteHead } from '../notes/notes'
import { bestMatches, type IndexedText, searchedText, sourceFilesOf, sourceTextOf } from '../notes/searchIndex'
import {
  countMatches,
  distanceOfTitle,
  excerpt,
  highlight,
  matchExpression,
  matchedField,
  queryTerms,
} from '../notes/searchText'
import { isSameSpace, listedFolder, listedFolderColumn, notebookKey } from '../notes/tree'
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
/** Bytes of texts that are looked through for the place to show. Further notes are listed without it. */
const maxText = 10_000_000
/** Bytes of a note that comes with its whole text at once. */
const maxShortText = maxText / maxHits
const size = 'octet_length(notes.content) + octet_length(notes.contentText)'

export const searchRoutes: RouteFamily = (app, { auth, access, db, documents }) => {
  const whole = db.prepare('SELECT content, contentText, contentFormat FROM notes WHERE id = ?')
  const textOf = db.prepare('SELECT contentText FROM notes WHERE id = ?').pluck()
  const hasMore = db.prepare('SELECT 1 FROM note_search WHERE note_search MATCH ? LIMIT 1 OFFSET ?')

  let lastQuery: { where: string; best: Statement } | undefined

  /** Whoever types asks again with each word, and it takes the database a while to understand so long a query. */
  function bestOf(where: string): Statement {
    if (lastQuery?.where === where) return lastQuery.best
    const best = db.prepare(
      `SELECT notes.id, notes.userId, notes.workspaceId, ${listedFolderColumn} AS notebookId, notebooks.name AS notebookName,
         notes.title, substr(notes.contentText, 1, IIF(${size} > ${maxShortText}, 500, ${maxShortText})) AS contentText,
         notes.contentFormat, ${size} AS size, notes.isPinned, notes.isFavorite, notes.updatedAt
       FROM (
         SELECT notes.rowid AS place, rank FROM ${bestMatches(8)}
         WHERE notes.isTrashed = 0 AND ${where}
         ORDER BY rank, notes.updatedAt DESC LIMIT ${maxHits}
       ) AS best
       CROSS JOIN notes ON notes.rowid = place
       LEFT JOIN notebooks ON notebooks.id = notes.notebookId
       ORDER BY best.rank, notes.updatedAt DESC`,
    )
    lastQuery = { where, best }
    return best
  }

  /** A document may be shared without its folder, whose name is then nobody's business. */
  function folderOfShared(user: SignedInUser, noteId: string): Pick<SearchHit, 'notebookId' | 'notebookName'> {
    const note = findNoteHead(db, noteId)
    const folder = note?.notebookId ? findNotebook(db, note.notebookId) : undefined
    const mayRead = folder && access.may(user, 'read', folder)
    return {
      notebookId: note ? listedFolder(note) : '',
      notebookName: mayRead ? folder.name : undefined,
    }
  }

  /** The space that is named, or the one of a note: whoever writes in that links what lies beside it. */
  function placeOf(user: SignedInUser, { workspaceId, noteId }: SearchQuery): { space: Resource; isOthers: boolean } {
    const note = noteId === undefined ? undefined : access.of('notes').require(user, 'read', access.noteThing(noteId))
    const isOthers = note !== undefined && !access.heldOn(user, { ...note, node: null })
    if (isOthers) return { space: { ...note, node: null }, isOthers }
    return { space: access.of('notes').openSpace(user, note ? note.workspaceId : workspaceId), isOthers }
  }

  app.get<{ Querystring: SearchQuery }>('/search', forReading, (request) => {
    const user = auth.requireUser(request)
    const { space, isOthers } = placeOf(user, request.query)
    const locked = access.lockedFor(request, user)
    const { where, values } = isOthers
      ? access.listed(user, space, 'read', { locked })
      : access.withShared(user, space, locked)
    const terms = queryTerms(request.query.q ?? '')
    const expression = matchExpression(terms)
    if (!expression) return []
    documents.settle()
    const best = bestOf(where)
    const findBest = (expression: string) => {
      const amongBest = (count: number) => best.all(expression, count, ...values) as FoundNote[]
      const found = amongBest(2 * maxHits)
      // The best of all spaces may lie in others.
      return found.length < maxHits && hasMore.get(expression, 2 * maxHits) ? amongBest(-1) : found
    }
    let found = findBest(expression)
    // Of a long note, one of whose words all others are full, the title may be all that was asked for.
    const titled = found.length < maxHits ? [] : findBest(`title : (${expression})`)
    found = titlesFirst([...found, ...titled], request.query.q ?? '').slice(0, maxHits)
    const heldHere = access.heldInTree(user, space)
    const isAround = ({ notebookId }: FoundNote) => !!notebookId && !heldHere(notebookKey(notebookId))
    const theirs = found.filter(
      (note) => isOthers || (space.workspaceId === null && !isSameSpace(space, note)) || isAround(note),
    )
    for (const note of theirs) Object.assign(note, folderOfShared(user, note.id))
    const sources = sourceFilesOf(
      db,
      found.map(({ id }) => id),
    )
    let unread = maxText
    return found.flatMap((note) => {
      const source = sources.get(note.id)
      if (unread <= 0 && !source) return hitOf(note, terms)
      if (unread > 0 && note.size > maxShortText) note.contentText = textOf.get(note.id) as string
      unread -= note.size
      const hit = hitOf(note, terms)
      if (!source && (note.contentFormat !== 'markdown' || hit.matchCount !== 0)) return held(hit)
      // Nothing in the text that previews show: it was found in code, or in the file that the note was made of.
      const own = searchedText(whole.get(note.id) as IndexedText)
      if (source && access.heldOnFile(user, source.attachmentId) !== 'download') {
        // The file's text is only for those who may have the file.
        if (!terms.every((term) => countMatches(`${note.title}\n${own}`, [term]) > 0)) return []
      }
      if (hit.matchCount !== 0) return hit
      const inOwn = hitOf({ ...note, contentText: own }, terms)
      if (!source) return held(inOwn)
      if (inOwn.matchCount !== 0 || source.size > unread) return inOwn
      unread -= source.size
      return held(hitOf({ ...note, contentText: sourceTextOf(db, note.id)?.text ?? '' }, terms))
    })
  })
}

/** A note that is called what was typed comes before all that speak of it. The order stays among equals. */
function titlesFirst(notes: readonly FoundNote[], query: string): FoundNote[] {
  const distanceOf = distanceOfTitle(query)
  const byId = new Map(notes.map((note) => [note.id, { note, distance: distanceOf(note.title) }]))
  return [...byId.values()].sort((a, b) => a.distance - b.distance).map(({ note }) => note)
}

/** The index passes over some signs: a note whose whole text has nothing to mark doesn't hold what was typed. */
const held = (hit: SearchHit): SearchHit | [] => (hit.matchCount === 0 ? [] : hit)

/** Each member is named: copying the rest of a row takes longer than marking the words in it. */
function hitOf(note: FoundNote, terms: readonly string[]): SearchHit {
  const { id, userId, workspaceId, notebookId, notebookName, contentText } = note
  const title = highlight(note.title, terms)
  const textMatches = countMatches(contentText, terms)
  // A long text is not looked through twice for what isn't there.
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
