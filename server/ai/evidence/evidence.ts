import type { FastifyRequest } from 'fastify'
import { estimateTokens, truncateToTokenBudget } from '@/ai/text/tokens'
import type { ContentFormat, ReliableContextMode } from '@/api/records'
import { localizerFor, notFound } from '../../httpError'
import { linkLabel } from '../../notes/links'
import { titlesFor } from '../../notes/linkTitles'
import { bestMatches, type IndexedText } from '../../notes/searchIndex'
import type { Services } from '../../services'
import type { SignedInUser, Space } from '../../types'
import { type Piece, piecesOf } from '../index/pieces'
import { textForModels, withTitles } from '../noteText'
import { createDocuments, type FoundDocument } from './documents'
import { createWords, type Word } from './words'

export interface EvidenceScope {
  mode: ReliableContextMode
  currentNoteId?: string
  selectedText?: string
  notebookId?: string
  includeChildren?: boolean
}

interface Source {
  kind: 'note' | 'attachment' | 'selection'
  /** The id of the note, or empty for selected text. */
  id: string
  title: string
  attachmentId?: string
  attachmentFilename?: string
  /** Best first. */
  passages: Passage[]
  rankReason: string
  score?: number
}

interface Passage {
  /** Index of the piece in the text. */
  place: number
  text: string
}

export interface Evidence {
  sources: Source[]
  /** The search methods that were used. */
  retrieval: string[]
  /** The index isn't up to date. */
  isStale: boolean
}

interface NoteText extends IndexedText {
  id: string
  title: string
  contentFormat: ContentFormat
}

export interface FittedSource extends Source {
  /** Its passages in text order. */
  text: string
}

const maxNotes = 8
const maxFound = 24
const maxPassages = 3
const maxDocuments = 6
/** Notes up to this length are quoted completely. */
const maxShortNote = 600

const ways = {
  selection: { en: 'Selected text', zh: '选中文本' },
  currentNote: { en: 'current note', zh: '当前笔记' },
  fullText: { en: 'full text', zh: '全文检索' },
  vectors: { en: 'vectors', zh: '向量检索' },
  newest: { en: 'changed last', zh: '最近更新' },
  words: { en: 'words', zh: '关键词' },
  meaning: { en: 'meaning', zh: '语义相近' },
  wordsAndMeaning: { en: 'words and meaning', zh: '关键词与语义' },
}

