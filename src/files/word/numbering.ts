import type { WordListInfo } from './wordIr'
import { attributeOf, childOf, childrenOf, integerFrom, valOf } from './xml'

export interface DocxNumberingLevel {
  ilvl: number
  start: number
  /** In lower case. */
  numFmt: string
  /** With %1 to %9 for the numbers of the levels. */
  lvlText: string
}

/** The levels of each list of the file, the outermost first. */
export type DocxNumbering = Map<number, DocxNumberingLevel[]>

export function readNumbering(root: Element | undefined): DocxNumbering {
  const definitions: DocxNumbering = new Map()
  for (const definition of childrenOf(root, 'abstractNum')) {
    const id = integerFrom(attributeOf(definition, 'abstractNumId'))
    if (id === undefined) continue
    const levels = childrenOf(definition, 'lvl').flatMap((level) => {
      const ilvl = integerFrom(attributeOf(level, 'ilvl'))
      if (ilvl === undefined) return []
      return {
        ilvl,
        start: integerFrom(valOf(level, 'start')) ?? 1,
        numFmt: valOf(level, 'numFmt')?.toLowerCase() ?? 'decimal',
        lvlText: valOf(level, 'lvlText') ?? '',
      }
    })
    definitions.set(
      id,
      levels.sort((a, b) => a.ilvl - b.ilvl),
    )
  }
  const numbering: DocxNumbering = new Map()
  for (const instance of childrenOf(root, 'num')) {
    const id = integerFrom(attributeOf(instance, 'numId'))
    const levels = definitions.get(integerFrom(valOf(instance, 'abstractNumId')) ?? Number.NaN)
    if (id === undefined || !levels) continue
    const starts = new Map(
      childrenOf(instance, 'lvlOverride').map((change) => [
        integerFrom(attributeOf(change, 'ilvl')),
        integerFrom(valOf(change, 'startOverride')),
      ]),
    )
    numbering.set(
      id,
      levels.map((level) => ({ ...level, start: starts.get(level.ilvl) ?? level.start })),
    )
  }
  return numbering
}

/** Counts list items in the order of the document. */
export function createListCounter(numbering: DocxNumbering): (numPr: Element | undefined) => WordListInfo | undefined {
  const counters = new Map<number, (number | undefined)[]>()
  return (numPr) => {
    const numId = integerFrom(valOf(numPr, 'numId'))
    const levels = numId ? numbering.get(numId) : undefined
    const wanted = childOf(numPr, 'ilvl') ? integerFrom(valOf(numPr, 'ilvl')) : 0
    if (!numId || !levels || wanted === undefined) return undefined
    const ilvl = Math.min(Math.max(wanted, 0), levels.length - 1)
    const level = levels[ilvl]
    if (!level) return undefined
    const before = counters.get(numId) ?? []
    const last = before[ilvl]
    // A list may begin at an inner level. Deeper ones begin anew.
    const counts = Array.from({ length: ilvl }, (_, at) => before[at])
    counts.push(last === undefined ? level.start : last + 1)
    counters.set(numId, counts)
    return { numId, ilvl, marker: markerOf(level, levels, counts), numFmt: level.numFmt }
  }
}

function markerOf(
  { numFmt, lvlText }: DocxNumberingLevel,
  levels: readonly DocxNumberingLevel[],
  counts: readonly (number | undefined)[],
): string {
  if (numFmt === 'bullet') return lvlText.replace(/[\uE000-\uF8FF]/g, (sign) => symbolBullets[sign] ?? '•') || '•'
  return lvlText.replace(/%([1-9])/g, (_, place: string) => {
    const at = Number(place) - 1
    return formatCount(counts[at] ?? 0, levels[at]?.numFmt ?? 'decimal')
  })
}

/** Where Word's symbol fonts keep their bullets. */
const symbolBullets: Record<string, string> = {
  '\uF0B7': '•',
  '\uF06C': '●',
  '\uF06E': '■',
  '\uF075': '◆',
  '\uF0A7': '▪',
  '\uF0A8': '▫',
  '\uF076': '❖',
  '\uF06F': '○',
  '\uF0D8': '▶',
  '\uF0FC': '✓',
  '\uF0FB': '✗',
}

export function formatCount(count: number, numFmt: string): string {
  switch (numFmt) {
    case 'lowerletter':
      return letters(count)
    case 'upperletter':
      return letters(count).toUpperCase()
    case 'lowerroman':
      return roman(count).toLowerCase()
    case 'upperroman':
      return roman(count)
    default:
      return String(count)
  }
}

/** a, b … z, aa, ab … */
function letters(count: number): string {
  if (count <= 0) return ''
  return letters(Math.floor((count - 1) / 26)) + String.fromCharCode(97 + ((count - 1) % 26))
}

const romanSigns = Object.entries({
  M: 1000,
  CM: 900,
  D: 500,
  CD: 400,
  C: 100,
  XC: 90,
  L: 50,
  XL: 40,
  X: 10,
  IX: 9,
  V: 5,
  IV: 4,
  I: 1,
})

function roman(count: number): string {
  if (count <= 0 || count >= 4000) return String(count)
  let rest = count
  let text = ''
  for (const [sign, value] of romanSigns) {
    for (; rest >= value; rest -= value) text += sign
  }
  return text
}
