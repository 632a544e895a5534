import { type ForeignFormula, findFormulas } from './foreignFormulas'
import { formatSuperscript, readPage } from './superscripts'

/*
 * Beside the HTML of a page browsers copy its text, in which 10² is 102, and each sign of a formula has a line of its own. Who
 * takes that text alone gets here what the page says.
 */

const hasSigns = /<su[bp]\b|vertical-align|<math\b|<mjx-|\bkatex\b|\bdata-math-source|<img\b[^>]*\bmath/i
/** More than enough to know a place by. */
const contexts = [
  [30, 15],
  [8, 0],
] as const
const maxMisses = 50

/** Whether the text beside this HTML lacks something. */
export const hasSuperscriptOrFormula = (html: string): boolean => hasSigns.test(html)

/** The text that was copied along with a page: with its powers, and its formulas as notes write them. */
export function restoreMathInPlainText(plain: string, html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const formulas = new Map(findFormulas(body).map((formula) => [formula.element, formula]))
  const page = readPage(body, new Set(formulas.keys()))
  const [copied, shown] = [withoutBlanks(plain), withoutBlanks(page.text)]
  const signs = [
    ...page.raised.map((one) => ({ ...one, written: formatSuperscript(one, page.text), formula: undefined })),
    ...page.asked.map((one) => ({ ...one, written: '', formula: formulas.get(one.element) })),
  ].sort((one, other) => one.from - other.from)
  const pieces: string[] = []
  let position = 0
  let searched = 0
  let misses = 0
  for (const { from: start, to: end, written, formula } of signs) {
    if (written === undefined || misses > maxMisses) continue
    const [from, to] = [shown.placeOf(start), shown.placeOf(end)]
    const at = contexts.reduce((known, [before, after]) => {
      if (known !== -1) return known
      const first = Math.max(0, from - before)
      const place = copied.text.indexOf(shown.text.slice(first, to + after), Math.max(0, searched - before))
      return place === -1 ? -1 : place + from - first
    }, -1)
    if (at < searched) {
      misses += 1
      continue
    }
    searched = at + to - from
    const last = (copied.places[searched - 1] ?? -1) + 1
    if (formula) {
      const next = copied.places[searched] ?? plain.length
      const first = Math.max(position, (copied.places[at - 1] ?? -1) + 1)
      const around = {
        before: page.text.charAt(start - 1),
        after: page.text.charAt(end),
        blanksBefore: plain.slice(first, to > from ? copied.places[at] : next),
        blanksAfter: plain.slice(last, next),
        next: plain.charAt(next),
      }
      pieces.push(plain.slice(position, first))
      writeFormula(pieces, formula, around)
      position = next
    } else {
      pieces.push(plain.slice(position, copied.places[at]), written)
      position = last
    }
  }
  return pieces.join('') + plain.slice(position)
}

interface Surroundings {
  /** The signs beside it on the page: a line feed where its block begins or ends. */
  before: string
  after: string
  /** What the browser has put around it in the text. */
  blanksBefore: string
  blanksAfter: string
  next: string
}

function writeFormula(pieces: string[], { latex, isBlock }: ForeignFormula, around: Surroundings): void {
  const { before, after, blanksBefore, blanksAfter, next } = around
  if (isBlock) {
    while (pieces.length > 0 && !pieces.at(-1)?.trim()) pieces.pop()
    pieces.push(pieces.length > 0 ? '\n\n' : '', `$$\n${latex}\n$$`, next && '\n\n')
    return
  }
  // Beside letters and digits a dollar sign is only a dollar sign.
  const isTouched = /[\\$\w]$/.test(pieces.at(-1) ?? '')
  const lead = !before || before === '\n' ? blanksBefore : before === ' ' || isTouched ? ' ' : ''
  const trail =
    !after || after === '\n' ? blanksAfter.replace(/^[ \t]+/, '') : after === ' ' || /[$\w]/.test(next) ? ' ' : ''
  pieces.push(lead, `$${latex.replace(/\s*\n\s*/g, ' ')}$`, trail)
}

/** The words of a text, and where each of their signs stands. */
function withoutBlanks(source: string) {
  const places: number[] = []
  let text = ''
  for (const { 0: word, index } of source.matchAll(/\S+/g)) {
    text += word
    for (let at = 0; at < word.length; at += 1) places.push(index + at)
  }
  /** How many signs stand before a place of the source. */
  function placeOf(place: number): number {
    let [low, high] = [0, places.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if ((places[middle] as number) < place) low = middle + 1
      else high = middle
    }
    return low
  }
  return { text, places, placeOf }
}
