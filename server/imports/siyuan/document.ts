import { escapeHtmlText as asHtml } from '@/content/escapeHtml'
import { noteLinkRel } from '@/content/noteLink'
import { noteTags } from '@/content/noteTags'
import { clamp } from '@/lib/clamp'
import { childOf, childrenOf, decode, numberIn, propertyOf, recordIn, type SiyuanNode, textIn, typeOf } from './nodes'

export interface PlacedFile {
  id: string
  address: string
  name: string
  mimeType: string
  size: number
}

export interface DocumentContext {
  /** undefined: the archive doesn't contain the file. */
  file(path: string): PlacedFile | undefined
  /** The new URL of a block or document. undefined: the archive doesn't contain it. */
  link(blockId: string): string | undefined
  /** The new id of a block that links refer to. */
  anchor(blockId: string): string | undefined
  database(id: string): string
  /** Reports a node that was converted to a simpler form. */
  simplified(type: string): void
}

/** HTML elements of SiYuan's text marks, innermost first. */
const marks: readonly [word: string, tag: string][] = [
  ['code', 'code'],
  ['kbd', 'code'],
  ['sup', 'sup'],
  ['sub', 'sub'],
  ['mark', 'mark'],
  ['s', 's'],
  ['u', 'u'],
  ['em', 'em'],
  ['strong', 'strong'],
]

/** Older documents have a node for each mark. */
const olderMarks: Record<string, string> = {
  NodeStrong: 'strong',
  NodeEmphasis: 'em',
  NodeStrikethrough: 's',
  NodeMark: 'mark',
  NodeUnderline: 'u',
  NodeSup: 'sup',
  NodeSub: 'sub',
  NodeKbd: 'code',
}

const inlineTypes = new Set([
  ...Object.keys(olderMarks),
  'NodeText',
  'NodeTextMark',
  'NodeImage',
  'NodeEmoji',
  'NodeBackslash',
  'NodeCodeSpan',
  'NodeInlineMath',
  'NodeLink',
  'NodeBlockRef',
  'NodeTag',
  'NodeHTMLEntity',
  'NodeInlineHTML',
  'NodeBr',
])

/** Languages that SiYuan renders as diagrams. Their code may be escaped. */
const drawn = new Set(['mermaid', 'echarts', 'abc', 'plantuml', 'graphviz', 'flowchart', 'mindmap', 'chart'])

