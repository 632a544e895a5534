import { type TextChange, wordChanges } from '@/lib/textChanges'

/*
 * Others may write in a text while a model is asked about it. What it answers was made of the older text, and nobody's
 * later words may go for it.
 */

export interface ChangeRange {
  from: number
  to: number
}

/**
 * Whether the later changes stand apart from those of the answer: next to a word that it has kept. All are stretches of the
 * text that was asked about.
 */
export function areChangesIndependent(
  answered: readonly ChangeRange[],
  later: readonly ChangeRange[],
  hasWords: (from: number, to: number) => boolean,
): boolean {
  const wholes: ChangeRange[] = []
  for (const { from, to } of [...answered].sort((a, b) => a.from - b.from)) {
    const last = wholes.at(-1)
    if (last && (from <= last.to || !hasWords(last.to, from))) last.to = Math.max(last.to, to)
    else wholes.push({ from, to })
  }
  return wholes.every((whole) => later.every((change) => !meet(whole, change)))
}

function meet(one: ChangeRange, other: ChangeRange): boolean {
  return (one.from < other.to && other.from < one.to) || (one.from === other.from && one.to === other.to)
}

/** What an answer changes, as changes of the text that stands there by now. null: others have changed the same words. */
export function rebaseTextChanges(asked: string, answer: string, now: string): TextChange[] | null {
  const later = wordChanges(asked, now)
  const answered = wordChanges(asked, answer)
  if (!areChangesIndependent(answered, later, (from, to) => /[\p{L}\p{N}]/u.test(asked.slice(from, to)))) return null
  return answered.map(({ from, to, insert }) => {
    const before = later.filter((change) => change.to <= from)
    const grown = before.reduce((sum, change) => sum + change.insert.length - (change.to - change.from), 0)
    return { from: from + grown, to: to + grown, insert }
  })
}
