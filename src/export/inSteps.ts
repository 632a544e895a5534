import { findCodeRanges } from '@/content/codeRanges'
import type { MarkdownRange } from '@/content/markdownTargets'
import { createYieldToMain } from '@/lib/yieldToMain'

/* Processes long texts in steps. A note may have half a million links, which must not block the server or the page. */

const pieceSize = 2 ** 19

/** Splits a long text at line breaks or spaces, never within code. */
export function* piecesOf(markdown: string): Generator<string> {
  if (markdown.length <= pieceSize) {
    yield markdown
    return
  }
  const code = findCodeRanges(markdown)
  let next = 0
  let from = 0
  while (markdown.length - from > pieceSize) {
    const line = markdown.indexOf('\n', from + pieceSize)
    let end = line !== -1 && line < from + 2 * pieceSize ? line : markdown.indexOf(' ', from + pieceSize)
    if (end === -1) break
    while ((code[next]?.to ?? Number.POSITIVE_INFINITY) <= end) next += 1
    const range = code[next]
    if (range && range.from <= end) end = range.to
    yield markdown.slice(from, end)
    from = end
  }
  if (from < markdown.length) yield markdown.slice(from)
}

/** Skips the ranges that begin within code. `found` must be sorted. */
export function* eachOutsideCode<T extends MarkdownRange>(markdown: string, found: Iterable<T>): Generator<T> {
  const code = findCodeRanges(markdown)
  let next = 0
  for (const one of found) {
    while ((code[next]?.to ?? Number.POSITIVE_INFINITY) <= one.from) next += 1
    if ((code[next]?.from ?? Number.POSITIVE_INFINITY) > one.from) yield one
  }
}

/** Replaces each range by the result of `write`. null keeps the text. */
export async function replaceInSteps<T extends MarkdownRange>(
  text: string,
  found: Iterable<T>,
  write: (one: T) => string | null,
): Promise<string> {
  const pause = createYieldToMain()
  const parts: string[] = []
  let position = 0
  for (const one of found) {
    const written = write(one)
    if (written !== null) {
      parts.push(text.slice(position, one.from), written)
      position = one.to
    }
    await pause()
  }
  return parts.length > 0 ? parts.join('') + text.slice(position) : text
}
