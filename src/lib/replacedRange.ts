/** Long texts are compared in chunks of these sizes first, which is much faster than by character. */
const chunkSizes = [65_536, 1024]

/** The smallest range in which two texts differ. Never splits surrogate pairs: shared documents would lose them. */
export function replacedRange(before: string, after: string): { from: number; to: number; insert: string } {
  const shorter = Math.min(before.length, after.length)
  let from = 0
  for (const size of chunkSizes) {
    while (from + size <= shorter && before.slice(from, from + size) === after.slice(from, from + size)) from += size
  }
  while (from < shorter && before.charCodeAt(from) === after.charCodeAt(from)) from += 1
  if (from > 0 && isHighSurrogate(before.charCodeAt(from - 1))) from -= 1
  let end = 0
  const max = shorter - from
  const getEndChunk = (text: string, size: number) => text.slice(text.length - end - size, text.length - end)
  for (const size of chunkSizes) {
    while (end + size <= max && getEndChunk(before, size) === getEndChunk(after, size)) end += size
  }
  while (end < max && before.charCodeAt(before.length - 1 - end) === after.charCodeAt(after.length - 1 - end)) end += 1
  const isCut = (text: string) => end < text.length && isHighSurrogate(text.charCodeAt(text.length - 1 - end))
  if (end > 0 && (isCut(before) || isCut(after))) end -= 1
  return { from, to: before.length - end, insert: after.slice(from, after.length - end) }
}

const isHighSurrogate = (code: number) => code >= 0xd800 && code <= 0xdbff
