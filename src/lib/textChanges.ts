import { type ChangeObject, diffLines, diffWordsWithSpace } from 'diff'
import { replacedStretch } from './replacedStretch'

export interface TextChange {
  from: number
  to: number
  insert: string
}

/** Texts that have little in common are not worth more time. */
const usualTimeout = 300

/**
 * What leads from one text to another, line by line and the last change first: what others write into the lines between
 * stays where they wrote it.
 */
export function textChanges(before: string, after: string): TextChange[] {
  const parts = diffLines(before, after, { timeout: usualTimeout })
  if (!parts) return [replacedStretch(before, after)]
  return replacements(parts).flatMap(withinLines).reverse()
}

/** The same word by word and from the start, to compare what two writers have made of one text. */
export function wordChanges(before: string, after: string, timeout = usualTimeout): TextChange[] {
  const lines = diffLines(before, after, { timeout })
  if (!lines) return [replacedStretch(before, after)]
  return replacements(lines).flatMap((line) => {
    const words = line.removed && line.added && diffWordsWithSpace(line.removed, line.added, { timeout })
    return (words ? replacements(words) : [{ ...line, at: 0 }]).map(({ at, removed, added }) => {
      const from = line.at + at
      return { from, to: from + removed.length, insert: added }
    })
  })
}

interface Replacement {
  at: number
  removed: string
  added: string
}

function replacements(parts: readonly ChangeObject<string>[]): Replacement[] {
  const found: Replacement[] = []
  let at = 0
  let open: Replacement | undefined
  for (const { value, added, removed } of parts) {
    if (!added && !removed) open = undefined
    else {
      if (!open) {
        open = { at, removed: '', added: '' }
        found.push(open)
      }
      open[added ? 'added' : 'removed'] += value
    }
    if (!added) at += value.length
  }
  return found
}

function withinLines({ at, removed, added }: Replacement): TextChange[] {
  const old = removed.split(/(?<=\n)/)
  const now = added.split(/(?<=\n)/)
  const pairs: [string, string][] =
    old.length === now.length ? old.map((line, index) => [line, now[index] ?? '']) : [[removed, added]]
  let start = at
  return pairs.map(([line, next]) => {
    const { from, to, insert } = replacedStretch(line, next)
    const change = { from: start + from, to: start + to, insert }
    start += line.length
    return change
  })
}
