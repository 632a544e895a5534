import { type TextChange, wordChanges } from '@/lib/textChanges'

/*
 * Applies the answer of a model to a text that others have changed while the model was working, without losing their changes.
 */

export interface ChangeRange {
  from: number
  to: number
}

/**
 * Whether later changes are separated from those of the answer by at least one unchanged word. All ranges refer to the
 * original text.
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

/** Converts an answer to changes of the current text. Returns `null` if others have changed the same words. */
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
