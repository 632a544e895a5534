import { escapeHtmlAttribute as escapeHtml } from '@/content/escapeHtml'
import { parseJson } from '../../requests/json'
import { type ListItem, nestedList } from '../nestedList'

/** Returns the new URL of a file. undefined: it could not be downloaded. */
type FilePlace = (fileId: string) => string | undefined

const mindMark = '<MiMind Prdfix>'
const marks: Record<string, string> = { b: 'strong', i: 'em', u: 'u', delete: 's', background: 'mark' }

const known = new Set(
  'b,i,u,delete,background,br,img,sound,video,text,size,mid-size,h3-size,center,left,right,ul,li,bullet,order,input'.split(
    ',',
  ),
)

const entities: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" }

/** Converts the cloud's markup to HTML, line by line. The text of a list item follows its marker. */
export function cloudTextToHtml(content: string, place: FilePlace, mindMap = ''): string {
  const map = [content, mindMap].find((text) => text.trimStart().startsWith(mindMark))
  if (map) return mindMapToHtml(map) || paragraph(escapeHtml(map.replace(mindMark, '')))
  let html = ''
  let items: ListItem[] = []
  let isQuoted = false
  function endList(): void {
    html += nestedList(items)
    items = []
  }
  for (const written of content.replace(/^\s*<new-format\s*\/>/, '').split(/\r?\n/)) {
    const opens = /<quote\b[^>]*>/.test(written)
    const closes = written.includes('</quote>')
    const line = written.replace(/<\/?quote\b[^>]*>/g, '')
    const item = listItemOf(line, place)
    if (item) items.push(item)
    else endList()
    if (opens && !isQuoted) {
      html += '<blockquote>'
      isQuoted = true
    }
    if (!item && (line.trim() || !(opens || closes))) html += blockOf(line, place)
    if (closes && isQuoted) {
      endList()
      html += '</blockquote>'
      isQuoted = false
    }
  }
  endList()
  return isQuoted ? `${html}</blockquote>` : html
}

/** The title for a note without one: the first 50 characters of its text. */
export function plainStart(content: string): string {
  return plain(content.replace(/<(?!\/?[a-z][\w-]*@)[^<>]*>/g, ''))
    .trim()
    .slice(0, 50)
}

function listItemOf(line: string, place: FilePlace): ListItem | undefined {
  const [, tag = '', attributes = '', rest = ''] = /^\s*<(bullet|order|input|li)\b([^>]*)>(.*)$/.exec(line) ?? []
  if (!tag) return undefined
  const level = Math.max(1, Number(attributeOf(attributes, 'indent')) || 1)
  const html = inline(rest, place)
  if (tag === 'input') return { kind: 'task', level, html, isChecked: attributeOf(attributes, 'checked') === 'true' }
  if (tag !== 'order') return { kind: 'bullet', level, html }
  return { kind: 'order', level, html, start: Number(attributeOf(attributes, 'inputNumber')) || undefined }
}

function blockOf(line: string, place: FilePlace): string {
  if (/^\s*<hr\b[^>]*>\s*$/.test(line)) return '<hr>'
  if (/^\s*<\/?ul\b[^>]*>\s*$/.test(line)) return ''
  const old = /^\s*☺\s*([^\s<]+)\s*(?:<0\/>)?(?:<([^>]*?)\/>)?\s*$/.exec(line)
  if (old) return paragraph(picture(old[1] ?? '', old[2] ?? '', place))
  const heading = /<size\b/.test(line) ? 'h1' : /<mid-size\b/.test(line) ? 'h2' : /<h3-size\b/.test(line) ? 'h3' : 'p'
  const side = /<(center|right)\b/.exec(line)?.[1]
  return `<${heading}${side ? ` style="text-align: ${side}"` : ''}>${inline(line, place)}</${heading}>`
}