/** Finds the texts that a model gets for a question. They never include anything that the user may not read. */
export function createEvidence(services: Services) {
  const { db, access: everywhere, auth, vectors } = services
  const access = { ...everywhere, ...everywhere.of('notes') }
  const words = createWords(db)
  const documents = createDocuments(services)
  const findTexts = db.prepare(
    `SELECT id, title, content, contentText, contentFormat FROM notes WHERE id IN (SELECT value FROM json_each(?))`,
  )

  /** The searched notes as an SQL condition. */
  function within(request: FastifyRequest, user: SignedInUser, space: Space, scope: EvidenceScope) {
    const listed = access.rowFilter(user, space, 'read', { locked: access.lockedFor(request, user) })
    const where = [listed.where, 'notes.isTrashed = 0']
    const values = [...listed.values]
    if (scope.notebookId) {
      const folders = scope.includeChildren
        ? `WITH RECURSIVE below(id) AS (
             SELECT ? UNION SELECT notebooks.id FROM notebooks JOIN below ON notebooks.parentId = below.id
           ) SELECT id FROM below`
        : 'SELECT ?'
      where.push(`notes.notebookId IN (${folders})`)
      values.push(scope.notebookId)
    }
    return { where: where.join(' AND '), values }
  }

  async function findEvidence(
    request: FastifyRequest,
    space: Space,
    question: string,
    scope: EvidenceScope,
  ): Promise<Evidence> {
    const user = auth.requireUser(request)
    services.documents.settle()
    const localize = localizerFor(request)
    if (scope.mode === 'selection') {
      const passages = [{ place: 0, text: scope.selectedText ?? '' }]
      const title = localize(ways.selection)
      return {
        sources: passages[0]?.text.trim() ? [{ kind: 'selection', id: '', title, passages, rankReason: title }] : [],
        retrieval: [title],
        isStale: false,
      }
    }
    if (scope.mode === 'current-note') {
      const { id, title, text } = readNote(request, user, scope.currentNoteId)
      const way = localize(ways.currentNote)
      const passages = [{ place: 0, text }]
      return { sources: [{ kind: 'note', id, title, passages, rankReason: way }], retrieval: [way], isStale: false }
    }

    const notes = within(request, user, space, scope)
    const titled = titling(request, user)
    // Started first, so that both searches run at the same time.
    const nearest = words.hasSubject(question) ? vectors.search(user, question, notes) : undefined
    const asked = words.rarestWords(question)
    const expression = asked.map(({ phrase }) => phrase).join(' OR ')
    const byWords = expression ? findByWords(expression, notes) : []
    const files = expression ? documents.findByWords(user, expression, notes, maxDocuments) : []
    const found = new Map(files.map((file) => [file.attachmentId, file]))
    const { near, isStale } = (await nearest) ?? { near: [], isStale: false }
    const scores = new Map<string, number>()

    function add(ids: readonly string[]): void {
      for (const [place, id] of ids.entries()) scores.set(id, (scores.get(id) ?? 0) + weightOf(place))
    }

    add(byWords)
    add([...found.keys()])
    add(near.map(({ noteId }) => noteId))
    const best = [...scores].sort((a, b) => b[1] - a[1]).slice(0, maxNotes)
    const retrieval = [
      ...(byWords.length + found.size > 0 ? [localize(ways.fullText)] : []),
      ...(near.length > 0 ? [localize(ways.vectors)] : []),
    ]
    // Without any match, unrelated notes aren't useful.
    if (best.length === 0 && nearest && !words.asksForAll(question)) return { sources: [], retrieval, isStale }
    if (best.length === 0) {
      const newest = findNewest(notes)
      const way = localize(ways.newest)
      return {
        sources: quote(newest, titled, [], new Map(), () => way),
        retrieval: newest.length > 0 ? [way] : [],
        isStale,
      }
    }
    const places = new Map(near.map(({ noteId, hashes }) => [noteId, hashes]))
    const isByWords = new Set(byWords)

    function reason(id: string): string {
      if (!isByWords.has(id)) return localize(ways.meaning)
      return localize(places.has(id) ? ways.wordsAndMeaning : ways.words)
    }

    const sources = best.flatMap(([id]) => {
      const document = found.get(id)
      return document
        ? quoteDocument(document, asked, localize(ways.words))
        : quote([id], titled, asked, places, reason)
    })
    for (const source of sources) source.score = scores.get(source.attachmentId ?? source.id)
    return { sources, retrieval, isStale }
  }

  function findByWords(expression: string, { where, values }: { where: string; values: readonly string[] }): string[] {
    const find = db
      .prepare(`SELECT notes.id FROM ${bestMatches(4)} WHERE ${where} ORDER BY rank, number DESC LIMIT ${maxFound}`)
      .pluck()
    const found = find.all(expression, maxFound * 8, ...values) as string[]
    // The best matches overall may be outside of the scope.
    return found.length === maxFound ? found : (find.all(expression, -1, ...values) as string[])
  }

  function findNewest({ where, values }: { where: string; values: readonly string[] }): string[] {
    return db
      .prepare(`SELECT notes.id FROM notes WHERE ${where} ORDER BY notes.updatedAt DESC LIMIT ${maxNotes}`)
      .pluck()
      .all(...values) as string[]
  }

  /** Replaces links with the titles of their notes, if the user may read them. */
  function titling(request: FastifyRequest, user: SignedInUser): (text: string) => string {
    const titleOf = titlesFor(services, user, access.lockedFor(request, user), linkLabel(request))
    return (text) => withTitles(text, titleOf)
  }

  function quote(
    ids: readonly string[],
    titled: (text: string) => string,
    asked: readonly Word[],
    near: ReadonlyMap<string, readonly string[]>,
    reason: (id: string) => string,
  ): Source[] {
    const texts = new Map((findTexts.all(JSON.stringify(ids)) as NoteText[]).map((note) => [note.id, note]))
    return ids.flatMap((id): Source[] => {
      const note = texts.get(id)
      if (!note) return []
      const passages = passagesOf(note.title, textForModels(note), asked, near.get(id), titled)
      return [{ kind: 'note', id, title: note.title, passages, rankReason: reason(id) }]
    })
  }

  function quoteDocument(
    { attachmentId, filename, noteId }: FoundDocument,
    asked: readonly Word[],
    rankReason: string,
  ): Source {
    const passages = passagesOf(filename, documents.read(attachmentId), asked)
    const file = { attachmentId, attachmentFilename: filename }
    return { kind: 'attachment', id: noteId, title: filename, ...file, passages, rankReason }
  }

  function readNote(request: FastifyRequest, user: SignedInUser, id = '') {
    access.require(user, 'read', access.noteResource(id))
    services.documents.settle(id)
    const note = db
      .prepare(
        'SELECT id, title, content, contentText, contentFormat, notebookId FROM notes WHERE id = ? AND isTrashed = 0',
      )
      .get(id) as (NoteText & { notebookId: string | null }) | undefined
    if (!note || (note.notebookId && access.lockedFor(request, user).has(note.notebookId))) throw notFound()
    return { ...note, text: titling(request, user)(textForModels(note)) }
  }

  return { findEvidence, within, titling, documents }
}

