/* Fits tables to the width of the page. Columns keep the proportions that the user has set. */

const widthAttributes = ['data-colwidth', 'colwidth', 'width']
/**
 * Widths are read from the attributes first, then from these styles. `stripTableWidthAttributes`
 * removes both groups.
 */
const widthStyles = ['width', 'min-width', 'max-width']
const wrap = { 'overflow-wrap': 'anywhere', 'word-break': 'break-word' }

/** In pixels. All NaN if no column has a width. */
export function estimateColumnWidths(table: HTMLTableElement): number[] {
  const samples = Array.from({ length: countTableColumns(table) }, (): number[] => [])
  function addSample(column: number, width: number | undefined): void {
    if (width && Number.isFinite(width) && width > 0) samples[column]?.push(width)
  }
  let index = 0
  for (const column of findColumns(table)) {
    const span = parseSpanCount(column.getAttribute('span'))
    // Columns without a width only have a `min-width` from the editor.
    const isSet = column.style.width || !column.style.minWidth
    // Columns without a set width add no sample, but still move `index` on, so that later columns
    // keep their position.
    for (let next = index; next < index + span; next += 1) addSample(next, isSet ? readWidth(column) : undefined)
    index += span
  }
  for (const row of table.rows) {
    let start = 0
    for (const cell of row.cells) {
      const span = parseSpanCount(cell.getAttribute('colspan'))
      const partWidths = ['data-colwidth', 'colwidth'].flatMap((name) => parseWidthNumbers(cell.getAttribute(name)))
      const cellWidth = readWidth(cell)
      // With `colspan` 2, the widths "100,200" give 100 and 200 to the two columns. A single width
      // of 300 is divided into 150 each.
      for (let part = 0; part < span; part += 1)
        addSample(start + part, partWidths.length >= span ? partWidths[part] : cellWidth && cellWidth / span)
      start += span
    }
  }
  // A column without samples gives 0 / 0, which is NaN and marks it as unknown.
  const means = samples.map((all) => all.reduce((sum, width) => sum + width, 0) / all.length)
  const sortedMeans = means.filter((mean) => !Number.isNaN(mean)).sort((a, b) => a - b)
  // Unknown columns get the median of the others, the upper one if their number is even: 100, NaN,
  // 300 becomes 100, 300, 300.
  const median = sortedMeans[Math.floor(sortedMeans.length / 2)] ?? Number.NaN
  return means.map((mean) => (Number.isNaN(mean) ? median : mean))
}

/**
 * Missing, invalid and zero counts become 1, so that each cell takes up at least one column.
 */
function parseSpanCount(text: string | null): number {
  const count = Number.parseInt(text ?? '', 10)
  return count > 0 ? count : 1
}

/**
 * "100,0,200" gives 100 and 200, since zeros are dropped.
 */
function parseWidthNumbers(text: string | null): number[] {
  return (text?.match(/\d+(?:\.\d+)?/g) ?? []).map(Number).filter((value) => Number.isFinite(value) && value > 0)
}

/**
 * The first source with a positive number wins, so an attribute takes precedence over a style.
 */
function readWidth(element: HTMLElement): number | undefined {
  const candidates = [
    ...widthAttributes.map((name) => element.getAttribute(name)),
    ...widthStyles.map((name) => element.style.getPropertyValue(name)),
  ]
  return candidates.map(parseWidthNumbers).find((numbers) => numbers.length > 0)?.[0]
}

function findColumns(table: HTMLTableElement): HTMLElement[] {
  return [...table.querySelectorAll<HTMLElement>(':scope > colgroup > col, :scope > col')]
}

/**
 * Takes the larger of the declared columns and the widest row, since either may be incomplete. At
 * least 1.
 */
function countTableColumns(table: HTMLTableElement): number {
  const declared = findColumns(table).reduce((sum, column) => sum + parseSpanCount(column.getAttribute('span')), 0)
  const rows = [...table.rows].map(({ cells }) =>
    [...cells].reduce((sum, cell) => sum + parseSpanCount(cell.getAttribute('colspan')), 0),
  )
  return Math.max(1, declared, ...rows)
}

/**
 * The last column gets what the others leave, so that rounding doesn't change the total: three
 * equal widths become 33.3333, 33.3333 and 33.3334. Unusable widths count as 1.
 */
