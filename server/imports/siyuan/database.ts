import { escapeHtmlText as asHtml } from '@/content/escapeHtml'
import { localTime } from '../../requests/clientTime'
import type { DocumentContext } from './document'
import { listIn, recordIn, type SiyuanNode, textIn } from './nodes'

const computed = new Set(['rollup', 'lineNumber', 'relation'])

/** Converts a database to a table, without computed columns. */
export function writeDatabase(
  database: SiyuanNode,
  { file, link }: Pick<DocumentContext, 'file' | 'link'>,
  zone: string,
): string {
  const columns = listIn(database, 'keyValues').map((entry) => {
    const key = recordIn(entry, 'key')
    const values = new Map(listIn(entry, 'values').map((value) => [textIn(value, 'blockID'), value]))
    return { id: textIn(key, 'id'), name: textIn(key, 'name'), type: textIn(key, 'type'), values }
  })
  const view = listIn(database, 'views')[0]
  const settings = recordIn(view, 'table')
  const order = listIn(settings, 'columns')
  const shown = order.length > 0 ? order.filter(({ hidden }) => hidden !== true) : columns
  const used = shown
    .flatMap((column) => columns.find(({ id }) => id === textIn(column as SiyuanNode, 'id')) ?? [])
    .filter(({ type }) => !computed.has(type))
  const rowIds = idsIn(view, 'itemIds') ??
    idsIn(settings, 'rowIds') ?? [...(columns.find(({ type }) => type === 'block')?.values.keys() ?? [])]
  if (used.length === 0) return ''
  const titles = used.map(({ name }) => `<th>${asHtml(name)}</th>`).join('')
  const rows = rowIds.map((id) => {
    const cells = used.map(({ type, values }) => `<td>${textOf(type, values.get(id))}</td>`)
    return `<tr>${cells.join('')}</tr>`
  })
  const name = textIn(database, 'name').trim()
  const body = rows.length > 0 ? `<tbody>${rows.join('')}</tbody>` : ''
  return `${name && `<p><strong>${asHtml(name)}</strong></p>`}<table><thead><tr>${titles}</tr></thead>${body}</table>`

  function textOf(type: string, value: SiyuanNode | undefined): string {
    const own = recordIn(value, type)
    if (!value) return ''
    switch (type) {
      case 'block': {
        const text = lines(textIn(own, 'content'))
        const href = value.isDetached === true ? undefined : link(textIn(own, 'id') || textIn(value, 'blockID'))
        return href && text ? `<a href="${href}" rel="sorna-title-alias">${text}</a>` : text
      }
      case 'number':
        return own?.isNotEmpty === false ? '' : asHtml(textIn(own, 'formattedContent') || String(own?.content ?? ''))
      case 'date':
      case 'created':
      case 'updated':
        return [own?.content, own?.hasEndDate === false ? undefined : own?.content2]
          .flatMap((time) => (typeof time === 'number' && time > 0 ? dayOf(time, own?.isNotTime === true) : []))
          .join(' – ')
      case 'select':
      case 'mSelect':
        return listIn(value, 'mSelect')
          .map((choice) => asHtml(textIn(choice, 'content')))
          .join(', ')
      case 'mAsset':
        return listIn(value, 'mAsset')
          .map((asset) => {
            const path = textIn(asset, 'content')
            const found = file(path)
            const name = asHtml(textIn(asset, 'name') || found?.name || path)
            const address = found?.address ?? (/^https?:/i.test(path) ? asHtml(path) : '')
            return address ? `<a href="${address}">${name}</a>` : name
          })
          .join('<br>')
      case 'checkbox':
        return own?.checked === true ? '☑' : '☐'
      case 'url': {
        const address = textIn(own, 'content')
        return /^https?:/i.test(address) ? `<a href="${asHtml(address)}">${asHtml(address)}</a>` : asHtml(address)
      }
      default:
        return lines(textIn(own, 'content'))
    }
  }

  function dayOf(time: number, isDay: boolean): string {
    return localTime(zone, new Date(Math.min(time, 8e15)))
      .slice(0, isDay ? 10 : 16)
      .replace('T', ' ')
  }
}

const lines = (text: string) => asHtml(text).replace(/\r?\n/g, '<br>')

function idsIn(node: SiyuanNode | undefined, name: string): string[] | undefined {
  const ids = node?.[name]
  return Array.isArray(ids) && ids.length > 0 ? ids.filter((id) => typeof id === 'string') : undefined
}
