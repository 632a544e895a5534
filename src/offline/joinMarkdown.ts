import { joinTexts } from '@/lib/joinTexts'
import { type TextChange, wordChanges } from '@/lib/textChanges'
import type { WrittenText } from './ancestryRecords'
import { goesOn } from './joinTitles'

/**
 * Markdown that was written without its shared document, as in a space that was brought here and never opened. null: both
 * put other words in the place of the same ones. `sent`: earlier states of the text, which may have arrived. `written`: what
 * this device's windows have sent. Half a word of theirs may stand in full in the other text, one of somebody else's is none.
 */
export function joinMarkdown(
  base: string,
  own: string,
  other: string,
  sent: readonly string[],
  written: readonly WrittenText[] = [],
): string | null {
  const typed = new Set(written.flatMap(({ content, under }) => missingIn(under, content)))

  function hasArrived(text: string): boolean {
    const words = wordsOf(text)
    const isThere = goesOn(words, wordsOf(own)) && goesOn(words, wordsOf(other), (_, later) => typed.has(later))
    return isThere && !goesOn(words, wordsOf(base))
  }

  const start = sent.findLast(hasArrived) ?? base
  const [mine, theirs] = [wordChanges(start, own), wordChanges(start, other)]

  /** What one of them has gone on from counts once, and a space at the end is missing only until somebody writes on. */
  function isIn(
    change: TextChange,
    others: readonly TextChange[],
    isBegun: (word: string, later: string) => boolean,
  ): boolean {
    return others.some((twin) => {
      const isSamePlace = change.from === twin.from && change.to === twin.to
      const isSpace = !(start.slice(change.from, change.to) + change.insert).trim() && !change.insert
      if (isSpace && change.from <= twin.to && twin.from <= change.to) return true
      return (
        isSamePlace && change.insert !== twin.insert && goesOn(wordsOf(change.insert), wordsOf(twin.insert), isBegun)
      )
    })
  }

  const left = mine.filter((one) => !isIn(one, theirs, (_, later) => typed.has(later)))
  // Two changes may say the same, but for a space: one of them stays.
  const rest = theirs.filter((one) => !isIn(one, left, (word) => typed.has(word)))
  const meet = (a: TextChange, b: TextChange) => a.to > a.from && b.to > b.from && a.from < b.to && b.from < a.to
  const clashes = left.some((change) => rest.some((twin) => meet(change, twin) && change.insert !== twin.insert))
  return clashes ? null : joinTexts(start, applied(start, left), applied(start, rest))
}

function missingIn(text: string, later: string): string[] {
  const known = new Set(wordsOf(text))
  return wordsOf(later).filter((word) => !known.has(word))
}

const wordsOf = (text: string) => text.match(/\S+/g) ?? []

function applied(text: string, changes: readonly TextChange[]): string {
  return changes.reduceRight((result, { from, to, insert }) => result.slice(0, from) + insert + result.slice(to), text)
}
