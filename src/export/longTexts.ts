import { findCodeRanges } from '@/content/codeRanges'
import type { MarkdownRange } from '@/content/markdownTargets'
import { createYieldToMain } from '@/lib/yieldToMain'

/* Processes long texts in steps. A note may have half a million links, which must not block the server or the page. */

const pieceSize = 2 ** 19

/** Splits a long text at line breaks or spaces, never within code. */
export function* splitText(markdown: string): Generator<string> {
  if (markdown.length <= pieceSize) {
    yield markdown
    return
  }
  const code = findCodeRanges(markdown)
  let codeIndex = 0
  let from = 0
  while (markdown.length - from > pieceSize) {
    const line = markdown.indexOf('\n', from + pieceSize)
    let end = line !== -1 && line < from + 2 * pieceSize ? line : markdown.indexOf(' ', from + pieceSize)
    if (end === -1) break
    while ((code[codeIndex]?.to ?? Number.POSITIVE_INFINITY) <= end) codeIndex += 1
    const range = code[codeIndex]
    if (range && range.from <= end) end = range.to
    yield markdown.slice(from, end)
    from = end
  }
  if (from < markdown.length) yield markdown.slice(from)
}

/** Skips the ranges that begin within code. `ranges` must be sorted. */
export function* eachOutsideCode<T extends MarkdownRange>(markdown: string, ranges: Iterable<T>): Generator<T> {
  const code = findCodeRanges(markdown)
  let codeIndex = 0
  for (const range of ranges) {
    while ((code[codeIndex]?.to ?? Number.POSITIVE_INFINITY) <= range.from) codeIndex += 1
    if ((code[codeIndex]?.from ?? Number.POSITIVE_INFINITY) > range.from) yield range
  }
}

/** Replaces each range by the result of `replace`. null keeps the text. */
export async function replaceInSteps<T extends MarkdownRange>(
  text: string,
  ranges: Iterable<T>,
  replace: (range: T) => string | null,
): Promise<string> {
  const pause = createYieldToMain()
  const parts: string[] = []
  let position = 0
  for (const range of ranges) {
    const replacement = replace(range)
    if (replacement !== null) {
      parts.push(text.slice(position, range.from), replacement)
      position = range.to
    }
    await pause()
  }
  return parts.length > 0 ? parts.join('') + text.slice(position) : text
}
