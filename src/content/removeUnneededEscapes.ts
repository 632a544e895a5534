import { markdownToHtml } from './markdownToHtml'

/* Notes contain more backslashes than necessary, for safety. Exported files only get those that change the result. */

/** Backslash escapes, and entities that replace a character. */
const escapes = /\\[!-/:-@[-`{-~]|&#(?:46|58|64|96);/g
/** Escaped HTML tags and footnotes always keep their backslash: other programs would hide or move them. */
const alwaysEscaped = /^\\(?:`|<[a-z/!?]|!\[|\[\^[^\]\s]+\]|\^blk_)/i
/** Characters that start a heading, list, quote, formula block or link definition at the start of a line. */
const atLineStart = /^\\(?:[-+*]\s|#{1,6}\s|>|\$\\?\$|\[[^\]]+\]:)/
const maxTries = 200

const decodeEntities = (text: string) =>
  text.replace(/&#(46|58|64|96);/g, (_, code) => String.fromCharCode(Number(code)))

/** `start`: text before this one on its line. `keeps`: characters whose backslashes stay. */
export function removeUnneededEscapes(text: string, { start = '', keeps: kept = '' } = {}): string {
  const candidates = [...text.matchAll(escapes)].filter(({ 0: written, index }) => {
    if (!written.startsWith('\\')) return true
    const rest = text.slice(index, index + 100)
    // Without its own escape, a backslash would escape the next one, or a link.
    if (/^\\\\[\\[]/.test(rest)) return false
    const lineStart = /(?:^|\n)([^\n]{0,12})$/.exec(text.slice(Math.max(0, index - 13), index))?.[1]
    const isNumber = /^\s{0,3}\d+$/.test(lineStart ?? '') && /^\\[.)]\s/.test(rest)
    const isStart = lineStart !== undefined && !lineStart.trim() && atLineStart.test(text.slice(index, index + 1000))
    return !alwaysEscaped.test(rest) && !kept.includes(rest.charAt(1)) && !(start !== '# ' && (isNumber || isStart))
  })
  if (candidates.length === 0) return text
  const removedEscapes = new Set<number>()
  const render = (written: string) => decodeEntities(markdownToHtml(start + written))
  const expected = render(text)
  let remainingTries = Math.min(maxTries, 500_000 / text.length)

  function write(): string {
    let result = ''
    let position = 0
    for (const candidateIndex of [...removedEscapes].sort((a, b) => a - b)) {
      const { 0: escaped, index } = candidates[candidateIndex] as RegExpExecArray
      const isBackslash = escaped.startsWith('\\')
      const character = isBackslash ? '' : decodeEntities(escaped)
      result += text.slice(position, index) + (character === '`' ? '\\`' : character)
      position = index + (isBackslash ? 1 : escaped.length)
    }
    return result + text.slice(position)
  }

  /** Bisection, starting at the end: the first of two matching delimiters keeps its backslash. */
  function tryRemoving(from: number, to: number): void {
    if (remainingTries <= 0) return
    remainingTries -= 1
    for (let candidateIndex = from; candidateIndex < to; candidateIndex += 1) removedEscapes.add(candidateIndex)
    if (render(write()) === expected) return
    for (let candidateIndex = from; candidateIndex < to; candidateIndex += 1) removedEscapes.delete(candidateIndex)
    if (to - from === 1) return
    const middle = (from + to) >> 1
    tryRemoving(middle, to)
    tryRemoving(from, middle)
  }

  tryRemoving(0, candidates.length)
  return write()
}
