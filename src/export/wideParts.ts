import { t } from '@/i18n'
import { amountPattern } from '@/lib/amountPattern'
import { breakFormula } from './formulaLines'
import { columnPercentages, forceStyles, setColumnWidths } from './tables'
import './texts'

/** In pixels, almost 6 points on paper. Below this size, words break instead. */
const minTableFontSize = 8
const minFormulaScale = 0.6
/** Below these sizes, the user gets a warning: pixels for tables, a factor for formulas. */
const tinySizes = { tableFont: 6, formulaScale: 0.4 }
/** Longer words, such as URLs, may break. */
const maxWordLength = 24
const longWord = new RegExp(`\\S{${maxWordLength}}(?=\\S)`, 'g')
/** The width that images and formulas in cells request, in pixels. They shrink if the column is narrower. */
const maxWidthInCell = { image: 100, formula: 240 }
const maxMeasuredRows = 200
/** Minimum width of columns with broken words, in em: about eight letters and the padding. */
const minBrokenColumnWidth = 5.5
/** Amounts that browsers would break, such as dates. */
const breakableAmount = /\s|\d.*[-–/年月日元]/
const anyAmount = /\d/
/** Additional pixels for each column, since browsers round widths, and print letters slightly differently. */
const columnTolerance = 2
/** Two to four Chinese characters are probably a name or a word, and must not break. */
const shortChinese = /^\s*[\u2E80-\uFFEF]{2,4}\s*$/
const keepWordsWhole = { 'overflow-wrap': 'normal', 'word-break': 'normal' }
const breakWordsAnywhere = { 'overflow-wrap': 'anywhere', 'word-break': 'normal' }

/** Fits tables and formulas to the page. `body` must be in a document, with its fonts loaded. Returns warnings. */
export function fitWideParts(body: HTMLElement): string[] {
  const tables = [...body.querySelectorAll('table')]
  const formulas = [...body.querySelectorAll<HTMLElement>('[data-math-inline], [data-math-block]')]
  for (const table of tables) fitTable(table)
  for (const formula of formulas) fitFormula(formula)
  const isTooSmall = (size: number) => (element: HTMLElement) => Number.parseFloat(element.style.fontSize) < size
  const count =
    tables.filter(isTooSmall(tinySizes.tableFont)).length + formulas.filter(isTooSmall(tinySizes.formulaScale)).length
  return count > 0 ? [t('noteImage.hardToRead', { count })] : []
}

/** Cell padding that shrinks with the font, and a margin between the lines of wrapped formulas. */
export const widePartStyles = (body: string) => `
  ${body} .wide-table :is(th, td) { padding-right: 0.45em; padding-left: 0.45em; }
  ${body} [data-math-inline] .katex-base { margin: 0.2em 0; }`

/** Parts with reduced font size, which need a higher resolution. */
export const findShrunkParts = (body: Element) =>
  body.querySelectorAll('table[style*="font-size"], [data-math-inline][style], [data-math-block][style]')

function fitTable(table: HTMLTableElement): void {
  const available = table.getBoundingClientRect().width
  if (available === 0 || table.rows.length === 0) return
  const presetWidths = [...table.querySelectorAll<HTMLElement>(':scope > colgroup > col')].map(({ style }) =>
    Number.parseFloat(style.width),
  )
  // Measures a copy, since each layout of a long table takes long.
  const measuringCopy = createMeasuringCopy(table)
  preventBreaksInAmounts(measuringCopy.table, breakableAmount)
  let minWidths = measuringCopy.measure('1px')
  let widths = presetWidths.length === minWidths.length ? presetWidths : measuringCopy.measure('max-content')
  let protectedAmounts = breakableAmount
  if (sum(minWidths) > available) {
    let fontSize = Number.parseFloat(getComputedStyle(table).fontSize)
    const shrinkTo = (minFontSize: number) => {
      // Repeated, since borders and text with a fixed size don't shrink.
      for (let tries = 0; tries < 5 && sum(minWidths) > available && fontSize > minFontSize; tries += 1) {
        // The first round only reduces the padding.
        if (measuringCopy.table.style.fontSize)
          fontSize = Math.max(minFontSize, (fontSize * available * 0.99) / sum(minWidths))
        setTableFontSize(measuringCopy.table, fontSize)
        minWidths = measuringCopy.measure('1px')
      }
    }
    shrinkTo(minTableFontSize)
    if (sum(minWidths) > available) {
      widths = minWidths
      protectedAmounts = anyAmount
      preventBreaksInAmounts(measuringCopy.table, protectedAmounts)
      measuringCopy.breakWords(widths.map((width) => Math.min(width / fontSize, minBrokenColumnWidth)))
      minWidths = measuringCopy.measure('1px')
      shrinkTo(0)
    }
    setTableFontSize(table, fontSize)
  }
  measuringCopy.table.remove()
  preventBreaksInAmounts(table, protectedAmounts)
  setColumnWidths(table, columnPercentages(distributeWidth(available, minWidths, widths)))
}

