import { t } from '@/i18n'
import { amountPattern } from '@/lib/amountPattern'
import { breakFormula } from './formulaLines'
import { columnPercentages, force, setColumns } from './tables'
import './texts'

/* Reduces the font size of tables and formulas that are wider than the page. */

/** In pixels, almost 6 points on paper. Below this size, words break instead. */
const smallestLetters = 8
const smallestFormula = 0.6
/** Below these sizes, the user gets a warning: pixels for tables, a factor for formulas. */
const tooSmall = { letters: 6, formula: 0.4 }
/** Longer words, such as URLs, may break. */
const maxWordLength = 24
const longWord = new RegExp(`\\S{${maxWordLength}}(?=\\S)`, 'g')
/** The width that images and formulas in cells request, in pixels. They shrink if the column is narrower. */
const maxWidthInCell = { picture: 100, formula: 240 }
const maxMeasuredRows = 200
/** Minimum width of columns with broken words, in em: about eight letters and the padding. */
const leastWidth = 5.5
/** Amounts that browsers would break, such as dates. */
const brokenAmount = /\s|\d.*[-–/年月日元]/
const anyAmount = /\d/
/** Additional pixels for each column, since browsers round widths, and print letters slightly differently. */
const columnTolerance = 2
/** Two to four Chinese characters are probably a name or a word, and must not break. */
const shortChinese = /^\s*[\u2E80-\uFFEF]{2,4}\s*$/
const unbroken = { 'overflow-wrap': 'normal', 'word-break': 'normal' }
const breakable = { 'overflow-wrap': 'anywhere', 'word-break': 'normal' }

/** `body` must be in the page, with all fonts loaded. Returns a warning if parts are too small to read. */
export function fitWideParts(body: HTMLElement): string[] {
  const tables = [...body.querySelectorAll('table')]
  const formulas = [...body.querySelectorAll<HTMLElement>('[data-math-inline], [data-math-block]')]
  for (const table of tables) fitTable(table)
  for (const formula of formulas) fitFormula(formula)
  const isTooSmall = (size: number) => (element: HTMLElement) => Number.parseFloat(element.style.fontSize) < size
  const count =
    tables.filter(isTooSmall(tooSmall.letters)).length + formulas.filter(isTooSmall(tooSmall.formula)).length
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
  const set = [...table.querySelectorAll<HTMLElement>(':scope > colgroup > col')].map(({ style }) =>
    Number.parseFloat(style.width),
  )
  // Measures a copy, since each layout of a long table takes long.
  const trial = tryTable(table)
  keepAmountsWhole(trial.table, brokenAmount)
  let least = trial.measure('1px')
  let wanted = set.length === least.length ? set : trial.measure('max-content')
  let kept = brokenAmount
  if (sum(least) > available) {
    let size = Number.parseFloat(getComputedStyle(table).fontSize)
    const shrinkTo = (smallest: number) => {
      // Repeated, since borders and text with a fixed size don't shrink.
      for (let tries = 0; tries < 5 && sum(least) > available && size > smallest; tries += 1) {
        // The first round only reduces the padding.
        if (trial.table.style.fontSize) size = Math.max(smallest, (size * available * 0.99) / sum(least))
        setLetters(trial.table, size)
        least = trial.measure('1px')
      }
    }
    shrinkTo(smallestLetters)
    if (sum(least) > available) {
      wanted = least
      kept = anyAmount
      keepAmountsWhole(trial.table, kept)
      trial.breakWords(wanted.map((width) => Math.min(width / size, leastWidth)))
      least = trial.measure('1px')
      shrinkTo(0)
    }
    setLetters(table, size)
  }
  trial.table.remove()
  keepAmountsWhole(table, kept)
  setColumns(table, columnPercentages(shareRoom(available, least, wanted)))
}

const sum = (widths: readonly number[]) => widths.reduce((total, width) => total + width, 0)

/** Distributes `room` in proportion to `wanted`. Each column gets at least its minimum width. */
export function shareRoom(room: number, least: readonly number[], wanted: readonly number[]): number[] {
  const widths = [...least]
  let open = least.map((_, index) => index)
  let left = room
  for (;;) {
    const wishes = sum(open.map((index) => wanted[index] ?? 0)) || 1
    const share = (index: number) => (left * (wanted[index] ?? 0)) / wishes
    const tooNarrow = open.filter((index) => share(index) < (least[index] ?? 0))
    if (tooNarrow.length === 0) {
      for (const index of open) widths[index] = share(index)
      return widths
    }
    left = Math.max(0, left - sum(tooNarrow.map((index) => least[index] ?? 0)))
    open = open.filter((index) => !tooNarrow.includes(index))
  }
}

interface Trial {
  table: HTMLTableElement
  /** Column widths in pixels if the table has this CSS width. */
  measure(width: string): number[]
  /** Allows breaks within words. `least`: minimum column widths, in em. */
  breakWords(least: readonly number[]): void
}