/**
 * Converts the markup within a line. Removes unknown tags, but keeps their content. Unknown tags without attributes that
 * have no counterpart are text, such as <ann@example.com>.
 */
function inline(text: string, place: FilePlace): string {
  const open: string[] = []
  let html = ''
  const begun = new Set(Array.from(text.matchAll(/<([a-z][\w-]*)/gi), ([, tag]) => tag))
  const ended = new Set(Array.from(text.matchAll(/<\/([a-z][\w-]*)/gi), ([, tag]) => tag))
  for (const part of text.split(/(<\/?[a-z][\w-]*(?:\s[^<>]*|\/)?>)/i)) {
    const [, end = '', tag = '', attributes = ''] = /^<(\/?)([a-z][\w-]*)([^<>]*)>$/i.exec(part) ?? []
    const isOwnText = !known.has(tag) && !attributes && !(end ? begun : ended).has(tag)
    if (!tag || isOwnText) {
      html += escapeHtml(plain(part))
      continue
    }
    const mark = Object.hasOwn(marks, tag) ? marks[tag] : undefined
    const file = attributeOf(attributes, 'fileid')
    if (mark && !end) {
      open.push(mark)
      html += `<${mark}>`
    } else if (mark && open.includes(mark)) {
      // Tags may overlap: closes the inner elements and opens them again.
      const inside = open.splice(open.lastIndexOf(mark))
      html += [...inside]
        .reverse()
        .map((name) => `</${name}>`)
        .join('')
      for (const name of inside.slice(1)) {
        open.push(name)
        html += `<${name}>`
      }
    } else if (tag === 'br') html += '<br>'
    else if (tag === 'img') {
      html += picture(file || attributeOf(attributes, 'src'), attributeOf(attributes, 'imgdes'), place)
    } else if ((tag === 'sound' || tag === 'video') && file) {
      const address = place(file)
      const icon = tag === 'sound' ? '🔊' : '🎬'
      html += address
        ? `<a href="${escapeHtml(address)}">${icon} ${escapeHtml(file)}</a>`
        : `${icon} ${escapeHtml(file)}`
    }
  }
  return (
    html +
    [...open]
      .reverse()
      .map((name) => `</${name}>`)
      .join('')
  )
}

function picture(source: string, caption: string, place: FilePlace): string {
  const address = /^https?:/.test(source) ? source : place(source)
  if (address) return `<img src="${escapeHtml(address)}" alt="${escapeHtml(caption)}">`
  return `🖼 ${escapeHtml(caption)}`.trim()
}

const paragraph = (html: string) => `<p>${html}</p>`

function attributeOf(attributes: string, name: string): string {
  return plain(new RegExp(`\\b${name}\\s*=\\s*"([^"]*)"`, 'i').exec(attributes)?.[1] ?? '')
}

const plain = (text: string) => text.replace(/&(lt|gt|amp|quot|apos);/g, (_, name: string) => entities[name] ?? '')

interface MindNode {
  label?: unknown
  children?: unknown
}

/** Converts a mind map to nested lists. Its JSON contains a string with further JSON. '' if it is invalid. */
function mindMapToHtml(text: string): string {
  try {
    const outer = parseJson(text.trimStart().slice(mindMark.length)) as { content?: unknown }
    const inner = (typeof outer.content === 'string' ? parseJson(outer.content) : (outer.content ?? outer)) as {
      data?: unknown
    }
    const items: ListItem[] = []
    function add(node: MindNode, level: number): void {
      items.push({ kind: 'bullet', level, html: escapeHtml(String(node.label ?? '')) })
      for (const child of Array.isArray(node.children) ? node.children : []) {
        if (child && level < 50) add(child as MindNode, level + 1)
      }
    }
    for (const root of [inner.data ?? inner].flat()) if (root) add(root as MindNode, 1)
    return items.some(({ html }) => html) ? nestedList(items) : ''
  } catch {
    // The caller keeps the source as text.
    return ''
  }
}
