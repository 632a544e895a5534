import { diffLines } from 'diff'
import { replacedStretch } from '@/lib/replacedStretch'

export interface TextChange {
  from: number
  to: number
  insert: string
}

/** Texts that have little in common are not worth more time. */
const patience = 300

/**
 * What leads from one text to another, line by line and the last change first: what others write into the lines between
 * stays where they wrote it.
 */
export function textChanges(before: string, after: string): TextChange[] {
  const parts = diffLines(before, after, { timeout: patience })
  if (!parts) return [replacedStretch(before, after)]
  const changes: TextChange[] = []
  let position = 0
  let removed = ''
  let added = ''
  const close = () => {
    if (removed || added) changes.push(...withinLines(removed, added, position - removed.length))
    removed = ''
    added = ''
  }
  for (const part of parts) {
    if (part.added) added += part.value
    else {
      if (!part.removed) close()
      else removed += part.value
      position += part.value.length
    }
  }
  close()
  return changes.reverse()
}

function withinLines(removed: string, added: string, at: number): TextChange[] {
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
