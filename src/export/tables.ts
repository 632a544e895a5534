/* Tables of any width, made to fit the page: their columns keep their proportions. */

const widthAttributes = ['data-colwidth', 'colwidth', 'width']
const widthStyles = ['width', 'min-width', 'max-width']
/** About as many bold letters as a line of the page has, and those that a cell's padding takes. */
const lineLength = 72
const padding = 4
const maxWordLength = 24
const wraps = { 'overflow-wrap': 'anywhere', 'word-break': 'break-word' }

export function estimateColumnWidths(table: HTMLTableElement): number[] {
  const samples = Array.from({ length: countTableColumns(table) }, (): number[] => [])
  function add(column: number, width: number | undefined): void {
    if (width && Number.isFinite(width) && width > 0) samples[column]?.push(width)
  }
  let at = 0
  for (const column of columnsOf(table)) {
    const span = parseSpanCount(column.getAttribute('span'))
    // The editor marks a column that nobody has set by a least width alone.
    const isSet = column.style.width || !column.style.minWidth
    for (let next = at; next < at + span; next += 1) add(next, isSet ? widthOf(column) : undefined)
    at += span
  }
  for (const row of table.rows) {
    let start = 0
    for (const cell of row.cells) {
      const span = parseSpanCount(cell.getAttribute('colspan'))
      const list = ['data-colwidth', 'colwidth'].flatMap((name) => parseWidthNumbers(cell.getAttribute(name)))
      const whole = widthOf(cell)
      for (let part = 0; part < span; part += 1)
        add(start + part, list.length >= span ? list[part] : whole && whole / span)
      start += span
    }
  }
  const means = samples.map((all) => all.reduce((sum, width) => sum + width, 0) / all.length)
  const known = means.filter((mean) => !Number.isNaN(mean)).sort((a, b) => a - b)
  if (known.length === 0) return widthsByText(table, means.length)
  const median = known[Math.floor(known.length / 2)] ?? 1
  return means.map((mean) => (Number.isNaN(mean) ? median : mean))
}

function parseSpanCount(text: string | null): number {
  const count = Number.parseInt(text ?? '', 10)
  return count > 0 ? count : 1
}

function parseWidthNumbers(text: string | null): number[] {
  return (text?.match(/\d+(?:\.\d+)?/g) ?? []).map(Number).filter((value) => Number.isFinite(value) && value > 0)
}

/** The element's width, wherever it is written. */
function widthOf(element: HTMLElement): number | undefined {
  const written = [
    ...widthAttributes.map((name) => element.getAttribute(name)),
    ...widthStyles.map((name) => element.style.getPropertyValue(name)),
  ]
  return written.map(parseWidthNumbers).find((numbers) => numbers.length > 0)?.[0]
}

function columnsOf(table: HTMLTableElement): HTMLElement[] {
  return [...table.querySelectorAll<HTMLElement>(':scope > colgroup > col, :scope > col')]
}

function countTableColumns(table: HTMLTableElement): number {
  const declared = columnsOf(table).reduce((sum, column) => sum + parseSpanCount(column.getAttribute('span')), 0)
  const rows = [...table.rows].map(({ cells }) =>
    [...cells].reduce((sum, cell) => sum + parseSpanCount(cell.getAttribute('colspan')), 0),
  )
  return Math.max(1, declared, ...rows)
}

/** A column that nobody has set is as wide as its words ask: none is broken while others have room to spare. */
function widthsByText(table: HTMLTableElement, count: number): number[] {
  const least = Array.from({ length: count }, () => 2 + padding)
  const wanted = [...least]
  for (const row of table.rows) {
    let at = 0
    for (const cell of row.cells) {
      const span = parseSpanCount(cell.getAttribute('colspan'))
      if (span === 1 && at < count) {
        const text = (cell.textContent ?? '').trim()
        // Signs that take the room of two break anywhere.
        const words = text.split(/[\s\u2E80-\uFFEF]+/).map((word) => Math.min(word.length, maxWordLength))
        const length = text.replace(/[\u2E80-\uFFEF]/g, '$&$&').length
        least[at] = Math.max(least[at] ?? 0, padding + Math.max(...words))
        wanted[at] = Math.max(wanted[at] ?? 0, padding + Math.min(length, lineLength))
      }
      at += span
    }
  }
  const sum = (widths: readonly number[]) => widths.reduce((total, width) => total + width, 0)
  const spare = Math.max(0, lineLength - sum(least)) / Math.max(1, sum(wanted) - sum(least))
  return least.map((width, index) => width + ((wanted[index] ?? width) - width) * Math.min(1, spare))
}

export function columnPercentages(widths: readonly number[]): number[] {
  const counted = widths.map((width) => (Number.isFinite(width) && width > 0 ? width : 1))
  const total = counted.reduce((sum, width) => sum + width, 0) || counted.length
  const percentages = counted.map((width) => rounded((width / total) * 100))
  const others = percentages.slice(0, -1).reduce((sum, percentage) => sum + percentage, 0)
  return [...percentages.slice(0, -1), Math.max(0, rounded(100 - others))]
}

const rounded = (value: number) => Math.round(value * 10_000) / 10_000

export function normalizeExportTables(body: Element): number {
  const tables = body.querySelectorAll('table')
  for (const table of tables) normalizeExportTable(table)
  return tables.length
}

function normalizeExportTable(table: HTMLTableElement): number[] {
  const percentages = columnPercentages(estimateColumnWidths(table))
  for (const group of table.querySelectorAll(':scope > colgroup, :scope > col')) group.remove()
  const group = table.ownerDocument.createElement('colgroup')
  for (const percentage of percentages) {
    const column = table.ownerDocument.createElement('col')
    force(column, { width: `${percentage}%`, 'min-width': '0', 'max-width': 'none' })
    group.append(column)
  }
  const first = [...table.children].find(({ nodeName }) => nodeName !== 'CAPTION')
  table.insertBefore(group, first ?? null)
  stripTableWidthAttributes(table)
  force(table, { width: '100%', 'max-width': '100%', 'min-width': '0', 'table-layout': 'fixed', ...wraps })
  table.dataset.exportTableNormalized = 'true'
  for (const cell of table.querySelectorAll<HTMLElement>('th, td')) {
    stripTableWidthAttributes(cell)
    force(cell, { width: 'auto', 'min-width': '0', 'max-width': 'none', 'white-space': 'normal', ...wraps })
    for (const element of cell.querySelectorAll<HTMLElement>('[style], [width], [colwidth], [data-colwidth]')) {
      if (element.closest('table') !== table || element.closest('.katex')) continue
      const isMedia = /^(?:img|video|svg|canvas)$/i.test(element.nodeName)
      if (!isMedia) stripTableWidthAttributes(element)
      force(element, { 'max-width': '100%', 'min-width': '0', ...(isMedia ? { height: 'auto' } : wraps) })
    }
  }
  return percentages
}

function stripTableWidthAttributes(element: HTMLElement): void {
  for (const name of widthAttributes) element.removeAttribute(name)
  for (const name of widthStyles) element.style.removeProperty(name)
}

/** Wins over the note's own styles. */
function force(element: HTMLElement, styles: Record<string, string>): void {
  for (const [name, value] of Object.entries(styles)) element.style.setProperty(name, value, 'important')
}

/** Tables that would lose columns at the edge of the page. */
export function findOverflowingTables(body: Element, available = 682, tolerance = 1): HTMLTableElement[] {
  return [...body.querySelectorAll('table')].filter((table) => {
    const room = (table.parentElement?.clientWidth || available) + tolerance
    return table.scrollWidth > room || table.getBoundingClientRect().width > room
  })
}
