const partLength = 1500

/**
 * Cuts a long answer where a paragraph or a heading begins, so that a part which is complete is drawn once while the rest
 * still arrives. Cuts stay where they are as the text grows.
 */
export function splitAnswer(text: string): string[] {
  // Definitions may stand anywhere, and count for the whole.
  if (text.length < partLength || /^\[[^\]]+\]:/m.test(text)) return [text]
  const parts: string[] = []
  let part = ''
  let fence = ''
  let isAfterBlank = false
  for (const line of text.split(/(?<=\n)/)) {
    const mark = /^ {0,3}(`{3,}|~{3,})/.exec(line)?.[1]
    if (part.length >= partLength && isAfterBlank && !fence && /^(?:#{1,6} |[\p{L}*_`[(“"])/u.test(line)) {
      // "* one" goes on with a list.
      if (!/^[*_]\s/.test(line)) {
        parts.push(part)
        part = ''
      }
    }
    if (mark) fence = fence ? (mark.startsWith(fence) ? '' : fence) : mark
    part += line
    isAfterBlank = !line.trim()
  }
  return [...parts, part]
}