const sum = (widths: readonly number[]) => widths.reduce((total, width) => total + width, 0)

/** Distributes `available` in proportion to the preferred widths. Each column gets at least its minimum width. */
export function distributeWidth(
  available: number,
  minWidths: readonly number[],
  preferredWidths: readonly number[],
): number[] {
  const widths = [...minWidths]
  let flexibleColumns = minWidths.map((_, index) => index)
  let remaining = available
  for (;;) {
    const preferredTotal = sum(flexibleColumns.map((index) => preferredWidths[index] ?? 0)) || 1
    const share = (index: number) => (remaining * (preferredWidths[index] ?? 0)) / preferredTotal
    const tooNarrow = flexibleColumns.filter((index) => share(index) < (minWidths[index] ?? 0))
    if (tooNarrow.length === 0) {
      for (const index of flexibleColumns) widths[index] = share(index)
      return widths
    }
    remaining = Math.max(0, remaining - sum(tooNarrow.map((index) => minWidths[index] ?? 0)))
    flexibleColumns = flexibleColumns.filter((index) => !tooNarrow.includes(index))
  }
}

interface MeasuringCopy {
  table: HTMLTableElement
  /** Column widths in pixels if the table has this CSS width. */
  measure(width: string): number[]
  /** Allows breaks within words. `minWidths`: minimum column widths, in em. */
  breakWords(minWidths: readonly number[]): void
}

/** Adds an invisible copy of the table with automatic column widths. */
function createMeasuringCopy(original: HTMLTableElement): MeasuringCopy {
  const rows = findWidestRows(original)
  const table = original.cloneNode(rows === null) as HTMLTableElement
  if (rows) table.createTBody().append(...rows.map((row) => row.cloneNode(true)))
  for (const group of table.querySelectorAll('colgroup')) group.remove()
  const graphicSelector = 'img, [data-math-inline], [data-math-block]'
  const widths = (rows ?? [original])
    .flatMap((part) => [...part.querySelectorAll<HTMLElement>(graphicSelector)])
    .map((element) => measureGraphic(element))
  for (const [index, graphic] of table.querySelectorAll(graphicSelector).entries()) {
    const placeholder = table.ownerDocument.createElement('span')
    forceStyles(placeholder, { display: 'inline-block', width: `${widths[index]}px` })
    graphic.replaceWith(placeholder)
  }
  for (const text of findTextNodes(table)) {
    text.data = shortChinese.test(text.data)
      ? [...text.data.trim()].join('\u2060')
      : text.data.replace(longWord, '$&\u200b')
  }
  const measuringRow = table.createTBody().insertRow()
  const count = Math.max(...[...original.rows].map(({ cells }) => sum([...cells].map(({ colSpan }) => colSpan))))
  for (let column = 0; column < count; column += 1) {
    forceStyles(measuringRow.insertCell(), { padding: '0', border: '0', 'min-width': '0' })
  }
  const setWrapStyles = (styles: Record<string, string>) => {
    forceStyles(table, styles)
    for (const element of table.querySelectorAll<HTMLElement>('[style]')) forceStyles(element, styles)
  }
  forceStyles(table, { position: 'absolute', visibility: 'hidden', 'max-width': 'none' })
  for (const one of [table, ...table.querySelectorAll('table')]) forceStyles(one, { 'table-layout': 'auto' })
  setWrapStyles(keepWordsWhole)
  original.before(table)
  return {
    table,
    measure(width) {
      forceStyles(table, { width })
      return [...measuringRow.cells].map((cell) => cell.getBoundingClientRect().width + columnTolerance)
    },
    breakWords(minWidths) {
      setWrapStyles(breakWordsAnywhere)
      for (const [index, cell] of [...measuringRow.cells].entries())
        forceStyles(cell, { 'min-width': `${minWidths[index]}em` })
    },
  }
}

