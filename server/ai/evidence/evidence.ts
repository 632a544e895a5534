/*
 * Collects the passages of notes and files that go to a model with a question, and cuts them to a
 * token budget. `findEvidence` uses the selected text or the current note alone, or else searches
 * by words and by vectors, merges the ranked lists into one score and picks the best pieces of
 * each hit. One condition from `createNoteFilter` limits all these searches to notes the user may
 * read in the chosen scope. `fitEvidence` is a separate step without side effects, so the same
 * evidence can be cut again to a smaller budget.
 */
import type { FastifyRequest } from 'fastify'
import { estimateTokens, truncateToTokenBudget } from '@/ai/text/tokens'
import type { ContentFormat, ReliableContextMode } from '@/api/records'
import { localizerFor, notFound } from '../../httpError'
import { linkLabel } from '../../notes/links'
import { titlesFor } from '../../notes/linkTitles'
import { type IndexedText, rankedMatchesSql } from '../../notes/searchIndex'
import type { Services } from '../../services'
import type { SignedInUser, Space } from '../../types'
import { type Piece, splitIntoPieces } from '../index/pieces'
import { fillPlaceholders, textForModels } from '../noteText'
import { createAttachmentSearch, type FoundFile } from './attachmentSearch'
import { createQuestionWords, type Word } from './words'

/**
 * `selectedText` is read only in the mode `selection` and `currentNoteId` only in `current-note`.
 * The notebook fields narrow the search in the remaining case.
 */
export interface EvidenceScope {
  mode: ReliableContextMode
  currentNoteId?: string
  selectedText?: string
  notebookId?: string
  includeChildren?: boolean
}

/**
 * For an attachment, `id` is the note through which the file was found, and `attachmentId` is the
 * file itself. `score` is set only for results of the merged search.
 */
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
  position: number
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

const maxSources = 8
/**
 * Larger than `maxSources`, so that a note far down in the list of word matches can still rise if
 * the vector search finds it too.
 */
const maxFound = 24
const maxPassages = 3
const maxAttachments = 6
/** Notes up to this length are quoted completely. */
const maxShortNoteTokens = 600

/**
 * `fullText` and `vectors` name search methods in `retrieval`, and the last three explain a single
 * hit in `rankReason`. The others serve as both.
 */
