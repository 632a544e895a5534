/*
 * Renders a SiYuan syntax tree as one HTML string by recursion. `renderBlock` handles blocks and
 * passes their text content to `renderInlineNode`, while containers go back to `renderBlocks`.
 * Whatever the tree can't answer, such as the address of a file or the target of a link, comes
 * from the `DocumentContext`, which also receives reports of simplified nodes. Each function
 * returns its HTML, so the output follows the order of the tree. Parameters named `html` hold
 * finished markup, whereas other text is still to be escaped.
 */
import { escapeHtmlText as escaped } from '@/content/escapeHtml'
import { htmlTags } from '@/content/htmlTags'
import { noteLinkRel } from '@/content/noteLink'
import { clamp } from '@/lib/clamp'
import {
  childOf,
  childrenOf,
  decodeEntities,
  numberIn,
  propertyOf,
  recordIn,
  type SiyuanNode,
  textIn,
  typeOf,
} from './nodes'

export interface StoredFile {
  id: string
  /**
   * Must begin with `http:`, `https:` or `/api/`, or else `linkTo` and `renderFileLink` keep only
   * the text.
   */
  address: string
  name: string
  mimeType: string
  size: number
}

/**
 * The find methods return undefined for unknown targets. The renderer then falls back to plain
 * text, to the original address or to no attribute, and the import goes on.
 */
export interface DocumentContext {
  findFile(path: string): StoredFile | undefined
  findLink(blockId: string): string | undefined
  /** The new id of a block that links refer to. */
  findAnchor(blockId: string): string | undefined
  /**
   * Returns finished HTML, which is inserted as it is.
   */
  renderDatabase(id: string): string
  /** Reports a node that was converted to a simpler form. */
  reportSimplified(type: string): void
}

