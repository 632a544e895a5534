import { escapeHtmlText as escapeHtml } from '@/content/escapeHtml'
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
    const values = new Map(listIn(entry, 'values').map((value) => [textIn(value, 'blockID'), value]))
    return { id: textIn(key, 'id'), name: textIn(key, 'name'), type: textIn(key, 'type'), values }
  })
  const view = listIn(database, 'views')[0]
  const tableView = recordIn(view, 'table')
  const columnOrder = listIn(tableView, 'columns')
  const visibleColumns = columnOrder.length > 0 ? columnOrder.filter(({ hidden }) => hidden !== true) : columns
  const usedColumns = visibleColumns
    .flatMap((column) => columns.find(({ id }) => id === textIn(column as SiyuanNode, 'id')) ?? [])
    .filter(({ type }) => !computedTypes.has(type))
  const rowIds = idsIn(view, 'itemIds') ??
    idsIn(tableView, 'rowIds') ?? [...(columns.find(({ type }) => type === 'block')?.values.keys() ?? [])]
  if (usedColumns.length === 0) return ''
  const headerCells = usedColumns.map(({ name }) => `<th>${escapeHtml(name)}</th>`).join('')
  const rows = rowIds.map((id) => {
    const cells = usedColumns.map(({ type, values }) => `<td>${valueToHtml(type, values.get(id))}</td>`)
    return `<tr>${cells.join('')}</tr>`
  })
  const name = textIn(database, 'name').trim()
  const body = rows.length > 0 ? `<tbody>${rows.join('')}</tbody>` : ''
  return `${name && `<p><strong>${escapeHtml(name)}</strong></p>`}<table><thead><tr>${headerCells}</tr></thead>${body}</table>`

  function valueToHtml(type: string, value: SiyuanNode | undefined): string {
    const typedValue = recordIn(value, type)
    if (!value) return ''
    switch (type) {
      case 'block': {
        const text = toHtmlLines(textIn(typedValue, 'content'))
        const href =
          value.isDetached === true ? undefined : findLink(textIn(typedValue, 'id') || textIn(value, 'blockID'))
        return href && text ? `<a href="${href}" rel="sorna-title-alias">${text}</a>` : text
      }
      case 'number':
        return typedValue?.isNotEmpty === false
          ? ''
          : escapeHtml(textIn(typedValue, 'formattedContent') || String(typedValue?.content ?? ''))
      case 'date':
      case 'created':
      case 'updated':
        return [typedValue?.content, typedValue?.hasEndDate === false ? undefined : typedValue?.content2]
          .flatMap((time) =>
            typeof time === 'number' && time > 0 ? formatTime(time, typedValue?.isNotTime === true) : [],
          )
          .join(' – ')
      case 'select':
      case 'mSelect':
        return listIn(value, 'mSelect')
          .map((choice) => escapeHtml(textIn(choice, 'content')))
          .join(', ')
      case 'mAsset':
        return listIn(value, 'mAsset')
          .map((asset) => {
            const path = textIn(asset, 'content')
            const found = findFile(path)
            const name = escapeHtml(textIn(asset, 'name') || found?.name || path)
            const address = found?.address ?? (/^https?:/i.test(path) ? escapeHtml(path) : '')
            return address ? `<a href="${address}">${name}</a>` : name
          })
          .join('<br>')
      case 'checkbox':
        return typedValue?.checked === true ? '☑' : '☐'
      case 'url': {
        const address = textIn(typedValue, 'content')
        return /^https?:/i.test(address)
          ? `<a href="${escapeHtml(address)}">${escapeHtml(address)}</a>`
          : escapeHtml(address)
      }
      default:
        return toHtmlLines(textIn(typedValue, 'content'))
    }
  }

  function formatTime(time: number, isDay: boolean): string {
    return localTime(zone, new Date(Math.min(time, 8e15)))
      .slice(0, isDay ? 10 : 16)
      .replace('T', ' ')
  }
}

const toHtmlLines = (text: string) => escapeHtml(text).replace(/\r?\n/g, '<br>')

function idsIn(node: SiyuanNode | undefined, name: string): string[] | undefined {
  const ids = node?.[name]
  return Array.isArray(ids) && ids.length > 0 ? ids.filter((id) => typeof id === 'string') : undefined
}
