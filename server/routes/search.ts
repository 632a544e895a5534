import type { SearchHit } from '@/api/records'
import { type IndexedText, searchedText } from '../notes/searchIndex'
import { countMatches, excerpt, highlight, matchExpression, matchedField, queryTerms } from '../notes/searchText'
import { looseFolder } from '../notes/tree'
import type { RouteFamily } from '../services'

interface FoundNote extends SearchHit {
  contentText: string
}

const mostHits = 200
const forReading = { config: { scope: 'notes:read' } } as const

export const searchRoutes: RouteFamily = (app, { auth, access, db }) => {
  app.get<{ Querystring: { q?: string; workspaceId?: string } }>('/search', forReading, (request): SearchHit[] => {
    const user = auth.requireUser(request)
    const space = access.of('notes').openSpace(user, request.query.workspaceId)
    const { where, values } = access.listed(user, space, 'read')
    const terms = queryTerms(request.query.q ?? '')
    const expression = matchExpression(terms)
    if (!expression) return []
    const loose = looseFolder(db, space)
    const found = db
      .prepare(
        // The best are picked first: sorting every match together with its text takes longer.
        `SELECT notes.id, notes.userId, notes.workspaceId, COALESCE(notes.notebookId, ?) AS notebookId, notebooks.name AS notebookName,
           notes.title, notes.contentText, notes.contentFormat, notes.isPinned, notes.isFavorite, notes.updatedAt
         FROM (
           SELECT notes.id, bm25(note_search, 8, 1) AS rank
           FROM note_search
           JOIN note_search_ids ON note_search_ids.rowid = note_search.rowid
           JOIN notes ON notes.id = note_search_ids.noteId
           WHERE note_search MATCH ? AND notes.isTrashed = 0 AND ${where}
           ORDER BY rank, notes.updatedAt DESC LIMIT ${mostHits}
         ) AS best
         JOIN notes ON notes.id = best.id
         LEFT JOIN notebooks ON notebooks.id = COALESCE(notes.notebookId, ?)
         ORDER BY best.rank, notes.updatedAt DESC`,
      )
      .all(loose, expression, ...values, loose) as FoundNote[]
    const whole = db.prepare('SELECT content, contentText, contentFormat FROM notes WHERE id = ?')
    return found.map((note) => {
      const hit = hitOf(note, terms)
      // Nothing in the text that previews show: it was found in code.
      const isCode = hit.matchCount === 0 && note.contentFormat === 'markdown'
      return isCode ? hitOf({ ...note, contentText: searchedText(whole.get(note.id) as IndexedText) }, terms) : hit
    })
  })
}

function hitOf({ contentText, ...note }: FoundNote, terms: readonly string[]): SearchHit {
  const title = highlight(note.title, terms)
  const snippet = excerpt(contentText, terms)
  const textMatches = countMatches(contentText, terms)
  return {
    ...note,
    titleHtml: title.html,
    snippet,
    snippetHtml: highlight(snippet, terms).html,
    matchCount: title.count + textMatches,
    matchedField: matchedField(title.count, textMatches),
  }
}