export function columnPercentages(widths: readonly number[]): number[] {
  const positiveWidths = widths.map((width) => (Number.isFinite(width) && width > 0 ? width : 1))
  const total = positiveWidths.reduce((sum, width) => sum + width, 0) || positiveWidths.length
  const percentages = positiveWidths.map((width) => roundPercentage((width / total) * 100))
  const othersTotal = percentages.slice(0, -1).reduce((sum, percentage) => sum + percentage, 0)
  return [...percentages.slice(0, -1), Math.max(0, roundPercentage(100 - othersTotal))]
}

const roundPercentage = (value: number) => Math.round(value * 10_000) / 10_000

export function normalizeExportTables(body: Element): number {
  const tables = body.querySelectorAll('table')
  for (const table of tables) normalizeExportTable(table)
  return tables.length
}

/** Tables without column widths get theirs later, by `fitWideParts`. */
function normalizeExportTable(table: HTMLTableElement): void {
  // Widths must be read before `stripTableWidthAttributes` removes their sources from the table
  // and its cells.
  const widths = estimateColumnWidths(table)
  setColumnWidths(table, widths.every(Number.isNaN) ? [] : columnPercentages(widths))
  stripTableWidthAttributes(table)
  forceStyles(table, {
    width: '100%',
    'max-width': '100%',
    'min-width': '0',
    'table-layout': 'fixed',
    ...wrap,
  })
  table.dataset.exportTableNormalized = 'true'
  for (const cell of table.querySelectorAll<HTMLElement>('th, td')) {
    stripTableWidthAttributes(cell)
    forceStyles(cell, {
      width: 'auto',
      'min-width': '0',
      'max-width': 'none',
      'white-space': 'normal',
      ...wrap,
    })
    for (const element of cell.querySelectorAll<HTMLElement>('[style], [width], [colwidth], [data-colwidth]')) {
      // Nested tables have their own turn in `normalizeExportTables`, and formulas depend on the
      // inline sizes of their parts.
      if (element.closest('table') !== table || element.closest('.katex')) continue
      // Media keep their own width, limited to the cell. The automatic height preserves their
      // proportions.
      const isMedia = /^(?:img|video|svg|canvas)$/i.test(element.nodeName)
      if (!isMedia) stripTableWidthAttributes(element)
      forceStyles(element, {
        'max-width': '100%',
        'min-width': '0',
        ...(isMedia ? { height: 'auto' } : wrap),
      })
    }
  }
}

export function setColumnWidths(table: HTMLTableElement, percentages: readonly number[]): void {
  // Removes the old columns first, since theirs would count in addition to the new ones.
  for (const group of table.querySelectorAll(':scope > colgroup, :scope > col')) group.remove()
  const group = table.ownerDocument.createElement('colgroup')
  for (const percentage of percentages) {
    const column = table.ownerDocument.createElement('col')
    forceStyles(column, { width: `${percentage}%`, 'min-width': '0', 'max-width': 'none' })
    group.append(column)
  }
  // HTML requires a `colgroup` to stand after the caption and before the rows. In a table without
  // other children, it is appended.
  const first = [...table.children].find(({ nodeName }) => nodeName !== 'CAPTION')
  table.insertBefore(group, first ?? null)
}

function stripTableWidthAttributes(element: HTMLElement): void {
  for (const name of widthAttributes) element.removeAttribute(name)
  for (const name of widthStyles) element.style.removeProperty(name)
}

/**
 * As important inline styles, these also override `!important` rules of style sheets.
 */
export function forceStyles(element: HTMLElement, styles: Record<string, string>): void {
  for (const [name, value] of Object.entries(styles)) element.style.setProperty(name, value, 'important')
}

/** Tables that are wider than the page. `available`: the width if the parent has none, in pixels. */
export function findOverflowingTables(body: Element, available = 682, tolerance = 1): HTMLTableElement[] {
  return [...body.querySelectorAll('table')].filter((table) => {
    const width = (table.parentElement?.clientWidth || available) + tolerance
    // With fixed columns, the table itself may fit while its content sticks out, which only
    // `scrollWidth` shows. By default, the limit is 682 + 1 = 683 pixels if the parent has no
    // width.
    return table.scrollWidth > width || table.getBoundingClientRect().width > width
  })
}
