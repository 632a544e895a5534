import { type ForeignFormula, findFormulas } from './foreignFormulas'
import { formatSuperscript, readPage } from './superscripts'

/* In copied plain text, 10² is 102, and formulas have one line per symbol. Restores both from the HTML. */

const mathMarkup = /<su[bp]\b|vertical-align|<math\b|<mjx-|\bkatex\b|\bdata-math-source|<img\b[^>]*\bmath/i
/** Numbers of characters before and after a formula that locate it. The shorter context is the fallback. */
const contextLengths = [
  [30, 15],
  [8, 0],
] as const
const maxMisses = 50

/** Whether the plain text may be incomplete, so that `restoreMathInPlainText` is needed. */
export const hasSuperscriptOrFormula = (html: string): boolean => mathMarkup.test(html)

/** Returns the plain text with superscripts, and with formulas as LaTeX. */
export function restoreMathInPlainText(plain: string, html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const formulas = new Map(findFormulas(body).map((formula) => [formula.element, formula]))
  const page = readPage(body, new Set(formulas.keys()))
  const [copied, visible] = [withoutBlanks(plain), withoutBlanks(page.text)]
  const replacements = [
    ...page.scripts.map((one) => ({ ...one, superscript: formatSuperscript(one, page.text), formula: undefined })),
    ...page.elements.map((one) => ({ ...one, superscript: '', formula: formulas.get(one.element) })),
  ].sort((one, other) => one.from - other.from)
  const pieces: string[] = []
  let position = 0
  let searchStart = 0
  let misses = 0
  for (const { from: start, to: end, superscript, formula } of replacements) {
    if (superscript === undefined || misses > maxMisses) continue
    const [from, to] = [visible.countBefore(start), visible.countBefore(end)]
    const matchStart = contextLengths.reduce((previousMatch, [before, after]) => {
      if (previousMatch !== -1) return previousMatch
      const contextStart = Math.max(0, from - before)
      const found = copied.text.indexOf(visible.text.slice(contextStart, to + after), Math.max(0, searchStart - before))
      return found === -1 ? -1 : found + from - contextStart
    }, -1)
    if (matchStart < searchStart) {
      misses += 1
      continue
    }
    searchStart = matchStart + to - from
    const matchEnd = (copied.positions[searchStart - 1] ?? -1) + 1
    if (formula) {
      const next = copied.positions[searchStart] ?? plain.length
      const first = Math.max(position, (copied.positions[matchStart - 1] ?? -1) + 1)
      const context = {
        before: page.text.charAt(start - 1),
        after: page.text.charAt(end),
        blanksBefore: plain.slice(first, to > from ? copied.positions[matchStart] : next),
        blanksAfter: plain.slice(matchEnd, next),
        next: plain.charAt(next),
      }
      pieces.push(plain.slice(position, first))
      writeFormula(pieces, formula, context)
      position = next
    } else {
      pieces.push(plain.slice(position, copied.positions[matchStart]), superscript)
      position = matchEnd
    }
  }
  return pieces.join('') + plain.slice(position)
}

interface FormulaContext {
  /** Adjacent characters on the page; a line break at the start and end of a block. */
  before: string
  after: string
  /** White space that the browser inserted around the formula. */
  blanksBefore: string
  blanksAfter: string
  next: string
}

function writeFormula(pieces: string[], { latex, isBlock }: ForeignFormula, context: FormulaContext): void {
  const { before, after, blanksBefore, blanksAfter, next } = context
  if (isBlock) {
    while (pieces.length > 0 && !pieces.at(-1)?.trim()) pieces.pop()
    pieces.push(pieces.length > 0 ? '\n\n' : '', `$$\n${latex}\n$$`, next && '\n\n')
    return
  }
  // A dollar sign next to a letter or digit doesn't start a formula.
  const followsWord = /[\\$\w]$/.test(pieces.at(-1) ?? '')
  const spaceBefore = !before || before === '\n' ? blanksBefore : before === ' ' || followsWord ? ' ' : ''
  // Tabs that end a table cell are kept. Safari adds others after fractions and indices.
  const spaceAfter =
    !after || after === '\n'
      ? blanksAfter.replace(/^[ \t]+(?=[\t\n])|^ +/, '')
      : after === ' ' || /[$\w]/.test(next)
        ? ' '
        : ''
  pieces.push(spaceBefore, `$${latex.replace(/\s*\n\s*/g, ' ')}$`, spaceAfter)
}

/** The text without white space, and the original position of each character. */
function withoutBlanks(source: string) {
  const positions: number[] = []
  let text = ''
  for (const { 0: word, index } of source.matchAll(/\S+/g)) {
    text += word
    for (let at = 0; at < word.length; at += 1) positions.push(index + at)
  }
  /** Returns the number of non-blank characters before a position of `source`. */
  function countBefore(position: number): number {
    let [low, high] = [0, positions.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if ((positions[middle] as number) < position) low = middle + 1
      else high = middle
    }
    return low
  }
  return { text, positions, countBefore }
}
