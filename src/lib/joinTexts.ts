import { replacedStretch } from './replacedStretch'
import { type TextChange, wordChanges } from './textChanges'

/** Beyond either, looking at each word would hold up everybody else. */
const maxByWordLength = 60_000
const wordsTimeout = 50

/**
 * What two people have made of one text, as one text. What only one of them changed is taken from them. Where both
 * changed the same words, both stay, `other` first.
 */
export function joinTexts(base: string, own: string, other: string): string {
  if (own === base || own === other) return other
  if (other === base) return own
  const mine = changesOf(base, own)
  const theirs = changesOf(base, other)
  let joined = ''
  let at = 0
  while (mine.length + theirs.length > 0) {
    const first = [mine[0], theirs[0]].reduce((a, b) => (!b || (a && isBefore(a, b)) ? a : b)) as TextChange
    const stretch = { from: first.from, to: first.to }
    const taken = { mine: [] as TextChange[], theirs: [] as TextChange[] }
    function take(changes: TextChange[], into: TextChange[]): boolean {
      const next = changes[0]
      if (!next || !meets(next, stretch)) return false
      stretch.to = Math.max(stretch.to, next.to)
      into.push(next)
      changes.shift()
      return true
    }
    while (take(mine, taken.mine) || take(theirs, taken.theirs));
    joined += base.slice(at, stretch.from)
    joined += bothOf(base.slice(stretch.from, stretch.to), {
      mine: applied(base, stretch, taken.mine),
      theirs: applied(base, stretch, taken.theirs),
    })
    at = stretch.to
  }
  return joined + base.slice(at)
}

function changesOf(base: string, text: string): TextChange[] {
  if (base.length + text.length > maxByWordLength) return [replacedStretch(base, text)]
  return wordChanges(base, text, wordsTimeout).map((change) => {
    const { from, to, insert } = replacedStretch(base.slice(change.from, change.to), change.insert)
    // Letters put into a word leave the word's others alone.
    return from === to ? { from: change.from + from, to: change.from + to, insert } : change
  })
}

const isBefore = (a: TextChange, b: TextChange) => a.from < b.from || (a.from === b.from && a.to <= b.to)

function meets(change: TextChange, { from, to }: { from: number; to: number }): boolean {
  return change.from < to || (change.from === from && change.to === from)
}

function applied(base: string, { from, to }: { from: number; to: number }, changes: readonly TextChange[]): string {
  let text = ''
  let at = from
  for (const change of changes) {
    text += base.slice(at, change.from) + change.insert
    at = change.to
  }
  return text + base.slice(at, to)
}

function bothOf(before: string, { mine, theirs }: { mine: string; theirs: string }): string {
  if (mine === theirs || mine === before) return theirs
  if (theirs === before) return mine
  // One removed what the other went on with.
  if (!mine.trim() || !theirs.trim()) return theirs.trim() ? theirs : mine
  // Who writes on in a line comes before who begins a new one behind it.
  const [first, second] = theirs.startsWith('\n') && !mine.startsWith('\n') ? [mine, theirs] : [theirs, mine]
  const isOneWord = /[\p{L}\p{N}]$/u.test(first) && /^[\p{L}\p{N}]/u.test(second) && !/\p{Script=Han}$/u.test(first)
  return first + (isOneWord ? ' ' : '') + second
}
