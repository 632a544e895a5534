import { indexText } from '../../notes/searchText'
import { createLruCache } from '../../scheduling/lruCache'
import type { Database } from '../../types'

/** A word of a question, as the full-text index is asked for it. */
export interface Word {
  text: string
  phrase: string
  /** At most so many notes hold it. */
  notes: number
}

/** More make the search slower, and the answer no better. */
const maxWords = 6
const ideographs = /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]+$/u
const segmenter = new Intl.Segmenter('zh', { granularity: 'word' })

const fillers = new Set(
  `the and for after before with this that from have has had your are was were what when where which who whom whose why how does did
   can could should would will shall may might about into than then them they their there here its not but any all some
   note notes tell find show give list please me my you our is it in on of to at by do we be as an or if so no new 什么 怎么
   如何 哪些 哪个 为什么 多少 是否 可以 我们 他们 这个 那个 关于 有关 笔记 请问 告诉 一下 最近 现在 进行 以及 我的 有 新 的 了 是 在 我 你 他 她 它 吗 呢 吧 么 哪 谁 几 多 少 和 与 或 不 没 要 想 看 说 些 个 这 那 就 都 也 还 会 能`.split(
    /\s+/,
  ),
)

/** A question isn't a search: any of its words may match. The rarest say most, and are found fastest. */
export function createWords(db: Database) {
  for (const table of ['note_search', 'document_search']) {
    db.exec(`CREATE VIRTUAL TABLE IF NOT EXISTS temp.${table}_words USING fts5vocab('main', '${table}', 'row')`)
  }
  const countNotes = db
    .prepare(
      `SELECT COALESCE((SELECT doc FROM temp.note_search_words WHERE term = @term), 0)
         + COALESCE((SELECT doc FROM temp.document_search_words WHERE term = @term), 0)`,
    )
    .pluck()
  /** Counting a common word means reading all its places; how common it is hardly changes. */
  const known = createLruCache<{ notes: number; until: number }>(5000)

  function notesWith(term: string): number {
    const found = known.get(term)
    if (found && found.until > Date.now()) return found.notes
    const notes = countNotes.get({ term }) as number
    // A word that is new may be in the next note.
    if (notes > 20) known.set(term, { notes, until: Date.now() + 10 * 60_000 })
    return notes
  }

  function rarestWords(question: string): Word[] {
    const words = wordsOf(question).flatMap((text) => {
      const terms = indexText(text).trim().split(/\s+/)
      const isOpen = !ideographs.test(text) && text.length > 3
      // "budgets" asks for "budget", too.
      const stem = isOpen ? text.replace(/(?<=\p{L}{3})(?:'s|s)$/u, '') : text
      const notes = isOpen ? Math.max(notesWith(text), notesWith(stem)) : Math.min(...terms.map(notesWith))
      const phrase = `"${terms.join(' ')}"${isOpen ? '*' : ''}`
      // The stem only as a whole word, or "physics" would ask for physicians.
      const phrases = stem === text ? phrase : `"${indexText(stem).trim()}" OR ${phrase}`
      return notes > 0 || isOpen ? { text: stem, phrase: phrases, notes } : []
    })
    return words.sort((a, b) => a.notes - b.notes).slice(0, maxWords)
  }

  return { rarestWords, hasSubject, asksForAll }
}

/** "What is new?" asks for nothing that a note could say. */
const hasSubject = (question: string) => wordsOf(question).length > 0

/** "Summarise the key points" is about whatever there is. */
function asksForAll(question: string): boolean {
  return /\b(recent|latest|newest|overview|summar|everything|all (?:of )?my)|最近|最新|近期|总结|概括|汇总|梳理|核心要点/i.test(
    question,
  )
}

/** As the index writes them: small, and without accents. */
function wordsOf(question: string): string[] {
  const plain = question
    .normalize('NFD')
    .replace(/\p{M}+/gu, '')
    .normalize('NFC')
    .toLowerCase()
    .slice(0, 2000)
  const words = new Set<string>()
  const single = new Set<string>()
  for (const { segment, isWordLike } of segmenter.segment(plain)) {
    if (!isWordLike) continue
    for (const part of segment.match(/[\p{L}\p{N}]+/gu) ?? []) {
      if (part.length === 1) {
        if (ideographs.test(part) && !fillers.has(part)) single.add(part)
      } else if (!isFiller(part)) words.add(part)
      // Long words may stand in a note in part only.
      if (ideographs.test(part) && part.length > 2) {
        for (let i = 0; i < part.length - 1; i += 1) words.add(part.slice(i, i + 2))
      }
    }
  }
  // "C#" and "C++" have only one letter, and say much.
  for (const [name] of plain.matchAll(/(?<![\p{L}\p{N}])\p{L}[#+]+/gu)) words.add(name)
  return [...(words.size > 0 ? words : single)]
}

const isFiller = (word: string) => fillers.has(word)