/** Video players that notes can embed. */
const players: readonly [address: RegExp, platform: string][] = [
  [/^https:\/\/player\.bilibili\.com\//i, 'bilibili'],
  [/^https:\/\/www\.youtube(?:-nocookie)?\.com\/embed\//i, 'youtube'],
  [/^https:\/\/player\.vimeo\.com\/video\//i, 'vimeo'],
  [/^https:\/\/v\.qq\.com\/txp\/iframe\//i, 'tencent'],
]

const open = new Set(['br', 'hr', 'img', 'source', 'col'])
const tag = /<(\/?)([a-z][a-z0-9]*)((?:\s(?:[^"'<>]|"[^"]*"|'[^']*')*)?)>/gi

/** Converts a document to HTML for `convertText`. Unknown nodes are kept as text. */
export function writeDocument(root: SiyuanNode, context: DocumentContext): string {
  const cover = /url\(\s*["']?(assets\/[^"')]+)/.exec(propertyOf(root, 'title-img'))?.[1]
  return (cover ? `<p>${picture(cover, '')}</p>` : '') + memoOf(root) + blocks(childrenOf(root))

  function blocks(nodes: readonly SiyuanNode[]): string {
    return nodes.map((node) => block(node) + memoOf(node)).join('')
  }

  function memoOf(node: SiyuanNode): string {
    const memo = propertyOf(node, 'memo').trim()
    if (!memo) return ''
    context.simplified('inline-memo')
    return `<p><em>${lines(memo)}</em></p>`
  }

  function idOf(node: SiyuanNode): string {
    const anchor = context.anchor(textIn(node, 'ID'))
    return anchor ? ` data-block-id="${anchor}"` : ''
  }

  function block(node: SiyuanNode): string {
    const type = typeOf(node)
    switch (type) {
      case 'NodeParagraph':
        return `<p${idOf(node)}>${inline(childrenOf(node))}</p>`
      case 'NodeHeading': {
        const level = clamp(numberIn(node, 'HeadingLevel') ?? 1, 1, 6)
        return `<h${level}${idOf(node)}>${inline(childrenOf(node))}</h${level}>`
      }
      case 'NodeList':
        return list(node)
      case 'NodeListItem':
        return blocks(childrenOf(node))
      case 'NodeBlockquote':
        return `<blockquote${idOf(node)}>${blocks(childrenOf(node))}</blockquote>`
      case 'NodeCallout':
        return callout(node)
      case 'NodeSuperBlock':
      case 'NodeDocument':
        return blocks(childrenOf(node))
      case 'NodeCodeBlock':
        return codeBlock(node)
      case 'NodeMathBlock': {
        const latex = asHtml(textIn(childOf(node, 'NodeMathBlockContent'), 'Data').trim())
        return latex && `<div data-math-block="true" data-latex="${latex}"${idOf(node)}>${latex}</div>`
      }
      case 'NodeTable':
        return table(node)
      case 'NodeThematicBreak':
        return '<hr>'
      case 'NodeHTMLBlock':
        return htmlBlock(textIn(node, 'Data'))
      case 'NodeVideo':
      case 'NodeAudio':
      case 'NodeIFrame':
      case 'NodeWidget':
        return embedded(type, node)
      case 'NodeBlockQueryEmbed':
        context.simplified(type)
        return code(decode(textIn(childOf(node, 'NodeBlockQueryEmbedScript'), 'Data')), 'sql')
      case 'NodeAttributeView':
        context.simplified(type)
        return context.database(textIn(node, 'AttributeViewID'))
      default:
        if (isSyntaxNode(type)) return ''
        if (inlineTypes.has(type)) return `<p>${inline([node])}</p>`
        context.simplified('unknown')
        return paragraphs(readableText(node))
    }
  }

  function list(node: SiyuanNode): string {
    const items = childrenOf(node).filter((child) => typeOf(child) === 'NodeListItem')
    const data = recordIn(node, 'ListData') ?? recordIn(items[0], 'ListData')
    const kind = numberIn(data, 'Typ') ?? 0
    if (kind === 3) {
      const tasks = items.map((item) => {
        const marker = childOf(item, 'NodeTaskListItemMarker')
        const isChecked = marker?.TaskListItemChecked === true
        return `<li data-type="taskItem" data-checked="${isChecked}"${idOf(item)}>${itemText(item)}</li>`
      })
      return `<ul data-type="taskList">${tasks.join('')}</ul>`
    }
    const entries = items.map((item) => `<li${idOf(item)}>${itemText(item)}</li>`).join('')
    if (kind !== 1) return `<ul>${entries}</ul>`
    const first = numberIn(data, 'Start') || numberIn(recordIn(items[0], 'ListData'), 'Num') || 1
    return `<ol${first === 1 ? '' : ` start="${first}"`}>${entries}</ol>`
  }

  function itemText(item: SiyuanNode): string {
    return blocks(childrenOf(item)) + memoOf(item)
  }

  /** Callouts are quotes that begin with "[!TIP]". */
  function callout(node: SiyuanNode): string {
    const written = textIn(node, 'CalloutType').toLowerCase()
    const kind = ['tip', 'note', 'important', 'warning', 'caution'].includes(written) ? written : 'note'
    const title = decode(textIn(node, 'CalloutTitle')).trim()
    const head = `[!${kind.toUpperCase()}]${title && title.toLowerCase() !== written ? ` ${asHtml(title)}` : ''}`
    return `<blockquote${idOf(node)}><p>${head}</p>${blocks(childrenOf(node))}</blockquote>`
  }

  function codeBlock(node: SiyuanNode): string {
    const info = textIn(childOf(node, 'NodeCodeBlockFenceInfoMarker'), 'CodeBlockInfo')
    const language = Buffer.from(info, 'base64').toString().trim().split(/\s/)[0] ?? ''
    const text = textIn(childOf(node, 'NodeCodeBlockCode'), 'Data')
    return code(drawn.has(language) ? decode(text) : text, language, idOf(node))
  }

  function code(text: string, language: string, id = ''): string {
    const name = /^[\w+#.-]+$/.test(language) ? ` class="language-${asHtml(language)}"` : ''
    return `<pre${id}><code${name}>${asHtml(text.replaceAll('\u200b', '').replace(/\n$/, ''))}</code></pre>`
  }

  function table(node: SiyuanNode): string {
    const aligns = Array.isArray(node.TableAligns) ? node.TableAligns : []
    const rowsIn = (parent: SiyuanNode) => childrenOf(parent).filter((child) => typeOf(child) === 'NodeTableRow')
    const row = (tag: string) => (line: SiyuanNode) => {
      const cells = childrenOf(line).filter((child) => typeOf(child) === 'NodeTableCell')
      const written = cells.map((cell, column) => {
        // Covered by a merged cell.
        if (/\bfn__none\b/.test(propertyOf(cell, 'class'))) return ''
        const align = ['', 'left', 'center', 'right'][Number(aligns[column])]
        const attributes = [
          ...['colspan', 'rowspan'].map((name) => {
            const span = Number(propertyOf(cell, name))
            return span > 1 && span <= 1000 ? ` ${name}="${Math.floor(span)}"` : ''
          }),
          align ? ` style="text-align: ${align}"` : '',
        ].join('')
        return `<${tag}${attributes}>${inline(childrenOf(cell))}</${tag}>`
      })
      return `<tr>${written.join('')}</tr>`
    }
    const head = childrenOf(node).filter((child) => typeOf(child) === 'NodeTableHead')
    const titles = head.flatMap(rowsIn).map(row('th')).join('')
    const body = rowsIn(node).map(row('td')).join('')
    if (!titles && !body) return ''
    return `<table${idOf(node)}>${titles && `<thead>${titles}</thead>`}${body && `<tbody>${body}</tbody>`}</table>`
  }

  /** Keeps valid HTML. Other source is shown as code, since unclosed elements would include the following blocks. */
  function htmlBlock(source: string): string {
    const html = withoutHidden(source.replaceAll('\u200b', ''))
    if (html !== undefined && isWhole(html)) return html
    context.simplified('unknown')
    return code(source, 'html')
  }

  function embedded(type: string, node: SiyuanNode): string {
    const source = sourceIn(textIn(node, 'Data'))
    const file = isLocal(source) ? context.file(source) : undefined
    const address = file?.address ?? source.replace(/^\/\//, 'https://')
    const player = players.find(([pattern]) => pattern.test(address))?.[1]
    if (type === 'NodeVideo' && (file || /^https?:/i.test(address))) {
      return video(address, 'file', 'file', idOf(node), file)
    }
    if (type === 'NodeIFrame' && player) return video(address, 'iframe', player, idOf(node))
    context.simplified(type)
    const name = file?.name ?? (nameOf(source) || type.slice(4))
    return `<p${idOf(node)}>${type === 'NodeWidget' ? asHtml(name) : fileLink(address, name)}</p>`
  }

  function fileLink(address: string, name: string): string {
    return /^(?:https?:|\/api\/)/i.test(address) ? `<a href="${asHtml(address)}">${asHtml(name)}</a>` : asHtml(name)
  }

  function picture(path: string, description: string, node?: SiyuanNode): string {
    const file = isLocal(path) ? context.file(path) : undefined
    const address = file?.address ?? path.replace(/^\/\//, 'https://')
    const label = description || file?.name || nameOf(path)
    if (!file && !/^(?:https?:|data:image\/)/i.test(address)) return asHtml(label)
    const width = Number.parseInt(
      /(?:^|;)\s*width:\s*(\d+)px/.exec(node ? propertyOf(node, 'style') : '')?.[1] ?? '',
      10,
    )
    const title = node && textIn(childOf(node, 'NodeLinkTitle'), 'Data')
    const attributes = `${title ? ` title="${asHtml(decode(title))}"` : ''}${width > 0 ? ` width="${width}"` : ''}`
    return `<img src="${asHtml(address)}" alt="${asHtml(description)}"${attributes}>`
  }

  function inline(nodes: readonly SiyuanNode[]): string {
    return nodes.map(span).join('')
  }

  function span(node: SiyuanNode): string {
    const type = typeOf(node)
    const data = textIn(node, 'Data')
    const wrap = olderMarks[type]
    if (wrap) return `<${wrap}>${inline(childrenOf(node))}</${wrap}>`
    switch (type) {
      case 'NodeText':
      case 'NodeLinkText':
      case 'NodeBlockRefText':
      case 'NodeBlockRefDynamicText':
        return lines(data)
      case 'NodeTextMark':
        return mark(node)
      case 'NodeImage': {
        const path = decode(textIn(childOf(node, 'NodeLinkDest'), 'Data'))
        return picture(path, clean(decode(textIn(childOf(node, 'NodeLinkText'), 'Data'))), node)
      }
      case 'NodeEmoji':
        return inline(childrenOf(node))
      case 'NodeEmojiUnicode':
      case 'NodeHTMLEntity':
        return asHtml(decode(data))
      case 'NodeEmojiImg': {
        const file = context.file(sourceIn(data).replace(/^\//, ''))
        return file ? `<img src="${file.address}" alt="${asHtml(file.name)}" width="20">` : ''
      }
      case 'NodeInlineHTML':
        return /^<br\b/i.test(data) ? '<br>' : ''
      case 'NodeBr':
      case 'NodeHardBreak':
      case 'NodeSoftBreak':
        return '<br>'
      case 'NodeCodeSpan':
        return `<code>${asHtml(decode(textIn(childOf(node, 'NodeCodeSpanContent'), 'Data')))}</code>`
      case 'NodeInlineMath':
        return formula(textIn(childOf(node, 'NodeInlineMathContent'), 'Data'))
      case 'NodeLink': {
        const href = decode(textIn(childOf(node, 'NodeLinkDest'), 'Data'))
        return link(href, inline(childrenOf(node).filter((child) => typeOf(child) !== 'NodeLinkDest')))
      }
      case 'NodeBlockRef': {
        const text = inline(childrenOf(node).filter((child) => typeOf(child) !== 'NodeBlockRefID'))
        return reference(textIn(childOf(node, 'NodeBlockRefID'), 'Data'), text)
      }
      case 'NodeKramdownSpanIAL':
      case 'NodeLinkTitle':
        return ''
      default:
        if (isSyntaxNode(type)) return ''
        return childrenOf(node).length > 0 ? inline(childrenOf(node)) : lines(data)
    }
  }

  function mark(node: SiyuanNode): string {
    const types = new Set(textIn(node, 'TextMarkType').split(/\s+/))
    if (types.has('inline-math')) return formula(decode(textIn(node, 'TextMarkInlineMathContent')))
    const text = clean(decode(textIn(node, 'TextMarkTextContent')))
    let html = lines(types.has('tag') ? `#${text.replace(/^#|#$/g, '')}` : text)
    if (!html) return ''
    for (const [word, tag] of marks) if (types.has(word)) html = `<${tag}>${html}</${tag}>`
    const style = colorsOf(propertyOf(node, 'style'))
    if (style) html = `<span style="${asHtml(style)}">${html}</span>`
    if (types.has('a')) html = link(decode(textIn(node, 'TextMarkAHref')), html, decode(textIn(node, 'TextMarkATitle')))
    if (types.has('block-ref')) html = reference(textIn(node, 'TextMarkBlockRefID'), html)
    if (types.has('file-annotation-ref')) {
      context.simplified('NodeFileAnnotationRef')
      html = link(textIn(node, 'TextMarkFileAnnotationRefID').replace(/\/[^/.]+$/, ''), html)
    }
    if (types.has('inline-memo')) {
      context.simplified('inline-memo')
      const memo = decode(textIn(node, 'TextMarkInlineMemoContent')).trim()
      if (memo) html += ` (${lines(memo)})`
    }
    return html
  }

  function formula(latex: string): string {
    const source = asHtml(latex.trim())
    return source && `<span data-math-inline="true" data-latex="${source}">${source}</span>`
  }

  function link(address: string, html: string, title = ''): string {
    const blockId = /^siyuan:\/\/blocks\/([\w-]+)/.exec(address)?.[1]
    if (blockId) return reference(blockId, html)
    const target = isLocal(address) ? context.file(address)?.address : address
    if (!target || !/^(?:https?:|mailto:|\/api\/)/i.test(target)) return html
    return `<a href="${asHtml(target)}"${title && ` title="${asHtml(title)}"`}>${html}</a>`
  }

  /** An alias link, which keeps its text. Search and lists don't know the text of links that show their target's title. */
  function reference(blockId: string, html: string): string {
    const href = context.link(blockId)
    return href ? `<a href="${href}" data-sorna-title-mode="alias" rel="${noteLinkRel('alias')}">${html}</a>` : html
  }
}

function video(address: string, kind: 'file' | 'iframe', platform: string, id: string, file?: PlacedFile): string {
  const about = file
    ? ` data-attachment-id="${file.id}" data-filename="${asHtml(file.name)}" data-mime-type="${asHtml(file.mimeType)}" data-size="${file.size}"`
    : ''
  const source = asHtml(address)
  return `<div data-video-platform="${platform}" data-kind="${kind}" data-src="${source}" data-original-url="${source}"${about}${id}></div>`
}

/** Nodes that only represent Markdown syntax. */
const isSyntaxNode = (type: string) => /(?:Marker|Brace|Bracket|Paren|Bang|Space|IAL)$/.test(type)

const clean = (text: string) => text.replaceAll('\u200b', '')

const lines = (text: string) => asHtml(clean(text)).replace(/\r?\n/g, '<br>')

export function paragraphs(text: string): string {
  return text
    .split('\n')
    .filter((line) => line.trim())
    .map((line) => `<p>${asHtml(line)}</p>`)
    .join('')
}

/** All text of a node, one line per block. */
export function readableText(node: SiyuanNode): string {
  const type = typeOf(node)
  if (isSyntaxNode(type)) return ''
  const own = type === 'NodeTextMark' ? decode(textIn(node, 'TextMarkTextContent')) : textIn(node, 'Data')
  const isLine =
    type === 'NodeParagraph' || type === 'NodeHeading' || type === 'NodeCodeBlock' || type === 'NodeTableRow'
  return (
    clean(own) +
    childrenOf(node)
      .map(readableText)
      .join(type === 'NodeTableRow' ? ' ' : '') +
    (isLine ? '\n' : '')
  )
}

const sourceIn = (html: string) => decode(/\ssrc\s*=\s*"([^"]*)"/i.exec(html)?.[1] ?? '').trim()

const isLocal = (path: string) => /^\/?(?:assets|emojis)\//.test(path)

function nameOf(path: string): string {
  return (
    path
      .replace(/[?#].*$/, '')
      .replace(/\/+$/, '')
      .split('/')
      .at(-1) ?? ''
  )
}

/** Keeps colours and font sizes, except CSS variables, which only SiYuan defines. */
function colorsOf(style: string): string {
  return style
    .split(';')
    .map((rule) => rule.trim())
    .filter(
      (rule) => /^(?:color|background-color|font-size)\s*:\s*[\w#(),.% -]+$/i.test(rule) && !rule.includes('var('),
    )
    .join('; ')
}

/** Removes comments, scripts and styles. undefined: one of them isn't closed. */
function withoutHidden(html: string): string | undefined {
  const beginning = /<!--|<(script|style)\b/gi
  let shown = ''
  let at = 0
  for (let found = beginning.exec(html); found; found = beginning.exec(html)) {
    const end = found[1] ? new RegExp(`</${found[1]}\\s*>`, 'gi') : /-->/g
    end.lastIndex = beginning.lastIndex
    if (!end.test(html)) return undefined
    shown += html.slice(at, found.index)
    at = end.lastIndex
    beginning.lastIndex = at
  }
  return shown + html.slice(at)
}

/** Whether all elements are allowed in notes and correctly closed. */
function isWhole(html: string): boolean {
  const above: string[] = []
  for (const [, end, name = '', rest = ''] of html.matchAll(tag)) {
    const tagName = name.toLowerCase()
    if (!noteTags.has(tagName)) return false
    if (open.has(tagName)) continue
    if (end) {
      if (above.pop() !== tagName) return false
    } else if (!rest.endsWith('/')) above.push(tagName)
    else return false
  }
  return above.length === 0 && !/<[a-z/!?]/i.test(html.replace(tag, ''))
}