const methodNames = {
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
  const { db, access: allAccess, auth, vectors } = services
  // Functions from `forFeature('notes')` replace general ones of the same name, so the order of
  // the two spreads matters.
  const access = { ...allAccess, ...allAccess.forFeature('notes') }
  const questionWords = createQuestionWords(db)
  const attachmentSearch = createAttachmentSearch(services)
  // The ids are passed as one JSON array, so a single prepared statement serves any number of
  // them. The rows come in no particular order.
  const findTexts = db.prepare(
    `SELECT id, title, content, contentText, contentFormat FROM notes WHERE id IN (SELECT value FROM json_each(?))`,
  )

  /** The searched notes as an SQL condition. */
  function createNoteFilter(request: FastifyRequest, user: SignedInUser, space: Space, scope: EvidenceScope) {
    const listed = access.rowFilter(user, space, 'read', { locked: access.lockedFoldersFor(request, user) })
    const where = [listed.where, 'notes.isTrashed = 0']
    // The values must stay in the order of the question marks in `where`, so a new condition has
    // to be appended to both lists together.
    const values = [...listed.values]
    if (scope.notebookId) {
      // `UNION` drops folders that were already found, so the recursion ends even if folders
      // contain each other in a circle.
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
    services.documents.flush()
    const localize = localizerFor(request)
    if (scope.mode === 'selection') {
      const passages = [{ position: 0, text: scope.selectedText ?? '' }]
      const title = localize(methodNames.selection)
      // A blank selection gives no source, but the method is still reported in `retrieval`.
      return {
        sources: passages[0]?.text.trim() ? [{ kind: 'selection', id: '', title, passages, rankReason: title }] : [],
        retrieval: [title],
        isStale: false,
      }
    }
    if (scope.mode === 'current-note') {
      const { id, title, text } = readNote(request, user, scope.currentNoteId)
      const label = localize(methodNames.currentNote)
      const passages = [{ position: 0, text }]
      return {
        sources: [{ kind: 'note', id, title, passages, rankReason: label }],
        retrieval: [label],
        isStale: false,
      }
    }

    const notes = createNoteFilter(request, user, space, scope)
    const replaceTitles = createTitleReplacer(request, user)
    // Started first, so that both searches run at the same time.
    const nearest = questionWords.hasSearchWords(question) ? vectors.search(user, question, notes) : undefined
    const searchWords = questionWords.rarestWords(question)
    // One matching word is enough for a hit; the ranking puts the better matches first. Without
    // search words, both searches by words are skipped.
    const expression = searchWords.map(({ matchExpression }) => matchExpression).join(' OR ')
    const byWords = expression ? findByWords(expression, notes) : []
    const files = expression ? attachmentSearch.findByWords(user, expression, notes, maxAttachments) : []
    const attachmentsById = new Map(files.map((file) => [file.attachmentId, file]))
    const { similarNotes, isStale } = (await nearest) ?? { similarNotes: [], isStale: false }
    const scores = new Map<string, number>()

    function addRanking(ids: readonly string[]): void {
      // Positions are merged because the scores of different methods can't be compared. First
      // place gives 1/20 = 0.05. A note at index 10 in two lists gets 2/30 ≈ 0.067 and so beats a
      // note that is first in only one.
      for (const [position, id] of ids.entries()) scores.set(id, (scores.get(id) ?? 0) + getRankScore(position))
    }

    addRanking(byWords)
    // Files compete with notes under their own ids in the same map, and a hit in a file adds
    // nothing to the score of its note.
    addRanking([...attachmentsById.keys()])
    addRanking(similarNotes.map(({ noteId }) => noteId))
    // The sort is stable, so with equal scores notes found by words come before files, and files
    // before notes found only by vectors.
    const best = [...scores].sort((a, b) => b[1] - a[1]).slice(0, maxSources)
    const retrieval = [
      ...(byWords.length + attachmentsById.size > 0 ? [localize(methodNames.fullText)] : []),
      ...(similarNotes.length > 0 ? [localize(methodNames.vectors)] : []),
    ]
    // A specific question without a match gets no unrelated notes.
    if (best.length === 0 && nearest && !questionWords.isGeneral(question)) return { sources: [], retrieval, isStale }
    // Reached by general questions and by those without search words. With no words or hashes to
    // score, the newest notes contribute their first pieces.
    if (best.length === 0) {
      const newest = findNewest(notes)
      const label = localize(methodNames.newest)
      return {
        sources: createNoteSources(newest, replaceTitles, [], new Map(), () => label),
        retrieval: newest.length > 0 ? [label] : [],
        isStale,
      }
    }
    const hashesByNote = new Map(similarNotes.map(({ noteId, hashes }) => [noteId, hashes]))
    const matchedByWords = new Set(byWords)

    function reason(id: string): string {
      // An id that isn't among the word matches can only come from the vector search, since files
      // get their reason elsewhere.
      if (!matchedByWords.has(id)) return localize(methodNames.meaning)
      return localize(hashesByNote.has(id) ? methodNames.wordsAndMeaning : methodNames.words)
    }

    const sources = best.flatMap(([id]) => {
      const attachment = attachmentsById.get(id)
      return attachment
        ? createAttachmentSource(attachment, searchWords, localize(methodNames.words))
        : createNoteSources([id], replaceTitles, searchWords, hashesByNote, reason)
    })
    // Uses the same key as the rankings: the id of the file for attachments, of the note
    // otherwise.
    for (const source of sources) source.score = scores.get(source.attachmentId ?? source.id)
    return { sources, retrieval, isStale }
  }

  function findByWords(expression: string, { where, values }: { where: string; values: readonly string[] }): string[] {
    const find = db
      .prepare(
        `SELECT notes.id FROM ${rankedMatchesSql(4)} WHERE ${where} ORDER BY rank, number DESC LIMIT ${maxFound}`,
      )
      .pluck()
    // At first only the 192 best matches (24 * 8) are checked against the filter, which is enough
    // for most wide scopes. A narrow folder may leave fewer than 24 of them, and then the second
    // query runs.
    const found = find.all(expression, maxFound * 8, ...values) as string[]
    // Too few of the best matches are within the scope, so all matches are searched.
    return found.length === maxFound ? found : (find.all(expression, -1, ...values) as string[])
  }

  function findNewest({ where, values }: { where: string; values: readonly string[] }): string[] {
    return db
      .prepare(`SELECT notes.id FROM notes WHERE ${where} ORDER BY notes.updatedAt DESC LIMIT ${maxSources}`)
      .pluck()
      .all(...values) as string[]
  }

  /** Returns a function that replaces link placeholders by the titles of notes that the user may read. */
  function createTitleReplacer(request: FastifyRequest, user: SignedInUser): (text: string) => string {
    const titleOf = titlesFor(services, user, access.lockedFoldersFor(request, user), linkLabel(request))
    return (text) => fillPlaceholders(text, titleOf)
  }

  function createNoteSources(
    ids: readonly string[],
    replaceTitles: (text: string) => string,
    searchWords: readonly Word[],
    hashesByNote: ReadonlyMap<string, readonly string[]>,
    reason: (id: string) => string,
  ): Source[] {
    // The map restores the order of `ids`, which is the ranking. Ids without a row are skipped.
    const texts = new Map((findTexts.all(JSON.stringify(ids)) as NoteText[]).map((note) => [note.id, note]))
    return ids.flatMap((id): Source[] => {
      const note = texts.get(id)
      if (!note) return []
      const passages = passagesOf(note.title, textForModels(note), searchWords, hashesByNote.get(id), replaceTitles)
      return [{ kind: 'note', id, title: note.title, passages, rankReason: reason(id) }]
    })
  }

  function createAttachmentSource(
    { attachmentId, filename, noteId }: FoundFile,
    searchWords: readonly Word[],
    rankReason: string,
  ): Source {
    const passages = passagesOf(filename, attachmentSearch.getText(attachmentId), searchWords)
    const file = { attachmentId, attachmentFilename: filename }
    return { kind: 'attachment', id: noteId, title: filename, ...file, passages, rankReason }
  }

  function readNote(request: FastifyRequest, user: SignedInUser, id = '') {
    // The right is checked before anything is read. A missing `currentNoteId` arrives here as an
    // empty id.
    access.require(user, 'read', access.noteResource(id))
    services.documents.flush(id)
    const note = db
      .prepare(
        'SELECT id, title, content, contentText, contentFormat, notebookId FROM notes WHERE id = ? AND isTrashed = 0',
      )
      .get(id) as (NoteText & { notebookId: string | null }) | undefined
    // Notes in the trash, missing notes and notes in locked folders give the same error, so the
    // caller can't tell them apart.
    if (!note || (note.notebookId && access.lockedFoldersFor(request, user).has(note.notebookId))) throw notFound()
    return { ...note, text: createTitleReplacer(request, user)(textForModels(note)) }
  }

  return { findEvidence, createNoteFilter, createTitleReplacer, attachmentSearch }
}

/** The score of a position in one of the merged result lists. */
const getRankScore = (position: number) => 1 / (20 + position)

function passagesOf(
  title: string,
  text: string,
  searchWords: readonly Word[],
  hashes: readonly string[] = [],
  replaceTitles = (text: string) => text,
): Passage[] {
  // The length is compared first because it is cheap: text of 3600 characters or more is split
  // without estimating its tokens.
  const isShort = text.length < maxShortNoteTokens * 6 && estimateTokens(text) <= maxShortNoteTokens
  if (isShort) return [{ position: 0, text: replaceTitles(text) }]
  // Titles are filled in after splitting, so each piece keeps the hash of its text with
  // placeholders. `bestPassages` compares that hash with those from the vector search.
  const pieces = splitIntoPieces(title, text).map((piece) => ({ ...piece, text: replaceTitles(piece.text) }))
  return bestPassages(pieces, searchWords, hashes)
}

function bestPassages(pieces: readonly Piece[], searchWords: readonly Word[], hashes: readonly string[]): Passage[] {
  // Rare words count more: a word found in 2 notes adds 1/log2(4) = 0.5, one in 14 notes 0.25. The
  // 2 in the sum avoids a division by zero for a word in no note, which adds 1. The nearest piece
  // by meaning adds 1, the second 0.5. Words must be in lower case to match.
  const scored = pieces.map(({ text, hash }, position) => {
    const plain = text.toLowerCase()
    const rank = hashes.indexOf(hash)
    const wordScore = searchWords
      .filter(({ text }) => plain.includes(text))
      .reduce((sum, { noteCount }) => sum + 1 / Math.log2(noteCount + 2), 0)
    return { position, text, value: wordScore + (rank === -1 ? 0 : 1 / (rank + 1)) }
  })
  // Equal values keep the order of the text, so a text without any match gives its first three
  // pieces.
  return scored.sort((a, b) => b.value - a.value || a.position - b.position).slice(0, maxPassages)
}

export function fitEvidence({ sources }: Evidence, budget: number) {
  const originalChars = sources.reduce((sum, { passages }) => sum + charactersOf(passages), 0)
  let remaining = budget
  let isTruncated = false
  // Sources take from one budget in ranking order, so the last ones are shortened or dropped
  // first. With a budget of 100, a passage of 90 tokens leaves 10; that is not above 20, so the
  // next passage is left out and the result counts as truncated.
  const fitted = sources.flatMap((source): FittedSource[] => {
    const included: Passage[] = []
    for (const { position, text } of source.passages) {
      if (remaining <= 20) {
        isTruncated = true
        break
      }
      // Cuts the text first, because counting the tokens of a very long text would block the server.
      const part = truncateToTokenBudget(text.slice(0, remaining * 8), remaining)
      isTruncated ||= part.length < text.trim().length
      remaining -= estimateTokens(part)
      included.push({ position, text: part })
    }
    if (included.length === 0) return []
    // Passages were chosen best first, but the model reads them in the order of the text, with "…"
    // between them.
    const text = included
      .sort((a, b) => a.position - b.position)
      .map(({ text }) => text)
      .join('\n…\n')
    return [{ ...source, passages: included, text }]
  })
  // Both sums cover trimmed passages without the separators, so surrounding spaces don't count as
  // omitted text.
  const includedChars = fitted.reduce((sum, { passages }) => sum + charactersOf(passages), 0)
  const omittedChars = originalChars - includedChars
  return {
    sources: fitted,
    context: { includedChars, originalChars, omittedChars, truncated: isTruncated },
  }
}

const charactersOf = (passages: readonly Passage[]) => passages.reduce((sum, { text }) => sum + text.trim().length, 0)
