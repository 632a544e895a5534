import type { WordListInfo } from './wordIr'
import { attributeOf, childOf, childrenOf, integerFrom, valOf } from './xml'

export interface DocxNumberingLevel {
  ilvl: number
  start: number
  /** In lower case. */
  numFmt: string
  /** Text of the marker. %1 to %9 stand for the current numbers of the levels. */
  lvlText: string
  /** Paragraphs with this style belong to this level. */
  styleId?: string
  /** Indentation of the text, in twentieths of a point. */
  left?: number
}

/** An abstract numbering definition, which several lists can share. */
export interface DocxNumberingDefinition {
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

export type DocxNumbering = Map<number, DocxList>

export interface ListSettings {
  numId: number | undefined
  ilvl: number | undefined
}

export type ListStyles = ReadonlyMap<string, ListSettings & { basedOn: string | undefined }>

interface CountedItem extends WordListInfo {
  count: number
  left?: number
}

/** Returns undefined for paragraphs outside of lists. */
export type ListCounter = (direct: ListSettings, styleId: string | undefined) => CountedItem | undefined

/** Maximum number of styles followed by `basedOn`, which may be cyclic. */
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

const romanNumerals = Object.entries({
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
  const definitions = new Map<number, DocxNumberingDefinition>()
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
    const startOverrides = childrenOf(instance, 'lvlOverride').flatMap((change): [number, number][] => {
      const start = integerFrom(valOf(change, 'startOverride'))
      return start === undefined ? [] : [[integerFrom(attributeOf(change, 'ilvl')) ?? 0, start]]
    })
    numbering.set(id, createList(definition, new Map(startOverrides)))
  }
  return numbering
}

export function readListStyles(root: Element | undefined): ListStyles {
  return new Map(
    childrenOf(root, 'style').map((style) => [
      attributeOf(style, 'styleId') ?? '',
      { ...readListSettings(childOf(style, 'pPr')), basedOn: valOf(style, 'basedOn') },
    ]),
  )
}

export function readListSettings(settings: Element | undefined): ListSettings {
  const numPr = childOf(settings, 'numPr')
  return { numId: integerFrom(valOf(numPr, 'numId')), ilvl: integerFrom(valOf(numPr, 'ilvl')) }
}

/** `startOverrides`: start numbers by level, which replace those of the definition. */
export function createList(
  { id, levels, linkedStyle }: DocxNumberingDefinition,
  startOverrides: ReadonlyMap<number, number>,
): DocxList {
  const ownLevels = levels.map((level) => ({ ...level, start: startOverrides.get(level.ilvl) ?? level.start }))
  return { definition: id, linkedStyle, levels: ownLevels, restarts: [...startOverrides.keys()] }
}

/** Counts list items in the order of the document. */
export function createListCounter(numbering: DocxNumbering, styles: ListStyles): ListCounter {
  const counters = new Map<number, (number | undefined)[]>()
  const startedLevels = new Set<string>()
  return (direct, styleId) => {
    const inherited = resolveStyleSettings(styles, styleId)
    const numId = direct.numId ?? inherited.numId
    const list = numId ? numbering.get(numId) : undefined
    if (!numId || !list) return undefined
    const { definition, restarts, linkedStyle } = list
    const { levels } = (linkedStyle && numbering.get(styles.get(linkedStyle)?.numId ?? 0)) || list
    const levelOfStyle = styleId && levels.find((level) => level.styleId === styleId)
    const requestedLevel = direct.ilvl ?? (levelOfStyle ? levelOfStyle.ilvl : inherited.ilvl) ?? 0
    const ilvl = Math.min(Math.max(requestedLevel, 0), levels.length - 1)
    const level = levels[ilvl]
    if (!level) return undefined
    const previousCounts = counters.get(definition) ?? []
    // Only this level restarts; the numbers of outer levels are kept.
    const isFirst = !startedLevels.has(`${numId}:${ilvl}`)
    startedLevels.add(`${numId}:${ilvl}`)
    const previousCount = isFirst && restarts.includes(ilvl) ? undefined : previousCounts[ilvl]
    // A list may start at an inner level. Deeper levels restart.
    const counts = Array.from({ length: ilvl }, (_, index) => previousCounts[index])
    const count = previousCount === undefined ? level.start : previousCount + 1
    counts.push(count)
    counters.set(definition, counts)
    return { numId, ilvl, marker: formatMarker(level, levels, counts), numFmt: level.numFmt, count, left: level.left }
  }
}

function resolveStyleSettings(styles: ListStyles, styleId: string | undefined): ListSettings {
  let ilvl: number | undefined
  for (let id = styleId, depth = 0; id && depth < maxStyleChain; id = styles.get(id)?.basedOn, depth += 1) {
    const style = styles.get(id)
    ilvl ??= style?.ilvl
    if (style?.numId !== undefined) return { numId: style.numId, ilvl }
  }
  return { numId: undefined, ilvl }
}

function formatMarker(
  { numFmt, lvlText }: DocxNumberingLevel,
  levels: readonly DocxNumberingLevel[],
  counts: readonly (number | undefined)[],
): string {
  if (numFmt === 'bullet') return lvlText.replace(/[\uE000-\uF8FF]/g, (symbol) => symbolBullets[symbol] ?? '•') || '•'
  return lvlText.replace(/%([1-9])/g, (_, levelNumber: string) => {
    const index = Number(levelNumber) - 1
    return formatCount(counts[index] ?? 0, levels[index]?.numFmt ?? 'decimal')
  })
}

export function formatCount(count: number, numFmt: string): string {
  switch (numFmt) {
    case 'lowerletter':
      return toLetters(count)
    case 'upperletter':
      return toLetters(count).toUpperCase()
    case 'lowerroman':
      return toRoman(count).toLowerCase()
    case 'upperroman':
      return toRoman(count)
    case 'chinesecounting':
    case 'chinesecountingthousand':
    case 'taiwanesecounting':
    case 'taiwanesecountingthousand':
    case 'japanesecounting':
      return toChineseNumeral(count)
    case 'none':
      return ''
    default:
      return String(count)
  }
}

/** Returns a, b … z, aa, ab … */
function toLetters(count: number): string {
  if (count <= 0) return ''
  return toLetters(Math.floor((count - 1) / 26)) + String.fromCharCode(97 + ((count - 1) % 26))
}

function toRoman(count: number): string {
  if (count <= 0 || count >= 4000) return String(count)
  let remaining = count
  let text = ''
  for (const [numeral, value] of romanNumerals) {
    for (; remaining >= value; remaining -= value) text += numeral
  }
  return text
}

/** Returns 一, 二 … 十, 十一 … 一百零五 … */
function toChineseNumeral(count: number): string {
  if (count <= 0 || count >= 10_000) return String(count)
  const digits = [...String(count)]
  const parts = digits.map((digit, index) =>
    digit === '0'
      ? '零'
      : `${'一二三四五六七八九'[Number(digit) - 1]}${['', '十', '百', '千'][digits.length - 1 - index]}`,
  )
  return parts.join('').replace(/零+/g, '零').replace(/零$/, '').replace(/^一十/, '十')
}