/** Adds an invisible copy of the table with automatic column widths. */
function tryTable(original: HTMLTableElement): Trial {
  const rows = widestRows(original)
  const table = original.cloneNode(rows === null) as HTMLTableElement
  if (rows) table.createTBody().append(...rows.map((row) => row.cloneNode(true)))
  for (const group of table.querySelectorAll('colgroup')) group.remove()
  const drawn = 'img, [data-math-inline], [data-math-block]'
  const widths = (rows ?? [original])
    .flatMap((part) => [...part.querySelectorAll<HTMLElement>(drawn)])
    .map((element) => widthOfDrawn(element))
  for (const [index, inner] of table.querySelectorAll(drawn).entries()) {
    const box = table.ownerDocument.createElement('span')
    force(box, { display: 'inline-block', width: `${widths[index]}px` })
    inner.replaceWith(box)
  }
  for (const text of textsIn(table)) {
    text.data = shortChinese.test(text.data)
      ? [...text.data.trim()].join('\u2060')
      : text.data.replace(longWord, '$&\u200b')
  }
  const probe = table.createTBody().insertRow()
  const count = Math.max(...[...original.rows].map(({ cells }) => sum([...cells].map(({ colSpan }) => colSpan))))
  for (let column = 0; column < count; column += 1) {
    force(probe.insertCell(), { padding: '0', border: '0', 'min-width': '0' })
  }
  const wrapping = (styles: Record<string, string>) => {
    force(table, styles)
    for (const element of table.querySelectorAll<HTMLElement>('[style]')) force(element, styles)
  }
  force(table, { position: 'absolute', visibility: 'hidden', 'max-width': 'none' })
  for (const one of [table, ...table.querySelectorAll('table')]) force(one, { 'table-layout': 'auto' })
  wrapping(unbroken)
  original.before(table)
  return {
    table,
    measure(width) {
      force(table, { width })
      return [...probe.cells].map((cell) => cell.getBoundingClientRect().width + columnTolerance)
    },
    breakWords(least) {
      wrapping(breakable)
      for (const [index, cell] of [...probe.cells].entries()) force(cell, { 'min-width': `${least[index]}em` })
    },
  }
}

/** Above `maxMeasuredRows`: the rows with the longest words and texts, which determine the widths. null: all rows. */
function widestRows(table: HTMLTableElement): HTMLTableRowElement[] | null {
  if (table.rows.length <= maxMeasuredRows || table.querySelector('[rowspan]:not([rowspan="1"])')) return null
  const rows = [...table.rows].map((row) => ({
    row,
    texts: [...row.cells].map(({ textContent }) => textContent ?? ''),
  }))
  const longestWord = (text = '') => Math.max(...text.split(/\s+/).map(({ length }) => length))
  const found = new Set([table.rows[0] as HTMLTableRowElement])
  for (const column of rows[0]?.texts.keys() ?? []) {
    for (const measure of [longestWord, (text = '') => text.length]) {
      const sizes = rows.map(({ row, texts }) => ({ row, size: measure(texts[column]) }))
      for (const { row } of sizes.sort((a, b) => b.size - a.size).slice(0, 8)) found.add(row)
    }
  }
  return [...found]
}

function widthOfDrawn(element: HTMLElement): number {
  const { picture, formula } = maxWidthInCell
  if (!(element instanceof HTMLImageElement)) return Math.min(formula, sum(widthsOfParts(element)))
  return Math.min(picture, Number(element.getAttribute('width')) || element.naturalWidth || picture)
}

const widthsOfParts = (formula: HTMLElement) =>
  [...formula.querySelectorAll('.katex-base')].map((part) => part.getBoundingClientRect().width)

function setLetters(table: HTMLTableElement, size: number): void {
  table.classList.add('wide-table')
  force(table, { 'font-size': `${Math.floor(size * 100) / 100}px` })
}

function keepAmountsWhole(table: HTMLTableElement, kind: RegExp): void {
  for (const text of textsIn(table)) {
    const found = text.data.match(amountPattern) ?? []
    const isAmount = (value: string) => value.length <= maxWordLength && kind.test(value)
    if (!found.some(isAmount) || text.parentElement?.style.whiteSpace === 'nowrap') continue
    const shown = text.data.split(amountPattern).flatMap((part, index) => {
      const value = found[index] ?? ''
      if (!value || value.length > maxWordLength) return [part + value]
      const whole = table.ownerDocument.createElement('span')
      whole.style.whiteSpace = 'nowrap'
      whole.textContent = value
      return [part, whole]
    })
    text.replaceWith(...shown)
  }
}

function textsIn(table: HTMLTableElement): Text[] {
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
  const parts = widthsOfParts(formula)
  const available = availableWidth(formula)
  if (parts.length === 0 || available <= 0) return
  const display = formula.querySelector<HTMLElement>('.katex-display > .katex')
  const tag = formula.querySelector('.katex-tag')?.getBoundingClientRect().width ?? 0
  // The formula is centered, with its number on the right.
  const whole = sum(parts) + 2 * tag
  if (display && whole <= available) return
  const isShrunk = display !== null && available / whole >= smallestFormula
  if (display && !isShrunk) {
    breakFormula(display)
    for (const line of display.querySelectorAll<HTMLElement>('.katex-html')) force(line, { padding: `0 ${tag}px` })
  }
  const scale = available / (isShrunk ? whole : Math.max(...parts) + 2 * tag)
  if (scale < 1) force(formula, { 'font-size': `${Math.floor(scale * 990) / 1000}em` })
}

function availableWidth(formula: HTMLElement): number {
  let block = formula
  while (getComputedStyle(block).display.startsWith('inline') && block.parentElement) block = block.parentElement
  const { paddingLeft, paddingRight } = getComputedStyle(block)
  return block.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight)
}
