import { markdownToHtml } from './markdownToHtml'

/*
 * Notes contain more backslashes than necessary, for safety. Exported files are read by people and other programs, so
 * they only get those that change the result.
 */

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
export function removeUnneededEscapes(text: string, { start = '', keeps = '' } = {}): string {
  const found = [...text.matchAll(escapes)].filter(({ 0: written, index }) => {
    if (!written.startsWith('\\')) return true
    const rest = text.slice(index, index + 100)
    // Without its own escape, a backslash would escape the next one.
    if (rest.startsWith('\\\\\\')) return false
    const lineStart = /(?:^|\n)([^\n]{0,12})$/.exec(text.slice(Math.max(0, index - 13), index))?.[1]
    const isNumber = /^\s{0,3}\d+$/.test(lineStart ?? '') && /^\\[.)]\s/.test(rest)
    const isStart = lineStart !== undefined && !lineStart.trim() && atLineStart.test(text.slice(index, index + 1000))
    return !alwaysEscaped.test(rest) && !keeps.includes(rest.charAt(1)) && !(start !== '# ' && (isNumber || isStart))
  })
  if (found.length === 0) return text
  const dropped = new Set<number>()
  const render = (written: string) => decodeEntities(markdownToHtml(start + written))
  const expected = render(text)
  let tries = Math.min(maxTries, 500_000 / text.length)

  function write(): string {
    let written = ''
    let position = 0
    for (const at of [...dropped].sort((a, b) => a - b)) {
      const { 0: escaped, index } = found[at] as RegExpExecArray
      const isBackslash = escaped.startsWith('\\')
      const character = isBackslash ? '' : decodeEntities(escaped)
      written += text.slice(position, index) + (character === '`' ? '\\`' : character)
      position = index + (isBackslash ? 1 : escaped.length)
    }
    return written + text.slice(position)
  }

  /**
   * Removes as many escapes as possible by bisection. Starts at the end: the first of two matching delimiters keeps its
   * backslash.
   */
  function drop(from: number, to: number): void {
    if (tries <= 0) return
    tries -= 1
    for (let at = from; at < to; at += 1) dropped.add(at)
    if (render(write()) === expected) return
    for (let at = from; at < to; at += 1) dropped.delete(at)
    if (to - from === 1) return
    const middle = (from + to) >> 1
    drop(middle, to)
    drop(from, middle)
  }

  drop(0, found.length)
  return write()
}
