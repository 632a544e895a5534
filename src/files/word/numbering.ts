import type { WordListInfo } from './wordIr'
import { attributeOf, childOf, childrenOf, integerFrom, valOf } from './xml'

export interface DocxNumberingLevel {
  ilvl: number
  start: number
  /** In lower case. */
  numFmt: string
  /** With %1 to %9 for the numbers of the levels. */
  lvlText: string
  /** Paragraphs with this style belong to this level. */
  styleId?: string
  /** Indentation of the text, in twentieths of a point. */
  left?: number
}

/** An abstract numbering definition, which several lists can share. */
export interface DocxDefinition {
  id: number
  levels: DocxNumberingLevel[]
  /** The style whose list defines the levels if this definition has none. */
  linkedStyle?: string
}

interface DocxList {
  /** Lists with the same definition continue each other's numbers. */
  definition: number
  linkedStyle?: string
  /** The outermost first. */
  levels: DocxNumberingLevel[]
  /** Levels whose numbers restart with this list. */
  restarts: number[]
}

/** The lists of the file by `numId`. */
export type DocxNumbering = Map<number, DocxList>

/** The list settings of a paragraph or a style. */
export interface ListPlace {
  numId: number | undefined
  ilvl: number | undefined
}

/** List settings by style id. */
export type ListStyles = ReadonlyMap<string, ListPlace & { basedOn: string | undefined }>

interface CountedItem extends WordListInfo {
  count: number
  left?: number
}

/** Returns undefined for paragraphs outside of lists. */
export type CountItem = (own: ListPlace, styleId: string | undefined) => CountedItem | undefined

export const maxStyleChain = 8

/** Bullets in the private code points of Word's symbol fonts, and their Unicode characters. */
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

export function readNumbering(root: Element | undefined): DocxNumbering {
  const definitions = new Map<number, DocxDefinition>()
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
        styleId: valOf(level, 'pStyle'),
      }
    })
    levels.sort((a, b) => a.ilvl - b.ilvl)
    definitions.set(id, { id, levels, linkedStyle: valOf(definition, 'numStyleLink') })
  }
  const numbering: DocxNumbering = new Map()
  for (const instance of childrenOf(root, 'num')) {
    const id = integerFrom(attributeOf(instance, 'numId'))
    const definition = definitions.get(integerFrom(valOf(instance, 'abstractNumId')) ?? Number.NaN)
    if (id === undefined || !definition) continue
    const starts = childrenOf(instance, 'lvlOverride').flatMap((change): [number, number][] => {
      const start = integerFrom(valOf(change, 'startOverride'))
      return start === undefined ? [] : [[integerFrom(attributeOf(change, 'ilvl')) ?? 0, start]]
    })
    numbering.set(id, listOf(definition, new Map(starts)))
  }
  return numbering
}

export function readListStyles(root: Element | undefined): ListStyles {
  return new Map(
    childrenOf(root, 'style').map((style) => [
      attributeOf(style, 'styleId') ?? '',
      { ...listPlaceIn(childOf(style, 'pPr')), basedOn: valOf(style, 'basedOn') },
    ]),
  )
}

export function listPlaceIn(settings: Element | undefined): ListPlace {
  const place = childOf(settings, 'numPr')
  return { numId: integerFrom(valOf(place, 'numId')), ilvl: integerFrom(valOf(place, 'ilvl')) }
}

/** `starts`: start numbers by level that override those of the definition. */
export function listOf({ id, levels, linkedStyle }: DocxDefinition, starts: ReadonlyMap<number, number>): DocxList {
  const own = levels.map((level) => ({ ...level, start: starts.get(level.ilvl) ?? level.start }))
  return { definition: id, linkedStyle, levels: own, restarts: [...starts.keys()] }
}

/** Counts list items in the order of the document. */
export function createListCounter(numbering: DocxNumbering, styles: ListStyles): CountItem {
  const counters = new Map<number, (number | undefined)[]>()
  const begun = new Set<string>()
  return (own, styleId) => {
    const inherited = placeOfStyle(styles, styleId)
    const numId = own.numId ?? inherited.numId
    const list = numId ? numbering.get(numId) : undefined
    if (!numId || !list) return undefined
    const { definition, restarts, linkedStyle } = list
    const { levels } = (linkedStyle && numbering.get(styles.get(linkedStyle)?.numId ?? 0)) || list
    const ofStyle = styleId && levels.find((level) => level.styleId === styleId)
    const wanted = own.ilvl ?? (ofStyle ? ofStyle.ilvl : inherited.ilvl) ?? 0
    const ilvl = Math.min(Math.max(wanted, 0), levels.length - 1)
    const level = levels[ilvl]
    if (!level) return undefined
    const before = counters.get(definition) ?? []
    // Only this level restarts; the numbers of outer levels are kept.
    const isFirst = !begun.has(`${numId}:${ilvl}`)
    begun.add(`${numId}:${ilvl}`)
    const last = isFirst && restarts.includes(ilvl) ? undefined : before[ilvl]
    // A list may start at an inner level. Deeper levels restart.
    const counts = Array.from({ length: ilvl }, (_, index) => before[index])
    const count = last === undefined ? level.start : last + 1
    counts.push(count)
    counters.set(definition, counts)
    return { numId, ilvl, marker: markerOf(level, levels, counts), numFmt: level.numFmt, count, left: level.left }
  }
}

function placeOfStyle(styles: ListStyles, styleId: string | undefined): ListPlace {
  let ilvl: number | undefined
  for (let id = styleId, depth = 0; id && depth < maxStyleChain; id = styles.get(id)?.basedOn, depth += 1) {
    const style = styles.get(id)
    ilvl ??= style?.ilvl
    if (style?.numId !== undefined) return { numId: style.numId, ilvl }
  }
  return { numId: undefined, ilvl }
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

function roman(count: number): string {
  if (count <= 0 || count >= 4000) return String(count)
  let rest = count
  let text = ''
  for (const [sign, value] of romanSigns) {
    for (; rest >= value; rest -= value) text += sign
  }
  return text
}
