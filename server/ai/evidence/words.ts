import { toIndexedText } from '../../notes/searchText'
import { createLruCache } from '../../scheduling/lruCache'
import type { Database } from '../../types'

export interface Word {
  text: string
  matchExpression: string
  /** Estimated number of notes and attachments containing it. */
  noteCount: number
}

/** More words make the search slower without improving the answer. */
const maxWords = 6
const ideographs = /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]+$/u
const segmenter = new Intl.Segmenter('zh', { granularity: 'word' })

const stopWords = new Set(
  `the and for after before with this that from have has had your are was were what when where which who whom whose why how does did
   can could should would will shall may might about into than then them they their there here its not but any all some
   note notes tell find show give list please me my you our is it in on of to at by do we be as an or if so no new 什么 怎么
   如何 哪些 哪个 为什么 多少 是否 可以 我们 他们 这个 那个 关于 有关 笔记 请问 告诉 一下 最近 现在 进行 以及 我的 有 新 的 了 是 在 我 你 他 她 它 吗 呢 吧 么 哪 谁 几 多 少 和 与 或 不 没 要 想 看 说 些 个 这 那 就 都 也 还 会 能`.split(
    /\s+/,
  ),
)

/** Selects the search words of a question. The rarest ones are the most specific and the fastest. */
export function createQuestionWords(db: Database) {
  for (const table of ['note_search', 'document_search']) {
    db.exec(`CREATE VIRTUAL TABLE IF NOT EXISTS temp.${table}_words USING fts5vocab('main', '${table}', 'row')`)
  }
  const countNotes = db
    .prepare(
      `SELECT COALESCE((SELECT doc FROM temp.note_search_words WHERE term = @term), 0)
         + COALESCE((SELECT doc FROM temp.document_search_words WHERE term = @term), 0)`,
    )
    .pluck()
  /** Cached counts, because counting a common word is slow and its frequency hardly changes. */
  const countCache = createLruCache<{ noteCount: number; until: number }>(5000)

  function frequency(term: string): number {
    const found = countCache.get(term)
    if (found && found.until > Date.now()) return found.noteCount
    const noteCount = countNotes.get({ term }) as number
    // Rare words aren't cached, because their count may change with the next note.
    if (noteCount > 20) countCache.set(term, { noteCount, until: Date.now() + 10 * 60_000 })
    return noteCount
  }

  function rarestWords(question: string): Word[] {
    const words = wordsOf(question).flatMap((text) => {
      const terms = toIndexedText(text).trim().split(/\s+/)
      const isPrefixSearch = !ideographs.test(text) && text.length > 3
      // "budgets" also finds "budget".
      const stem = isPrefixSearch ? text.replace(/(?<=\p{L}{3})(?:'s|s)$/u, '') : text
      const noteCount = isPrefixSearch ? Math.max(frequency(text), frequency(stem)) : Math.min(...terms.map(frequency))
      const phrase = `"${terms.join(' ')}"${isPrefixSearch ? '*' : ''}`
      // The stem must match a whole word, or "physics" would find "physicians".
      const phrases = stem === text ? phrase : `"${toIndexedText(stem).trim()}" OR ${phrase}`
      return noteCount > 0 || isPrefixSearch ? { text: stem, matchExpression: phrases, noteCount } : []
    })
    return words.sort((a, b) => a.noteCount - b.noteCount).slice(0, maxWords)
  }

  return { rarestWords, hasSearchWords, isGeneral }
}

/** Whether the question contains searchable words, unlike "What is new?". */
const hasSearchWords = (question: string) => wordsOf(question).length > 0

/** Whether the question refers to all notes, like "Summarise the key points". */
function isGeneral(question: string): boolean {
  return /\b(recent|latest|newest|overview|summar|everything|all (?:of )?my)|最近|最新|近期|总结|概括|汇总|梳理|核心要点/i.test(
    question,
  )
}

/** The words of a question in lower case and without accents, as in the index. */
function wordsOf(question: string): string[] {
  const plain = question
    .normalize('NFD')
    .replace(/\p{M}+/gu, '')
    .normalize('NFC')
    .toLowerCase()
    .slice(0, 2000)
  const words = new Set<string>()
  const singleCharacters = new Set<string>()
  for (const { segment, isWordLike } of segmenter.segment(plain)) {
    if (!isWordLike) continue
    for (const part of segment.match(/[\p{L}\p{N}]+/gu) ?? []) {
      if (part.length === 1) {
        if (ideographs.test(part) && !stopWords.has(part)) singleCharacters.add(part)
      } else if (!isStopWord(part)) words.add(part)
      // Notes may contain only a part of long words.
      if (ideographs.test(part) && part.length > 2) {
        for (let i = 0; i < part.length - 1; i += 1) words.add(part.slice(i, i + 2))
      }
    }
  }
  // "C#" and "C++" are meaningful although they have only one letter.
  for (const [name] of plain.matchAll(/(?<![\p{L}\p{N}])\p{L}[#+]+/gu)) words.add(name)
  return [...(words.size > 0 ? words : singleCharacters)]
}

const isStopWord = (word: string) => stopWords.has(word)
