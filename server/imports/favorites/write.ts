/*
 * Turns a favorite into one HTML string. Its parts are rendered in order, and a last line names
 * the distinct sources. The kind and fields of a part decide its form: text, chat history, place,
 * link, or files with text. Chat histories arrive as XML, which is rewritten for an HTML parser,
 * searched by element name and rendered recursively. The callback that finds media files is passed
 * down to wherever a file is shown.
 */
import { parseFragment, type DefaultTreeAdapterTypes as Tree } from 'parse5'
import { escapeHtmlAttribute as escapeHtml } from '@/content/escapeHtml'
import type { Favorite, FavoritePart } from './read'

/** Returns the new URL of a file in the package. undefined: it is missing. */
type FindMediaUrl = (path: string) => string | undefined

/* Runs in the worker thread of `favorites/index.ts`, since chat histories may be very long. */

const maxDepth = 5
/**
 * Labels by `datatype` of a history item. A type without an entry adds no label, so only its texts
 * and place are shown.
 */
const placeholders: Record<string, string> = { 2: '[图片]', 3: '[语音]', 4: '[视频]', 5: '[视频]', 8: '[文件]' }

export function favoriteToHtml({ parts }: Favorite, findMediaUrl: FindMediaUrl): string {
  // The set keeps first-seen order and drops repeats: two parts that are both from "Ann" name her
  // once. Empty values are filtered out, and without any source the line is omitted.
  const sources = new Set(parts.flatMap(({ from, sender }) => [from, sender]).filter(Boolean))
  const source = sources.size > 0 ? `<p><em>${escapeHtml([...sources].join(' · '))}</em></p>` : ''
  return parts.map((part) => partToHtml(part, findMediaUrl)).join('') + source
}

function partToHtml(part: FavoritePart, findMediaUrl: FindMediaUrl): string {
  const { kind, renderType, title, content, url, history, media } = part
  if (kind.startsWith('text')) return toParagraphs(content)
  // A preview picture is left out if the same part also has its video, which would otherwise
  // appear twice.
  const files = media
    .filter(({ kind }) => kind !== 'video_thumb' || !media.some(({ kind }) => kind === 'video'))
    .map((file) => mediaToHtml(file.kind, findMediaUrl(file.path), file.title || title))
    .join('')
  if (kind === 'chat_history') {
    // An unreadable or empty history gives '', so the part falls back to its plain `content`.
    const items = history && historyToHtml(history)
    return `<p><strong>${escapeHtml(title)}</strong></p>${items || toParagraphs(content)}${files}`
  }
  if (part.place && renderType === 'location') return toParagraphs(`📍 ${part.place}`) + files
  // "[图片]" is a placeholder for the picture.
  const text = content === title || /^\[[^\]]{1,8}\]$/.test(content) ? '' : content
  // `text` is already '' here if the content repeats the title or is only a short label in
  // brackets, so neither appears below the link.
  if (url) return `<p><a href="${escapeHtml(url)}">${escapeHtml(title || url)}</a></p>${toParagraphs(text)}${files}`
  if (files) return files + toParagraphs(text)
  // The final `|| content` keeps a part from vanishing: with no title and the content "[图片]",
  // `text` is '' and the label itself is shown.
  return toParagraphs([title, text].filter(Boolean).join('\n') || content)
}

function mediaToHtml(kind: string, address: string | undefined, title: string): string {
  const name = escapeHtml(title || kind)
  // A missing file leaves its name in brackets, so that the reader can see that something was
  // there.
  if (!address) return `<p>[${name}]</p>`
  if (kind === 'image' || kind === 'emoji' || kind === 'video_thumb') return `<img src="${address}" alt="">`
  if (kind === 'video') return `<video src="${address}"></video>`
  return `<p><a href="${address}">${kind === 'voice' ? '🔊' : '📎'} ${name}</a></p>`
}

function toParagraphs(text: string): string {
  // Blank text gives '' rather than an empty paragraph, which lets callers use `||` for a
  // fallback. Blank lines within other text do become empty paragraphs.
  if (!text.trim()) return ''
  return text
    .split(/\r?\n/)
    .map((line) => `<p>${escapeHtml(line)}</p>`)
    .join('')
}

/** The messages of a chat, with author and time. '' if the XML is unreadable. */
function historyToHtml(xml: string, depth = 0): string {
  // `depth` is 0 for the outer history, so levels 0 to 5 are rendered and a sixth nesting gives
  // ''.
  if (depth > maxDepth || /<!(?:DOCTYPE|ENTITY)/i.test(xml)) return ''
  const root = parseFragment(xmlToHtml(xml))
  return findAll(root, 'dataitem')
    .map((item) => {
      const field = (name: string) => textIn(findAll(item, name)[0])
      const type = item.attrs.find(({ name }) => name === 'datatype')?.value ?? field('datatype')
      const author = [field('sourcename'), field('sourcetime')].filter(Boolean).join(' · ')
      const location = [field('poiname'), field('label')].filter(Boolean).join(' · ')
      // A nested history is read as the text of its element and parsed again as XML of its own,
      // one level deeper.
      const nested = findAll(item, 'recordxml')[0]
      const nestedHtml = nested && historyToHtml(textIn(nested) || '', depth + 1)
      const link = field('link')
      const texts = [field('datatitle'), field('datadesc')].filter(
        (one, index, all) => one && all.indexOf(one) === index,
      )
      // Only http and https addresses become links. With any other `link`, the item is shown as
      // paragraphs without the address.
      const message = /^https?:\/\//i.test(link)
        ? `<p><a href="${escapeHtml(link)}">${escapeHtml(texts.join(' ') || link)}</a></p>`
        : toParagraphs([placeholders[type], ...texts, location].filter(Boolean).join('\n'))
      const all = message + (nestedHtml || '')
      // An item without any content is dropped, even if its author and time are known.
      return all && `${author && `<p><strong>${escapeHtml(author)}</strong></p>`}<blockquote>${all}</blockquote>`
    })
    .join('')
}

/** Converts XML for the HTML parser. Prefixes element names, so that none has a meaning in HTML. */
function xmlToHtml(xml: string): string {
  // The order matters. CDATA is escaped first, before the later steps look for tags. Self-closing
  // tags are then expanded, since HTML ignores the slash on unknown elements and would nest what
  // follows. Prefixing comes last, to reach both tags: `<link/>` becomes `<link></link>`, then
  // `<x-link></x-link>`.
  return xml
    .replace(/<!\[CDATA\[([\s\S]*?)\]\]>/g, (_, text: string) => escapeHtml(text))
    .replace(/<\?[^>]*\?>/g, '')
    .replace(/<([a-z][\w.-]*)((?:\s[^<>]*)?)\/>/gi, '<$1$2></$1>')
    .replace(/<(\/?)([a-z])/gi, '<$1x-$2')
}

/** Finds the outermost elements of this name, since a history may contain another one. */
function findAll(node: Tree.ParentNode, name: string): Tree.Element[] {
  // The parser puts tag names in lower case, so `name` must be in lower case too. A match isn't
  // searched further.
  return node.childNodes.flatMap((child) =>
    'tagName' in child ? (child.tagName === `x-${name}` ? [child] : findAll(child, name)) : [],
  )
}

function textIn(node: Tree.ChildNode | undefined): string {
  if (!node) return ''
  if ('value' in node) return node.value
  return 'childNodes' in node ? node.childNodes.map(textIn).join('').trim() : ''
}
