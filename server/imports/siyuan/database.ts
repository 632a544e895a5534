/*
 * Builds an HTML table from a SiYuan database, which stores its values by column and not by row.
 * The values of each column are first indexed by row id. The first view then decides which columns
 * and rows appear and in what order, and each cell is rendered by the type of its column. Files
 * and links are resolved by the caller's two callbacks.
 */
import { escapeHtmlText as escaped } from '@/content/escapeHtml'
import { localTime } from '../../requests/clientTime'
import type { DocumentContext } from './document'
import { listIn, recordIn, type SiyuanNode, textIn } from './nodes'

const computedTypes = new Set(['rollup', 'lineNumber', 'relation'])

/** Converts a database to a table, without computed columns. */
export function databaseToHtml(
  database: SiyuanNode,
  { findFile, findLink }: Pick<DocumentContext, 'findFile' | 'findLink'>,
  zone: string,
): string {
  const columns = listIn(database, 'keyValues').map((entry) => {
    const key = recordIn(entry, 'key')
    // The map gives each cell by row id without a search. If a row id occurs twice in a column,
    // the later value wins.
    const values = new Map(listIn(entry, 'values').map((value) => [textIn(value, 'blockID'), value]))
    return { id: textIn(key, 'id'), name: textIn(key, 'name'), type: textIn(key, 'type'), values }
  })
  const view = listIn(database, 'views')[0]
  const tableView = recordIn(view, 'table')
  const columnOrder = listIn(tableView, 'columns')
  // A view without a column list shows all columns in stored order.
  const visibleColumns = columnOrder.length > 0 ? columnOrder.filter(({ hidden }) => hidden !== true) : columns
  const usedColumns = visibleColumns
    .flatMap((column) => columns.find(({ id }) => id === textIn(column as SiyuanNode, 'id')) ?? [])
    .filter(({ type }) => !computedTypes.has(type))
  // Row ids come from the view, else from its table, else from the values of the `block` column.
  // `idsIn` returns undefined for an empty list, which is what lets `??` go on to the next source.
  const rowIds = idsIn(view, 'itemIds') ??
    idsIn(tableView, 'rowIds') ?? [...(columns.find(({ type }) => type === 'block')?.values.keys() ?? [])]
  if (usedColumns.length === 0) return ''
  const headerCells = usedColumns.map(({ name }) => `<th>${escaped(name)}</th>`).join('')
  const rows = rowIds.map((id) => {
    const cells = usedColumns.map(({ type, values }) => `<td>${valueToHtml(type, values.get(id))}</td>`)
    return `<tr>${cells.join('')}</tr>`
  })
  const name = textIn(database, 'name').trim()
  const body = rows.length > 0 ? `<tbody>${rows.join('')}</tbody>` : ''
  return `${name && `<p><strong>${escaped(name)}</strong></p>`}<table><thead><tr>${headerCells}</tr></thead>${body}</table>`

  function valueToHtml(type: string, value: SiyuanNode | undefined): string {
    // The content of a value is in a property named after its type, such as
    // `value.number.content`.
    const typed = recordIn(value, type)
    if (!value) return ''
    switch (type) {
      case 'block': {
        const text = toHtmlLines(textIn(typed, 'content'))
        const href = value.isDetached === true ? undefined : findLink(textIn(typed, 'id') || textIn(value, 'blockID'))
        return href && text ? `<a href="${href}" rel="sorna-title-alias">${text}</a>` : text
      }
      case 'number':
        // A cell marked as empty stays blank, while a real 0 is still shown as "0".
        return typed?.isNotEmpty === false
          ? ''
          : escaped(textIn(typed, 'formattedContent') || String(typed?.content ?? ''))
      case 'date':
      case 'created':
      case 'updated':
        // The end is dropped if `hasEndDate` is false. Times that are missing, zero or negative
        // are dropped as well, so a single date has no dash.
        return [typed?.content, typed?.hasEndDate === false ? undefined : typed?.content2]
          .flatMap((time) => (typeof time === 'number' && time > 0 ? dateOf(time, typed?.isNotTime === true) : []))
          .join(' – ')
      case 'select':
      case 'mSelect':
        return listIn(value, 'mSelect')
          .map((choice) => escaped(textIn(choice, 'content')))
          .join(', ')
      case 'mAsset':
        return listIn(value, 'mAsset')
          .map((asset) => {
            const path = textIn(asset, 'content')
            const found = findFile(path)
            const name = escaped(textIn(asset, 'name') || found?.name || path)
            // A path that is neither a stored file nor a web address leaves just the name.
            const address = found?.address ?? (/^https?:/i.test(path) ? escaped(path) : '')
            return address ? `<a href="${address}">${name}</a>` : name
          })
          .join('<br>')
      case 'checkbox':
        return typed?.checked === true ? '☑' : '☐'
      case 'url': {
        const address = textIn(typed, 'content')
        return /^https?:/i.test(address) ? `<a href="${escaped(address)}">${escaped(address)}</a>` : escaped(address)
      }
      default:
        return toHtmlLines(textIn(typed, 'content'))
    }
  }

  function dateOf(time: number, isDay: boolean): string {
    // Dates end at 8.64e15 milliseconds, and a larger time would give an invalid Date. Of
    // "2024-05-01T09:30:00", 10 characters keep the day and 16 give "2024-05-01 09:30".
    return localTime(zone, new Date(Math.min(time, 8e15)))
      .slice(0, isDay ? 10 : 16)
      .replace('T', ' ')
  }
}

const toHtmlLines = (text: string) => escaped(text).replace(/\r?\n/g, '<br>')

function idsIn(node: SiyuanNode | undefined, name: string): string[] | undefined {
  const ids = node?.[name]
  return Array.isArray(ids) && ids.length > 0 ? ids.filter((id) => typeof id === 'string') : undefined
}
