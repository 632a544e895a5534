const partLength = 1500

/**
 * Splits a long answer at paragraphs and headings, so that complete parts are rendered only once while the rest is
 * arriving. The boundaries don't change when text is appended.
 */
export function splitAnswer(text: string): string[] {
  // Link definitions apply to the whole text, so it can't be split.
  if (text.length < partLength || /^\[[^\]]+\]:/m.test(text)) return [text]
  const parts: string[] = []
  let part = ''
  let fence = ''
  let isAfterBlankLine = false
  for (const line of text.split(/(?<=\n)/)) {
    const fenceMarker = /^ {0,3}(`{3,}|~{3,})/.exec(line)?.[1]
    if (part.length >= partLength && isAfterBlankLine && !fence && /^(?:#{1,6} |[\p{L}*_`[(“"])/u.test(line)) {
      // "* one" continues a list.
      if (!/^[*_]\s/.test(line)) {
        parts.push(part)
        part = ''
      }
    }
    if (fenceMarker) fence = fence ? (fenceMarker.startsWith(fence) ? '' : fence) : fenceMarker
    part += line
    isAfterBlankLine = !line.trim()
  }
  return [...parts, part]
}
