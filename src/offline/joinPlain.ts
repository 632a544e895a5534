import { joinTexts } from '@/lib/joinTexts'
import { type TextChange, wordChanges } from '@/lib/textChanges'

/* Titles and Markdown that two writers have changed, word by word. */

type Words = readonly string[]

/** Has one of two texts gone on from the other? */
export function laterOf(base: Words, own: Words, other: Words): 'own' | 'other' | null {
  if (goesOn(base, own) && goesOn(own, other)) return 'other'
  return goesOn(base, other) && goesOn(other, own) ? 'own' : null
}

/** All words of the first text stand in the second, in their order. The last one may still have been typed. */
export function goesOn(text: Words, later: Words): boolean {
  let at = 0
  return text.every((word, index) => {
    const isLast = index === text.length - 1
    while (at < later.length && later[at] !== word && !(isLast && later[at]?.startsWith(word))) at += 1
    at += 1
    return at <= later.length
  })
}

/** Chinese has no spaces between its words. */
const titleWords = (title: string) => title.match(/\p{Script=Han}|[^\s\p{Script=Han}]+/gu) ?? []

/** Both have given the note another name. `sent`: earlier names by this writer, which may have arrived. */
export function joinTitles(base: string, own: string, other: string, sent: readonly string[]): string {
  const later = laterOf(titleWords(base), titleWords(own), titleWords(other))
  if (later) return later === 'own' ? own : other
  const hasArrived = (title: string) =>
    [own, other].every((now) => goesOn(titleWords(title), titleWords(now))) &&
    !goesOn(titleWords(title), titleWords(base))
  return joinTexts(sent.findLast(hasArrived) ?? commonName(base, own, other) ?? base, own, other)
}

/** What both have added counts once: it is most often an earlier name by this writer, sent before the page was loaded. */
function commonName(base: string, own: string, other: string): string | null {
  const others = other.split(/\s+/)
  let at = 0
  const common = own.split(/\s+/).filter((word) => {
    const found = others.indexOf(word, at)
    if (found >= 0) at = found + 1
    return found >= 0
  })
  return goesOn(base.split(/\s+/), common) ? common.join(' ') : null
}

const wordsOf = (text: string) => text.match(/\S+/g) ?? []

function applied(text: string, changes: readonly TextChange[]): string {
  return changes.reduceRight((result, { from, to, insert }) => result.slice(0, from) + insert + result.slice(to), text)
}

/**
 * Markdown that was written without its shared document, as in a space that was brought here and never opened. null: both
 * put other words in the place of the same ones. `sent`: earlier states of the text, which may have arrived.
 */
export function joinMarkdown(base: string, own: string, other: string, sent: readonly string[]): string | null {
  const hasArrived = (text: string) =>
    [own, other].every((later) => goesOn(wordsOf(text), wordsOf(later))) && !goesOn(wordsOf(text), wordsOf(base))
  const start = sent.findLast(hasArrived) ?? base
  const [mine, theirs] = [wordChanges(start, own), wordChanges(start, other)]
  // What one of them has gone on from counts once, and a space at the end is missing only until somebody writes on.
  const isIn = (change: TextChange, others: readonly TextChange[]) =>
    others.some((twin) => {
      const isSamePlace = change.from === twin.from && change.to === twin.to
      const isSpace = !(start.slice(change.from, change.to) + change.insert).trim() && !change.insert
      if (isSpace && change.from <= twin.to && twin.from <= change.to) return true
      return isSamePlace && change.insert !== twin.insert && goesOn(wordsOf(change.insert), wordsOf(twin.insert))
    })
  const [left, rest] = [mine.filter((one) => !isIn(one, theirs)), theirs.filter((one) => !isIn(one, mine))]
  const meet = (a: TextChange, b: TextChange) => a.to > a.from && b.to > b.from && a.from < b.to && b.from < a.to
  const hasClash = left.some((change) => rest.some((twin) => meet(change, twin) && change.insert !== twin.insert))
  return hasClash ? null : joinTexts(start, applied(start, left), applied(start, rest))
}
