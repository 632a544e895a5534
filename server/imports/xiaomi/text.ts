import { escapeHtmlAttribute as escapeHtml } from '@/content/escapeHtml'
import { sliceText } from '@/lib/sliceText'
import { parseJson } from '../../requests/json'
import { type ListItem, renderList } from '../nestedList'

/** Returns the new URL of a file. undefined: it could not be downloaded. */
type FindFileUrl = (fileId: string) => string | undefined

const mindMapPrefix = '<MiMind Prdfix>'
const htmlTags: Record<string, string> = { b: 'strong', i: 'em', u: 'u', delete: 's', background: 'mark' }

const knownTags = new Set(
  'b,i,u,delete,background,br,img,sound,video,text,size,mid-size,h3-size,center,left,right,ul,li,bullet,order,input'.split(
    ',',
  ),
)

const entities: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" }

/** Converts the cloud's markup to HTML, line by line. The text of a list item follows its marker. */
export function cloudTextToHtml(content: string, findFileUrl: FindFileUrl, mindMap = ''): string {
  const map = [content, mindMap].find((text) => text.trimStart().startsWith(mindMapPrefix))
  if (map) return mindMapToHtml(map) || paragraph(escapeHtml(map.replace(mindMapPrefix, '')))
  let html = ''
  let items: ListItem[] = []
  let isQuoted = false
  function endList(): void {
    html += renderList(items)
    items = []
  }
  for (const sourceLine of content.replace(/^\s*<new-format\s*\/>/, '').split(/\r?\n/)) {
    const opens = /<quote\b[^>]*>/.test(sourceLine)
    const closes = sourceLine.includes('</quote>')
    const line = sourceLine.replace(/<\/?quote\b[^>]*>/g, '')
    const item = listItemOf(line, findFileUrl)
    if (item) items.push(item)
    else endList()
    if (opens && !isQuoted) {
      html += '<blockquote>'
      isQuoted = true
    }
    if (!item && (line.trim() || !(opens || closes))) html += blockOf(line, findFileUrl)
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
export function titleFromContent(content: string): string {
  return sliceText(decode(content.replace(/<(?!\/?[a-z][\w-]*@)[^<>]*>/g, '')).trim(), 0, 50)
}

function listItemOf(line: string, findFileUrl: FindFileUrl): ListItem | undefined {
  const [, tag = '', attributes = '', rest = ''] = /^\s*<(bullet|order|input|li)\b([^>]*)>(.*)$/.exec(line) ?? []
  if (!tag) return undefined
  const level = Math.max(1, Number(attributeOf(attributes, 'indent')) || 1)
  const html = inline(rest, findFileUrl)
  if (tag === 'input') return { kind: 'task', level, html, isChecked: attributeOf(attributes, 'checked') === 'true' }
  if (tag !== 'order') return { kind: 'bullet', level, html }
  return { kind: 'order', level, html, start: Number(attributeOf(attributes, 'inputNumber')) || undefined }
}

function blockOf(line: string, findFileUrl: FindFileUrl): string {
  if (/^\s*<hr\b[^>]*>\s*$/.test(line)) return '<hr>'
  if (/^\s*<\/?ul\b[^>]*>\s*$/.test(line)) return ''
  const oldPicture = /^\s*☺\s*([^\s<]+)\s*(?:<0\/>)?(?:<([^>]*?)\/>)?\s*$/.exec(line)
  if (oldPicture) return paragraph(picture(oldPicture[1] ?? '', oldPicture[2] ?? '', findFileUrl))
  const tagName = /<size\b/.test(line) ? 'h1' : /<mid-size\b/.test(line) ? 'h2' : /<h3-size\b/.test(line) ? 'h3' : 'p'
  const alignment = /<(center|right)\b/.exec(line)?.[1]
  return `<${tagName}${alignment ? ` style="text-align: ${alignment}"` : ''}>${inline(line, findFileUrl)}</${tagName}>`
}

/** Drops unknown tags, but not their content. Without attributes and counterpart, they are text, such as <name>. */
function inline(text: string, findFileUrl: FindFileUrl): string {
  const open: string[] = []
  let html = ''
  const openedTags = new Set(Array.from(text.matchAll(/<([a-z][\w-]*)/gi), ([, tag]) => tag))
  const closedTags = new Set(Array.from(text.matchAll(/<\/([a-z][\w-]*)/gi), ([, tag]) => tag))
  for (const part of text.split(/(<\/?[a-z][\w-]*(?:\s[^<>]*|\/)?>)/i)) {
    const [, end = '', tag = '', attributes = ''] = /^<(\/?)([a-z][\w-]*)([^<>]*)>$/i.exec(part) ?? []
    const isText = !knownTags.has(tag) && !attributes && !(end ? openedTags : closedTags).has(tag)
    if (!tag || isText) {
      html += escapeHtml(decode(part))
      continue
    }
    const htmlTag = Object.hasOwn(htmlTags, tag) ? htmlTags[tag] : undefined
    const fileId = attributeOf(attributes, 'fileid')
    if (htmlTag && !end) {
      open.push(htmlTag)
      html += `<${htmlTag}>`
    } else if (htmlTag && open.includes(htmlTag)) {
      // Tags may overlap: closes the inner elements and opens them again.
      const inside = open.splice(open.lastIndexOf(htmlTag))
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
      html += picture(fileId || attributeOf(attributes, 'src'), attributeOf(attributes, 'imgdes'), findFileUrl)
    } else if ((tag === 'sound' || tag === 'video') && fileId) {
      const address = findFileUrl(fileId)
      const icon = tag === 'sound' ? '🔊' : '🎬'
      html += address
        ? `<a href="${escapeHtml(address)}">${icon} ${escapeHtml(fileId)}</a>`
        : `${icon} ${escapeHtml(fileId)}`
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

function picture(source: string, caption: string, findFileUrl: FindFileUrl): string {
  const address = /^https?:/.test(source) ? source : findFileUrl(source)
  if (address) return `<img src="${escapeHtml(address)}" alt="${escapeHtml(caption)}">`
  return `🖼 ${escapeHtml(caption)}`.trim()
}

const paragraph = (html: string) => `<p>${html}</p>`

function attributeOf(attributes: string, name: string): string {
  return decode(new RegExp(`\\b${name}\\s*=\\s*"([^"]*)"`, 'i').exec(attributes)?.[1] ?? '')
}

const decode = (text: string) => text.replace(/&(lt|gt|amp|quot|apos);/g, (_, name: string) => entities[name] ?? '')

interface MindNode {
  label?: unknown
  children?: unknown
}

/** Converts a mind map to nested lists. Its JSON contains a string with further JSON. '' if it is invalid. */
function mindMapToHtml(text: string): string {
  try {
    const outer = parseJson(text.trimStart().slice(mindMapPrefix.length)) as { content?: unknown }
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
    return items.some(({ html }) => html) ? renderList(items) : ''
  } catch {
    // The caller keeps the source as text.
    return ''
  }
}