/** Above `maxMeasuredRows`: the rows with the longest words and texts, which determine the widths. null: all rows. */
function findWidestRows(table: HTMLTableElement): HTMLTableRowElement[] | null {
  if (table.rows.length <= maxMeasuredRows || table.querySelector('[rowspan]:not([rowspan="1"])')) return null
  const rows = [...table.rows].map((row) => ({
    row,
    texts: [...row.cells].map(({ textContent }) => textContent ?? ''),
  }))
  const longestWord = (text = '') => Math.max(...text.split(/\s+/).map(({ length }) => length))
  const widest = new Set([table.rows[0] as HTMLTableRowElement])
  for (const column of rows[0]?.texts.keys() ?? []) {
    for (const measure of [longestWord, (text = '') => text.length]) {
      const sizes = rows.map(({ row, texts }) => ({ row, size: measure(texts[column]) }))
      for (const { row } of sizes.sort((a, b) => b.size - a.size).slice(0, 8)) widest.add(row)
    }
  }
  return [...widest]
}

function measureGraphic(element: HTMLElement): number {
  const { image, formula } = maxWidthInCell
  if (!(element instanceof HTMLImageElement)) return Math.min(formula, sum(measureFormulaParts(element)))
  return Math.min(image, Number(element.getAttribute('width')) || element.naturalWidth || image)
}

const measureFormulaParts = (formula: HTMLElement) =>
  [...formula.querySelectorAll('.katex-base')].map((part) => part.getBoundingClientRect().width)

function setTableFontSize(table: HTMLTableElement, size: number): void {
  table.classList.add('wide-table')
  forceStyles(table, { 'font-size': `${Math.floor(size * 100) / 100}px` })
}

function preventBreaksInAmounts(table: HTMLTableElement, amountKind: RegExp): void {
  for (const text of findTextNodes(table)) {
    const amounts = text.data.match(amountPattern) ?? []
    const isAmount = (value: string) => value.length <= maxWordLength && amountKind.test(value)
    if (!amounts.some(isAmount) || text.parentElement?.style.whiteSpace === 'nowrap') continue
    const parts = text.data.split(amountPattern).flatMap((part, index) => {
      const value = amounts[index] ?? ''
      if (!value || value.length > maxWordLength) return [part + value]
      const unbreakableSpan = table.ownerDocument.createElement('span')
      unbreakableSpan.style.whiteSpace = 'nowrap'
      unbreakableSpan.textContent = value
      return [part, unbreakableSpan]
    })
    text.replaceWith(...parts)
  }
}

function findTextNodes(table: HTMLTableElement): Text[] {
  const walker = table.ownerDocument.createTreeWalker(table, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) {
    const text = walker.currentNode as Text
    if (text.data.trim() && !text.parentElement?.closest('.katex')) texts.push(text)
  }
  return texts
}

/** Shrinks display formulas. If one would become too small, it wraps between its parts instead. */
function fitFormula(formula: HTMLElement): void {
  const parts = measureFormulaParts(formula)
  const available = availableWidth(formula)
  if (parts.length === 0 || available <= 0) return
  const display = formula.querySelector<HTMLElement>('.katex-display > .katex')
  const tagWidth = formula.querySelector('.katex-tag')?.getBoundingClientRect().width ?? 0
  // The formula is centered, with its number on the right.
  const fullWidth = sum(parts) + 2 * tagWidth
  if (display && fullWidth <= available) return
  const isShrunk = display !== null && available / fullWidth >= minFormulaScale
  if (display && !isShrunk) {
    breakFormula(display)
    for (const line of display.querySelectorAll<HTMLElement>('.katex-html'))
      forceStyles(line, { padding: `0 ${tagWidth}px` })
  }
  const scale = available / (isShrunk ? fullWidth : Math.max(...parts) + 2 * tagWidth)
  if (scale < 1) forceStyles(formula, { 'font-size': `${Math.floor(scale * 990) / 1000}em` })
}

function availableWidth(formula: HTMLElement): number {
  let block = formula
  while (getComputedStyle(block).display.startsWith('inline') && block.parentElement) block = block.parentElement
  const { paddingLeft, paddingRight } = getComputedStyle(block)
  return block.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight)
}
