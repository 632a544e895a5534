import { t } from '@/i18n'
import { amountPattern } from '@/lib/amountPattern'
import { breakFormula } from './formulaLines'
import { columnPercentages, force, setColumns } from './tables'
import './texts'

/* Tables and formulas that are wider than the page get smaller letters, so that nothing is cut, on it or in its middle. */

/** Not quite six points on paper: what is smaller, few can read. */
const smallestLetters = 8
const smallestFormula = 0.6
/** Nobody reads these without a glass. */
const tooSmall = { letters: 6, formula: 0.4 }
/** Addresses and the like may break; no column is made for them. */
const maxWordLength = 24
const longWord = new RegExp(`\\S{${maxWordLength}}(?=\\S)`, 'g')
/** In cells, pictures and formulas ask for no more, and shrink to what they get. */
const maxWidthInCell = { picture: 100, formula: 240 }
const maxMeasuredRows = 200
/** Of a column whose words break: eight letters and the room around them, by the size of the letters. */
const leastWidth = 5.5
/** What browsers take for two words, such as a day. */
const brokenAmount = /\s|\d.*[-–/年月日元]/
const anyAmount = /\d/
/** Browsers round columns, and each draws letters a little differently on paper. */
const spare = 2
/** A name or a word, which nothing but its length tells from a sentence. */
const shortChinese = /^\s*[\u2E80-\uFFEF]{2,4}\s*$/
const unbroken = { 'overflow-wrap': 'normal', 'word-break': 'normal' }
const breakable = { 'overflow-wrap': 'anywhere', 'word-break': 'normal' }

/** For a text that stands on its page, with its fonts loaded. Gives what people should know: not all can be read. */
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

/**
 * Where letters shrink, so does the room around them. Formulas of a sentence may go on in its next lines, where exponents
 * would else touch the fractions above.
 */
export const widePartStyles = (body: string) => `
  ${body} .wide-table :is(th, td) { padding-right: 0.45em; padding-left: 0.45em; }
  ${body} [data-math-inline] .katex-base { margin: 0.2em 0; }`

/** Where more points are needed to draw the letters. */
export const findShrunkParts = (body: Element) =>
  body.querySelectorAll('table[style*="font-size"], [data-math-inline][style], [data-math-block][style]')

function fitTable(table: HTMLTableElement): void {
  const room = table.getBoundingClientRect().width
  if (room === 0 || table.rows.length === 0) return
  const set = [...table.querySelectorAll<HTMLElement>(':scope > colgroup > col')].map(({ style }) =>
    Number.parseFloat(style.width),
  )
  // The table itself changes once, at the end: laying out a long one takes long.
  const trial = tryTable(table)
  keepAmountsWhole(trial.table, brokenAmount)
  let least = trial.measure('1px')
  let wanted = set.length === least.length ? set : trial.measure('max-content')
  let kept = brokenAmount
  if (sum(least) > room) {
    let size = Number.parseFloat(getComputedStyle(table).fontSize)
    const shrinkTo = (smallest: number) => {
      // Borders, and letters with a size of their own, don't shrink along.
      for (let tries = 0; tries < 5 && sum(least) > room && size > smallest; tries += 1) {
        // The room around the letters shrinks first.
        if (trial.table.style.fontSize) size = Math.max(smallest, (size * room * 0.99) / sum(least))
        setLetters(trial.table, size)
        least = trial.measure('1px')
      }
    }
    shrinkTo(smallestLetters)
    if (sum(least) > room) {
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
  setColumns(table, columnPercentages(shareRoom(room, least, wanted)))
}

const sum = (widths: readonly number[]) => widths.reduce((total, width) => total + width, 0)

/** Each column has at least what it needs, and of the rest as much as it would like in comparison to the others. */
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
  /** How wide the browser makes each column of a table of this width. */
  measure(width: string): number[]
  /** `least`: how narrow a column may become for it, in its letters' size. */
  breakWords(least: readonly number[]): void
}

/** A copy beside the table whose columns follow their words. */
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
      return [...probe.cells].map((cell) => cell.getBoundingClientRect().width + spare)
    },
    breakWords(least) {
      wrapping(breakable)
      for (const [index, cell] of [...probe.cells].entries()) force(cell, { 'min-width': `${least[index]}em` })
    },
  }
}

/** In a table of thousands of rows, those with the longest words and texts tell as much as all. null: take all. */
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

/** A formula on a line of its own shrinks; one that would become too small breaks between its parts instead. */
function fitFormula(formula: HTMLElement): void {
  const parts = widthsOfParts(formula)
  const room = roomAround(formula)
  if (parts.length === 0 || room <= 0) return
  const display = formula.querySelector<HTMLElement>('.katex-display > .katex')
  const tag = formula.querySelector('.katex-tag')?.getBoundingClientRect().width ?? 0
  // The formula stands in the middle, its number on the right.
  const whole = sum(parts) + 2 * tag
  if (display && whole <= room) return
  const isShrunk = display !== null && room / whole >= smallestFormula
  if (display && !isShrunk) {
    breakFormula(display)
    for (const line of display.querySelectorAll<HTMLElement>('.katex-html')) force(line, { padding: `0 ${tag}px` })
  }
  const scale = room / (isShrunk ? whole : Math.max(...parts) + 2 * tag)
  if (scale < 1) force(formula, { 'font-size': `${Math.floor(scale * 990) / 1000}em` })
}

function roomAround(formula: HTMLElement): number {
  let block = formula
  while (getComputedStyle(block).display.startsWith('inline') && block.parentElement) block = block.parentElement
  const { paddingLeft, paddingRight } = getComputedStyle(block)
  return block.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight)
}