/** The score of a position in one of the merged result lists. */
const weightOf = (place: number) => 1 / (20 + place)

function passagesOf(
  title: string,
  text: string,
  asked: readonly Word[],
  near: readonly string[] = [],
  titled = (text: string) => text,
): Passage[] {
  const isShort = text.length < maxShortNote * 6 && estimateTokens(text) <= maxShortNote
  if (isShort) return [{ place: 0, text: titled(text) }]
  const pieces = piecesOf(title, text).map((piece) => ({ ...piece, text: titled(piece.text) }))
  return bestPassages(pieces, asked, near)
}

function bestPassages(pieces: readonly Piece[], asked: readonly Word[], near: readonly string[]): Passage[] {
  const valued = pieces.map(({ text, hash }, place) => {
    const plain = text.toLowerCase()
    const nearness = near.indexOf(hash)
    const held = asked
      .filter(({ text }) => plain.includes(text))
      .reduce((sum, { notes }) => sum + 1 / Math.log2(notes + 2), 0)
    return { place, text, value: held + (nearness === -1 ? 0 : 1 / (nearness + 1)) }
  })
  return valued.sort((a, b) => b.value - a.value || a.place - b.place).slice(0, maxPassages)
}

/** Selects the best passages that fit into a token budget. */
export function fitEvidence({ sources }: Evidence, budget: number) {
  const originalChars = sources.reduce((sum, { passages }) => sum + charactersOf(passages), 0)
  let left = budget
  let isTruncated = false
  const fitted = sources.flatMap((source): FittedSource[] => {
    const taken: Passage[] = []
    for (const { place, text } of source.passages) {
      if (left <= 20) {
        isTruncated = true
        break
      }
      // Cuts the text first, because counting the tokens of a very long text would block the server.
      const part = truncateToTokenBudget(text.slice(0, left * 8), left)
      isTruncated ||= part.length < text.trim().length
      left -= estimateTokens(part)
      taken.push({ place, text: part })
    }
    if (taken.length === 0) return []
    const text = taken
      .sort((a, b) => a.place - b.place)
      .map(({ text }) => text)
      .join('\n…\n')
    return [{ ...source, passages: taken, text }]
  })
  const includedChars = fitted.reduce((sum, { passages }) => sum + charactersOf(passages), 0)
  const omittedChars = originalChars - includedChars
  return {
    sources: fitted,
    context: { includedChars, originalChars, omittedChars, truncated: isTruncated },
  }
}

const charactersOf = (passages: readonly Passage[]) => passages.reduce((sum, { text }) => sum + text.trim().length, 0)
