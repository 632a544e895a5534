import { type TextChange, wordChanges } from '@/lib/textChanges'

/* Applies the answer of a model to a text that others have changed in the meantime, without losing their changes. */

export interface ChangeRange {
  from: number
  to: number
}

/** Whether all later changes are outside the answer's. Ranges refer to the original text. */
export function areChangesIndependent(
  answerChanges: readonly ChangeRange[],
  laterChanges: readonly ChangeRange[],
  hasWords: (from: number, to: number) => boolean,
): boolean {
  // Changes of the answer without a word between them count as one.
  const groups: ChangeRange[] = []
  for (const { from, to } of [...answerChanges].sort((a, b) => a.from - b.from)) {
    const last = groups.at(-1)
    if (last && (from <= last.to || !hasWords(last.to, from))) last.to = Math.max(last.to, to)
    else groups.push({ from, to })
  }
  return groups.every((group) => laterChanges.every((change) => !overlap(group, change)))
}

function overlap(one: ChangeRange, other: ChangeRange): boolean {
  return (one.from < other.to && other.from < one.to) || (one.from === other.from && one.to === other.to)
}

/** Converts an answer to changes of the current text. Returns `null` if others have changed the same words. */
export function rebaseTextChanges(original: string, answer: string, current: string): TextChange[] | null {
  const laterChanges = wordChanges(original, current)
  const answerChanges = wordChanges(original, answer)
  if (!areChangesIndependent(answerChanges, laterChanges, (from, to) => /[\p{L}\p{N}]/u.test(original.slice(from, to))))
    return null
  return answerChanges.map(({ from, to, insert }) => {
    const before = laterChanges.filter((change) => change.to <= from)
    const shift = before.reduce((sum, change) => sum + change.insert.length - (change.to - change.from), 0)
    return { from: from + shift, to: to + shift, insert }
  })
}