/** HTML elements of SiYuan's text marks, innermost first. */
const markTags: readonly [word: string, tag: string][] = [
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
const olderMarkTags: Record<string, string> = {
  NodeStrong: 'strong',
  NodeEmphasis: 'em',
  NodeStrikethrough: 's',
  NodeMark: 'mark',
  NodeUnderline: 'u',
  NodeSup: 'sup',
  NodeSub: 'sub',
  NodeKbd: 'code',
}

/**
 * Inline nodes can also turn up where a block is expected. `renderBlock` puts these into a
 * paragraph of their own, so that they keep their formatting and aren't reported as unknown.
 */
const inlineTypes = new Set([
  ...Object.keys(olderMarkTags),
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
const diagramLanguages = new Set(['mermaid', 'echarts', 'abc', 'plantuml', 'graphviz', 'flowchart', 'mindmap', 'chart'])

/** Video players that notes can embed. */
const players: readonly [address: RegExp, platform: string][] = [
  [/^https:\/\/player\.bilibili\.com\//i, 'bilibili'],
  [/^https:\/\/www\.youtube(?:-nocookie)?\.com\/embed\//i, 'youtube'],
  [/^https:\/\/player\.vimeo\.com\/video\//i, 'vimeo'],
  [/^https:\/\/v\.qq\.com\/txp\/iframe\//i, 'tencent'],
]

/**
 * These have no closing tag, so `isWellFormed` doesn't wait for one.
 */
const voidElements = new Set(['br', 'hr', 'img', 'source', 'col'])
/**
 * The groups are the slash of a closing tag, the name and the attributes. Quoted values are
 * matched as a whole, so a `>` inside them doesn't end the tag. Sharing this global pattern is
 * fine for `matchAll`, which works on a copy, and for `replace`, which starts at 0. `test` or
 * `exec` would leave a `lastIndex` behind.
 */
const tag = /<(\/?)([a-z][a-z0-9]*)((?:\s(?:[^"'<>]|"[^"]*"|'[^']*')*)?)>/gi

/** Converts a document to HTML for `convertText`. Unknown nodes are kept as text. */
export function documentToHtml(root: SiyuanNode, context: DocumentContext): string {
  // The property holds CSS. Only an image below `assets/` becomes a cover, so a colour gradient
  // gives none.
  const cover = /url\(\s*["']?(assets\/[^"')]+)/.exec(propertyOf(root, 'title-img'))?.[1]
  return (cover ? `<p>${imgHtml(cover, '')}</p>` : '') + renderMemo(root) + renderBlocks(childrenOf(root))

  function renderBlocks(nodes: readonly SiyuanNode[]): string {
    // The memo of a block becomes a paragraph right after it. List items don't pass through here,
    // so `renderListItem` adds theirs.
    return nodes.map((node) => renderBlock(node) + renderMemo(node)).join('')
  }

  function renderMemo(node: SiyuanNode): string {
    const memo = propertyOf(node, 'memo').trim()
    if (!memo) return ''
    context.reportSimplified('inline-memo')
    return `<p><em>${toHtmlLines(memo)}</em></p>`
  }

  function blockIdAttribute(node: SiyuanNode): string {
    // Only a block with an anchor gets the attribute. It starts with a space, so that callers can
    // append it directly to a tag name.
    const anchor = context.findAnchor(textIn(node, 'ID'))
    return anchor ? ` data-block-id="${anchor}"` : ''
  }

  function renderBlock(node: SiyuanNode): string {
    const type = typeOf(node)
    switch (type) {
      case 'NodeParagraph':
        return `<p${blockIdAttribute(node)}>${renderInlineNodes(childrenOf(node))}</p>`
      case 'NodeHeading': {
        // A missing level counts as 1, and others are limited to the range of HTML headings: 0
        // becomes 1 and 9 becomes 6.
        const level = clamp(numberIn(node, 'HeadingLevel') ?? 1, 1, 6)
        return `<h${level}${blockIdAttribute(node)}>${renderInlineNodes(childrenOf(node))}</h${level}>`
      }
      case 'NodeList':
        return renderList(node)
      case 'NodeListItem':
        // `renderList` renders its items itself. An item that gets here has no list around it, so
        // only its content is kept.
        return renderBlocks(childrenOf(node))
      case 'NodeBlockquote':
        return `<blockquote${blockIdAttribute(node)}>${renderBlocks(childrenOf(node))}</blockquote>`
      case 'NodeCallout':
        return renderCallout(node)
      case 'NodeSuperBlock':
      case 'NodeDocument':
        return renderBlocks(childrenOf(node))
      case 'NodeCodeBlock':
        return renderCodeBlock(node)
      case 'NodeMathBlock': {
        const latex = escaped(textIn(childOf(node, 'NodeMathBlockContent'), 'Data').trim())
        return latex && `<div data-math-block="true" data-latex="${latex}"${blockIdAttribute(node)}>${latex}</div>`
      }
      case 'NodeTable':
        return renderTable(node)
      case 'NodeThematicBreak':
        return '<hr>'
      case 'NodeHTMLBlock':
        return renderHtmlBlock(textIn(node, 'Data'))
      case 'NodeVideo':
      case 'NodeAudio':
      case 'NodeIFrame':
      case 'NodeWidget':
        return renderEmbed(type, node)
      case 'NodeBlockQueryEmbed':
        context.reportSimplified(type)
        // The query is kept as SQL code, since its results aren't part of the node.
        return renderCode(decodeEntities(textIn(childOf(node, 'NodeBlockQueryEmbedScript'), 'Data')), 'sql')
      case 'NodeAttributeView':
        context.reportSimplified(type)
        return context.renderDatabase(textIn(node, 'AttributeViewID'))
      default:
        // Must come before the fallback below, which would report plain syntax markers as unknown
        // nodes.
        if (isSyntaxNode(type)) return ''
        if (inlineTypes.has(type)) return `<p>${renderInlineNodes([node])}</p>`
        context.reportSimplified('unknown')
        return toParagraphs(extractText(node))
    }
  }

  function renderList(node: SiyuanNode): string {
    const items = childrenOf(node).filter((child) => typeOf(child) === 'NodeListItem')
    // The list data may be on the list or only on its items, in which case the first item decides
    // for the whole list. Type 3 gives a task list, 1 a numbered list and all others a bullet
    // list.
    const data = recordIn(node, 'ListData') ?? recordIn(items[0], 'ListData')
    const kind = numberIn(data, 'Typ') ?? 0
    if (kind === 3) {
      const tasks = items.map((item) => {
        const marker = childOf(item, 'NodeTaskListItemMarker')
        const isChecked = marker?.TaskListItemChecked === true
        return `<li data-type="taskItem" data-checked="${isChecked}"${blockIdAttribute(item)}>${renderListItem(item)}</li>`
      })
      return `<ul data-type="taskList">${tasks.join('')}</ul>`
    }
    const entries = items.map((item) => `<li${blockIdAttribute(item)}>${renderListItem(item)}</li>`).join('')
    if (kind !== 1) return `<ul>${entries}</ul>`
    // `||` also passes over 0, so a list with `Start` 0 whose first item has `Num` 4 begins at 4.
    // Without either number it begins at 1.
    const first = numberIn(data, 'Start') || numberIn(recordIn(items[0], 'ListData'), 'Num') || 1
    return `<ol${first === 1 ? '' : ` start="${first}"`}>${entries}</ol>`
  }

  function renderListItem(item: SiyuanNode): string {
    // The memo has to be inside the `<li>`, because a paragraph between two items would be invalid
    // in a list.
    return renderBlocks(childrenOf(item)) + renderMemo(item)
  }

  /** Callouts are quotes that begin with "[!TIP]". */
  function renderCallout(node: SiyuanNode): string {
    const type = textIn(node, 'CalloutType').toLowerCase()
    const kind = ['tip', 'note', 'important', 'warning', 'caution'].includes(type) ? type : 'note'
    const title = decodeEntities(textIn(node, 'CalloutTitle')).trim()
    // A title that only repeats the type is left out. Type "tip" with the title "Tip" gives
    // "[!TIP]", and with the title "Read this" it gives "[!TIP] Read this".
    const head = `[!${kind.toUpperCase()}]${title && title.toLowerCase() !== type ? ` ${escaped(title)}` : ''}`
    return `<blockquote${blockIdAttribute(node)}><p>${head}</p>${renderBlocks(childrenOf(node))}</blockquote>`
  }

  function renderCodeBlock(node: SiyuanNode): string {
    const info = textIn(childOf(node, 'NodeCodeBlockFenceInfoMarker'), 'CodeBlockInfo')
    // The info text is stored as base64: "anM=" is "js". Only its first word is the language, and
    // whatever follows is dropped.
    const language = Buffer.from(info, 'base64').toString().trim().split(/\s/)[0] ?? ''
    const text = textIn(childOf(node, 'NodeCodeBlockCode'), 'Data')
    // Other code isn't decoded, because an `&amp;` in it may be meant literally.
    return renderCode(diagramLanguages.has(language) ? decodeEntities(text) : text, language, blockIdAttribute(node))
  }

  function renderCode(text: string, language: string, id = ''): string {
    // The pattern admits names such as "c++", "c#" and "objective-c". With any other text the code
    // block has no language.
    const name = /^[\w+#.-]+$/.test(language) ? ` class="language-${escaped(language)}"` : ''
    // Removes one final newline at most, so blank lines that end the code on purpose keep all but
    // the last.
    return `<pre${id}><code${name}>${escaped(text.replaceAll('\u200b', '').replace(/\n$/, ''))}</code></pre>`
  }

  function renderTable(node: SiyuanNode): string {
    const aligns = Array.isArray(node.TableAligns) ? node.TableAligns : []
    // Looks at direct children only. The rows of the header are inside `NodeTableHead` and
    // therefore don't appear again in the body.
    const rowsIn = (parent: SiyuanNode) => childrenOf(parent).filter((child) => typeOf(child) === 'NodeTableRow')
    const row = (tag: string) => (line: SiyuanNode) => {
      const cells = childrenOf(line).filter((child) => typeOf(child) === 'NodeTableCell')
      const cellsHtml = cells.map((cell, column) => {
        // Covered by a merged cell.
        if (/\bfn__none\b/.test(propertyOf(cell, 'class'))) return ''
        // The alignment is an index into this list, so 2 means centred. A column without an entry
        // gives NaN and no style. Covered cells return '' but still count in `column`, which keeps
        // the following cells on their own alignment.
        const align = ['', 'left', 'center', 'right'][Number(aligns[column])]
        const attributes = [
          ...['colspan', 'rowspan'].map((name) => {
            const span = Number(propertyOf(cell, name))
            // Spans of 1, above 1000 or without a number give no attribute. NaN fails both
            // comparisons.
            return span > 1 && span <= 1000 ? ` ${name}="${Math.floor(span)}"` : ''
          }),
          align ? ` style="text-align: ${align}"` : '',
        ].join('')
        return `<${tag}${attributes}>${renderInlineNodes(childrenOf(cell))}</${tag}>`
      })
      return `<tr>${cellsHtml.join('')}</tr>`
    }
    const head = childrenOf(node).filter((child) => typeOf(child) === 'NodeTableHead')
    const titles = head.flatMap(rowsIn).map(row('th')).join('')
    const body = rowsIn(node).map(row('td')).join('')
    if (!titles && !body) return ''
    return `<table${blockIdAttribute(node)}>${titles && `<thead>${titles}</thead>`}${body && `<tbody>${body}</tbody>`}</table>`
  }

  /** Keeps valid HTML. Other source is shown as code, since unclosed elements would include the following blocks. */
  function renderHtmlBlock(source: string): string {
    // Scripts and comments go first, since a tag inside their text would upset the check for
    // closed elements.
    const html = removeHiddenElements(source.replaceAll('\u200b', ''))
    if (html !== undefined && isWellFormed(html)) return html
    context.reportSimplified('unknown')
    return renderCode(source, 'html')
  }

  function renderEmbed(type: string, node: SiyuanNode): string {
    const source = findSource(textIn(node, 'Data'))
    const file = isLocal(source) ? context.findFile(source) : undefined
    // Addresses without a protocol, which start with `//`, would otherwise depend on the page that
    // shows the note.
    const address = file?.address ?? source.replace(/^\/\//, 'https://')
    const player = players.find(([pattern]) => pattern.test(address))?.[1]
    // Videos need a stored file or a web address, and frames a known player. Everything else
    // becomes a paragraph with a link or just a name.
    if (type === 'NodeVideo' && (file || /^https?:/i.test(address))) {
      return videoHtml(address, 'file', 'file', blockIdAttribute(node), file)
    }
    if (type === 'NodeIFrame' && player) return videoHtml(address, 'iframe', player, blockIdAttribute(node))
    context.reportSimplified(type)
    // Without a file or a usable path, the name is the type without "Node", such as "Audio".
    const name = file?.name ?? (nameOf(source) || type.slice(4))
    return `<p${blockIdAttribute(node)}>${type === 'NodeWidget' ? escaped(name) : renderFileLink(address, name)}</p>`
  }

  function renderFileLink(address: string, name: string): string {
    return /^(?:https?:|\/api\/)/i.test(address) ? `<a href="${escaped(address)}">${escaped(name)}</a>` : escaped(name)
  }

  function imgHtml(path: string, description: string, node?: SiyuanNode): string {
    const file = isLocal(path) ? context.findFile(path) : undefined
    const address = file?.address ?? path.replace(/^\/\//, 'https://')
    const label = description || file?.name || nameOf(path)
    // An image that can't be loaded from a note leaves its description or file name as text.
    if (!file && !/^(?:https?:|data:image\/)/i.test(address)) return escaped(label)
    // Only widths in pixels count: "width: 300px;" gives 300, while a percentage gives NaN and no
    // attribute. The start of the pattern keeps `max-width` from matching.
    const width = Number.parseInt(
      /(?:^|;)\s*width:\s*(\d+)px/.exec(node ? propertyOf(node, 'style') : '')?.[1] ?? '',
      10,
    )
    const title = node && textIn(childOf(node, 'NodeLinkTitle'), 'Data')
    const attributes = `${title ? ` title="${escaped(decodeEntities(title))}"` : ''}${width > 0 ? ` width="${width}"` : ''}`
    // `alt` gets the description alone, so a file name isn't presented as one.
    return `<img src="${escaped(address)}" alt="${escaped(description)}"${attributes}>`
  }

  function renderInlineNodes(nodes: readonly SiyuanNode[]): string {
    return nodes.map(renderInlineNode).join('')
  }

  function renderInlineNode(node: SiyuanNode): string {
    const type = typeOf(node)
    const data = textIn(node, 'Data')
    const wrap = olderMarkTags[type]
    if (wrap) return `<${wrap}>${renderInlineNodes(childrenOf(node))}</${wrap}>`
    switch (type) {
      case 'NodeText':
      case 'NodeLinkText':
      case 'NodeBlockRefText':
      case 'NodeBlockRefDynamicText':
        return toHtmlLines(data)
      case 'NodeTextMark':
        return renderTextMark(node)
      case 'NodeImage': {
        const path = decodeEntities(textIn(childOf(node, 'NodeLinkDest'), 'Data'))
        return imgHtml(path, stripZeroWidth(decodeEntities(textIn(childOf(node, 'NodeLinkText'), 'Data'))), node)
      }
      case 'NodeEmoji':
        return renderInlineNodes(childrenOf(node))
      case 'NodeEmojiUnicode':
      case 'NodeHTMLEntity':
        return escaped(decodeEntities(data))
      case 'NodeEmojiImg': {
        // The slash is removed because the path is passed on relative to the data folder, and an
        // emoji without a file is left out.
        const file = context.findFile(findSource(data).replace(/^\//, ''))
        return file ? `<img src="${file.address}" alt="${escaped(file.name)}" width="20">` : ''
      }
      case 'NodeInlineHTML':
        // Of inline HTML only line breaks are kept. Other tags are dropped.
        return /^<br\b/i.test(data) ? '<br>' : ''
      case 'NodeBr':
      case 'NodeHardBreak':
      case 'NodeSoftBreak':
        return '<br>'
      case 'NodeCodeSpan':
        return `<code>${escaped(decodeEntities(textIn(childOf(node, 'NodeCodeSpanContent'), 'Data')))}</code>`
      case 'NodeInlineMath':
        return renderFormula(textIn(childOf(node, 'NodeInlineMathContent'), 'Data'))
      case 'NodeLink': {
        const href = decodeEntities(textIn(childOf(node, 'NodeLinkDest'), 'Data'))
        // The destination is a child as well. Unless it is filtered out, the default case would
        // print the address as part of the link text. The same goes for the id of a block
        // reference below.
        return linkTo(href, renderInlineNodes(childrenOf(node).filter((child) => typeOf(child) !== 'NodeLinkDest')))
      }
      case 'NodeBlockRef': {
        const text = renderInlineNodes(childrenOf(node).filter((child) => typeOf(child) !== 'NodeBlockRefID'))
        return renderReference(textIn(childOf(node, 'NodeBlockRefID'), 'Data'), text)
      }
      case 'NodeKramdownSpanIAL':
      case 'NodeLinkTitle':
        return ''
      default:
        if (isSyntaxNode(type)) return ''
        // Unknown inline nodes keep the text of their children, or their own data if they have
        // none.
        return childrenOf(node).length > 0 ? renderInlineNodes(childrenOf(node)) : toHtmlLines(data)
    }
  }

  function renderTextMark(node: SiyuanNode): string {
    // One text mark can carry several types at once, such as "strong a". The wrappers below are
    // applied from the inside out, so their order decides the nesting: marks, style, link, then
    // the memo behind it.
    const types = new Set(textIn(node, 'TextMarkType').split(/\s+/))
    if (types.has('inline-math')) return renderFormula(decodeEntities(textIn(node, 'TextMarkInlineMathContent')))
    const text = stripZeroWidth(decodeEntities(textIn(node, 'TextMarkTextContent')))
    // Removes one `#` at each end and adds the leading one again, so "#idea#" and "idea" both
    // become "#idea".
    let html = toHtmlLines(types.has('tag') ? `#${text.replace(/^#|#$/g, '')}` : text)
    // Without text there is nothing to click or format, so no empty elements are created.
    if (!html) return ''
    for (const [word, tag] of markTags) if (types.has(word)) html = `<${tag}>${html}</${tag}>`
    const style = keepSupportedStyles(propertyOf(node, 'style'))
    if (style) html = `<span style="${escaped(style)}">${html}</span>`
    if (types.has('a'))
      html = linkTo(decodeEntities(textIn(node, 'TextMarkAHref')), html, decodeEntities(textIn(node, 'TextMarkATitle')))
    if (types.has('block-ref')) html = renderReference(textIn(node, 'TextMarkBlockRefID'), html)
    if (types.has('file-annotation-ref')) {
      context.reportSimplified('NodeFileAnnotationRef')
      // The reference is the path of a file followed by the id of the annotation. Dropping the
      // last part, which has no dot, turns "assets/paper.pdf/123-abc" into a path that `findFile`
      // can look up.
      html = linkTo(textIn(node, 'TextMarkFileAnnotationRefID').replace(/\/[^/.]+$/, ''), html)
    }
    if (types.has('inline-memo')) {
      context.reportSimplified('inline-memo')
      const memo = decodeEntities(textIn(node, 'TextMarkInlineMemoContent')).trim()
      if (memo) html += ` (${toHtmlLines(memo)})`
    }
    return html
  }

  function renderFormula(latex: string): string {
    const source = escaped(latex.trim())
    return source && `<span data-math-inline="true" data-latex="${source}">${source}</span>`
  }

  function linkTo(address: string, html: string, title = ''): string {
    // SiYuan's own links to blocks become links between notes. The id ends at the first character
    // that isn't a word character or hyphen, so a query after it is ignored.
    const blockId = /^siyuan:\/\/blocks\/([\w-]+)/.exec(address)?.[1]
    if (blockId) return renderReference(blockId, html)
    const target = isLocal(address) ? context.findFile(address)?.address : address
    // Other protocols and files that weren't found lose the link but keep their text.
    if (!target || !/^(?:https?:|mailto:|\/api\/)/i.test(target)) return html
    return `<a href="${escaped(target)}"${title && ` title="${escaped(title)}"`}>${html}</a>`
  }

  /** An alias link, which keeps its text. For links that show their target's title, search and lists know no text. */
  function renderReference(blockId: string, html: string): string {
    const href = context.findLink(blockId)
    return href ? `<a href="${href}" data-sorna-title-mode="alias" rel="${noteLinkRel('alias')}">${html}</a>` : html
  }
}

/**
 * `id` is the complete attribute from `blockIdAttribute`, with its leading space, or ''. The
 * attributes of an attachment are written only for a stored file, not for a video on the web.
 */
function videoHtml(address: string, kind: 'file' | 'iframe', platform: string, id: string, file?: StoredFile): string {
  const fileAttributes = file
    ? ` data-attachment-id="${file.id}" data-filename="${escaped(file.name)}" data-mime-type="${escaped(file.mimeType)}" data-size="${file.size}"`
    : ''
  const source = escaped(address)
  return `<div data-video-platform="${platform}" data-kind="${kind}" data-src="${source}" data-original-url="${source}"${fileAttributes}${id}></div>`
}

/** Nodes that only represent Markdown syntax. */
const isSyntaxNode = (type: string) => /(?:Marker|Brace|Bracket|Paren|Bang|Space|IAL)$/.test(type)

const stripZeroWidth = (text: string) => text.replaceAll('\u200b', '')

/**
 * Escaping has to come first, or the inserted `<br>` would be escaped too.
 */
const toHtmlLines = (text: string) => escaped(stripZeroWidth(text)).replace(/\r?\n/g, '<br>')

export function toParagraphs(text: string): string {
  return text
    .split('\n')
    .filter((line) => line.trim())
    .map((line) => `<p>${escaped(line)}</p>`)
    .join('')
}

/** All text of a node, one line per block. */
export function extractText(node: SiyuanNode): string {
  const type = typeOf(node)
  if (isSyntaxNode(type)) return ''
  // Text marks keep their text in a property of their own, with entities.
  const own = type === 'NodeTextMark' ? decodeEntities(textIn(node, 'TextMarkTextContent')) : textIn(node, 'Data')
  const isLine =
    type === 'NodeParagraph' || type === 'NodeHeading' || type === 'NodeCodeBlock' || type === 'NodeTableRow'
  // The cells of a table row are joined with spaces, so "a" and "b" give the line "a b".
  // Everything else is joined directly, as a sentence may be split into many inline nodes.
  return (
    stripZeroWidth(own) +
    childrenOf(node)
      .map(extractText)
      .join(type === 'NodeTableRow' ? ' ' : '') +
    (isLine ? '\n' : '')
  )
}

/**
 * Reads the first `src` in double quotes, and gives '' if there is none.
 */
const findSource = (html: string) => decodeEntities(/\ssrc\s*=\s*"([^"]*)"/i.exec(html)?.[1] ?? '').trim()

const isLocal = (path: string) => /^\/?(?:assets|emojis)\//.test(path)

function nameOf(path: string): string {
  // "assets/clip.mp4?t=5" gives "clip.mp4". Slashes at the end are removed first, because the last
  // part would be empty otherwise.
  return (
    path
      .replace(/[?#].*$/, '')
      .replace(/\/+$/, '')
      .split('/')
      .at(-1) ?? ''
  )
}

/** Keeps colours and font sizes, except CSS variables, which only SiYuan defines. */
function keepSupportedStyles(style: string): string {
  // "color: red; position: fixed" becomes "color: red". The pattern alone would let `var(--x)`
  // through, as it allows brackets and hyphens for colour functions, hence the second test.
  return style
    .split(';')
    .map((rule) => rule.trim())
    .filter(
      (rule) => /^(?:color|background-color|font-size)\s*:\s*[\w#(),.% -]+$/i.test(rule) && !rule.includes('var('),
    )
    .join('; ')
}

/** Removes comments, scripts and styles. undefined: one of them isn't closed. */
function removeHiddenElements(html: string): string | undefined {
  const hiddenStart = /<!--|<(script|style)\b/gi
  let visible = ''
  let position = 0
  for (let match = hiddenStart.exec(html); match; match = hiddenStart.exec(html)) {
    const end = match[1] ? new RegExp(`</${match[1]}\\s*>`, 'gi') : /-->/g
    // Both patterns are global and therefore work from `lastIndex`. The search for the end begins
    // behind the opening, and a successful `test` leaves `lastIndex` behind the closing part. In
    // "a<!--x-->b" that is 9, and "ab" remains.
    end.lastIndex = hiddenStart.lastIndex
    if (!end.test(html)) return undefined
    visible += html.slice(position, match.index)
    position = end.lastIndex
    // Continues behind the removed part, so a `<script` inside a comment isn't taken for an
    // element.
    hiddenStart.lastIndex = position
  }
  return visible + html.slice(position)
}

/** Whether all elements are allowed in notes and correctly closed. */
function isWellFormed(html: string): boolean {
  const openElements: string[] = []
  for (const [, end, name = '', rest = ''] of html.matchAll(tag)) {
    const tagName = name.toLowerCase()
    if (!htmlTags.has(tagName)) return false
    if (voidElements.has(tagName)) continue
    if (end) {
      // Elements must close in reverse order: in `<b><i></b></i>` the first closing tag meets `i`
      // and fails. A closing tag without an opening one meets undefined.
      if (openElements.pop() !== tagName) return false
    } else if (!rest.endsWith('/')) openElements.push(tagName)
    else return false
  }
  // The second test finds what `tag` couldn't read, such as a tag with an unclosed quote or a
  // doctype. A lone `<` before a space or a digit is accepted as text.
  return openElements.length === 0 && !/<[a-z/!?]/i.test(html.replace(tag, ''))
}
