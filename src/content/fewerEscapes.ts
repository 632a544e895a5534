import { markdownToHtml } from './markdownToHtml'

/*
 * Files are read by people and other programs. Of the backslashes that notes have for safety, they get those alone without
 * which the text would be read as something else.
 */

/** Backslashes, and entities that stand for a sign. */
const escapes = /\\[!-/:-@[-`{-~]|&#(?:46|58|64|96);/g
/** What begins a tag or a footnote stays, whatever stands around it: other programs hide tags, and a footnote lies elsewhere. */
const always = /^\\(?:`|<[a-z/!?]|!\[|\[\^[^\]\s]+\]|\^blk_)/i
/** What begins a heading, a list, a quote, a formula of several lines or the address of links at the start of a line. */
const atLineStart = /^\\(?:[-+*]\s|#{1,6}\s|>|\$\\?\$|\[[^\]]+\]:)/
const maxTries = 200

const withSigns = (text: string) => text.replace(/&#(46|58|64|96);/g, (_, code) => String.fromCharCode(Number(code)))

/** `start`: what stands before the text in its file. `keeps`: signs whose escapes stay. */
export function withFewerEscapes(text: string, { start = '', keeps = '' } = {}): string {
  const found = [...text.matchAll(escapes)].filter(({ 0: written, index }) => {
    if (!written.startsWith('\\')) return true
    const rest = text.slice(index, index + 100)
    // Without its own, a backslash would take the next one's place.
    if (rest.startsWith('\\\\\\')) return false
    const lineStart = /(?:^|\n)([^\n]{0,12})$/.exec(text.slice(Math.max(0, index - 13), index))?.[1]
    const isNumber = /^\s{0,3}\d+$/.test(lineStart ?? '') && /^\\[.)]\s/.test(rest)
    const isStart = lineStart !== undefined && !lineStart.trim() && atLineStart.test(text.slice(index, index + 1000))
    return !always.test(rest) && !keeps.includes(rest.charAt(1)) && !(start !== '# ' && (isNumber || isStart))
  })
  if (found.length === 0) return text
  const dropped = new Set<number>()
  const read = (written: string) => withSigns(markdownToHtml(start + written))
  const wanted = read(text)
  let tries = Math.min(maxTries, 500_000 / text.length)

  function write(): string {
    let written = ''
    let position = 0
    for (const at of [...dropped].sort((a, b) => a - b)) {
      const { 0: mark, index } = found[at] as RegExpExecArray
      const isBackslash = mark.startsWith('\\')
      const sign = isBackslash ? '' : withSigns(mark)
      written += text.slice(position, index) + (sign === '`' ? '\\`' : sign)
      position = index + (isBackslash ? 1 : mark.length)
    }
    return written + text.slice(position)
  }

  /** Halves, until one can go as a whole. From the end: of two marks that belong together, the first keeps its backslash. */
  function drop(from: number, to: number): void {
    if (tries <= 0) return
    tries -= 1
    for (let at = from; at < to; at += 1) dropped.add(at)
    if (read(write()) === wanted) return
    for (let at = from; at < to; at += 1) dropped.delete(at)
    if (to - from === 1) return
    const middle = (from + to) >> 1
    drop(middle, to)
    drop(from, middle)
  }

  drop(0, found.length)
  return write()
}
