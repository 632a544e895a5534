/*
 * Reads the title, names, date and body of an article from the HTML of its page. `readArticlePage`
 * looks for most of them in the markup first and falls back to the data object in a script, which
 * is parsed and not run. `articleHtml` chooses the source of the body, and `serialize` builds new
 * HTML from the parsed tree with a few attributes only. The small helpers return '' for whatever
 * is missing, so that the `||` chains move on to the next source.
 */
import { parse, parseFragment, type DefaultTreeAdapterTypes as Tree } from 'parse5'
import { escapeHtmlAttribute as escapeHtml } from '@/content/escapeHtml'
import { isSupportedTime } from '@/lib/dateKeys'
import { type Literal, readScriptObject } from './scriptLiteral'

interface Article {
  title: string
  /** Contains the original URLs of the pictures. */
  html: string
  account: string
  author: string
  publishedAt?: Date
  /** Paid article: `html` is only its beginning. */
  isPreview: boolean
}

const maxTitleLength = 120
const voidElements = new Set(['br', 'hr', 'img', 'input', 'wbr', 'source', 'col'])
const ignoredElements = new Set(['script', 'style', 'link', 'meta', 'noscript', 'template', 'mp-style-type'])

/** Parses the page of a public article. `refusal`: the error message that the page shows instead of an article. */
export function readArticlePage(page: string): Article | { refusal: string } {
  // Scripts are most of the page, so they are removed before parsing. Those with the text or the date are read below.
  const scripts: string[] = []
  const markup = page.replace(/<script\b[^>]*>([\s\S]*?)<\/script\s*>/gi, (_, script: string) => {
    if (script.includes('cgiDataNew') || /var ct\s*=/.test(script)) scripts.push(script)
    return ''
  })
  const root = parse(markup)
  const byId = (id: string) => find(root, (element) => attribute(element, 'id') === id)
  const byClass = (name: string) => find(root, (element) => attribute(element, 'class').split(/\s+/).includes(name))
  // The first script that yields an object wins. Without one, the empty object lets all lookups
  // below give undefined.
  const data = scripts.map((script) => readScriptObject(script, 'window.cgiDataNew')).find(Boolean) ?? {}
  // Either sign of an article is enough to go on, since some types have their text only in the
  // script data.
  if (!byId('js_article') && Object.keys(data).length === 0) {
    return { refusal: textOf(byClass('weui-msg__title') ?? byClass('mesg-block')) }
  }
  function meta(name: string): string {
    return attribute(
      find(root, (element) => [attribute(element, 'property'), attribute(element, 'name')].includes(name)),
      'content',
    )
  }
  // If neither source has a number, this is NaN, which fails the comparison with 0 below and
  // leaves `publishedAt` out.
  const seconds = Number(/var ct\s*=\s*["'](\d+)["']/.exec(scripts.join('\n'))?.[1] ?? data.ori_create_time)
  const html = articleHtml(byId('js_content'), data)
  if (!html) return { refusal: textOf(byClass('weui-msg__title')) }
  const rawTitle = textOf(byId('activity-name')) || stringOrEmpty(data.title) || meta('og:title')
  // Line breaks may be spelled out as a backslash with x0a or n. They become real ones, and only
  // the first line is kept: "One\x0aTwo" gives "One". Trimming comes before the split, or a
  // leading break would leave an empty title.
  const [title = ''] = rawTitle
    .replace(/\\(?:x0a|n)/g, '\n')
    .trim()
    .split('\n')
  return {
    title: title.trim().slice(0, maxTitleLength),
    html,
    account: textOf(byId('js_name')) || stringOrEmpty(data.nick_name),
    author: textOf(byId('js_author_name')) || meta('author') || stringOrEmpty(data.author),
    ...(seconds > 0 && isSupportedTime(seconds * 1000) && { publishedAt: new Date(seconds * 1000) }),
    isPreview: Number(data.is_pay_subscribe) === 1,
  }
}

type Element = Tree.Element
type ScriptData = Record<string, Literal>

/** The article's HTML from the page's markup, or from its script data, where some types of article have it. */
function articleHtml(contentElement: Element | undefined, data: ScriptData): string {
  // A page without this value counts as type 0, whose body is normally in the markup.
  const kind = Number(data.item_show_type ?? 0)
  const pageHtml = contentElement ? serializeAll(contentElement.childNodes) : ''
  if (kind === 0 && hasContent(pageHtml)) return pageHtml
  const textPage = data.text_page_info as ScriptData | undefined
  const scriptText = stringOrEmpty(kind === 10 ? textPage?.content_noencode : data.content_noencode)
  // Text of type 0 is taken as HTML, and so is any with a block element in it. Otherwise each line
  // becomes a paragraph, in which inline links survive.
  const isHtml = kind === 0 || /<(?:p|section|div)\b/i.test(scriptText)
  // Parsing the text and serializing it again applies the same rules to script data as to markup.
  // Empty text gives an empty paragraph, which `hasContent` doesn't count.
  const html = serializeAll(
    parseFragment(
      isHtml
        ? scriptText
        : scriptText
            .split(/\r?\n/)
            .map((line) => `<p>${line}</p>`)
            .join(''),
    ).childNodes,
  )
  const pictures = Array.isArray(data.picture_page_info_list) ? (data.picture_page_info_list as ScriptData[]) : []
  const all = html + pictures.map((entry) => imageHtml(stringOrEmpty(entry?.cdn_url))).join('')
  // Markup is the last resort for the other types. The caller treats '' as a page without an
  // article.
  return hasContent(all) ? all : hasContent(pageHtml) ? pageHtml : ''
}

/**
 * Removes all tags but pictures, and non-breaking spaces, then looks for a picture or any visible
 * character. A paragraph with only `&nbsp;` is therefore empty.
 */
const hasContent = (html: string) => /<img\b|[^\s<>]/.test(html.replace(/<(?!img\b)[^>]*>|&nbsp;/gi, ''))

const serializeAll = (nodes: readonly Tree.ChildNode[]) => nodes.map(serialize).join('')

function serialize(node: Tree.ChildNode): string {
  if ('value' in node) return escapeHtml(node.value)
  // Comments and doctypes have neither `value` nor `tagName`, so they are dropped here too.
  if (!('tagName' in node) || ignoredElements.has(node.tagName)) return ''
  const { tagName: tag, childNodes: children } = node
  // `data-src` goes first, because `src` may hold a mere placeholder such as `data:,` until a
  // script has run.
  if (tag === 'img') return imageHtml(attribute(node, 'data-src') || attribute(node, 'src'), attribute(node, 'alt'))
  if (tag === 'mp-common-profile') return escapeHtml(attribute(node, 'data-nickname'))
  if (tag === 'mp-common-mpaudio') return `<p>🔊 ${escapeHtml(attribute(node, 'name'))}</p>`
  if (tag === 'mp-common-sticker') return imageHtml(attribute(node, 'data-emoji_url'))
  if (tag === 'iframe') {
    const url = escapeHtml(toHttpUrl(attribute(node, 'data-src') || attribute(node, 'src')))
    return url && `<p><a href="${url}">${url}</a></p>`
  }
  // Keeps only the background pictures and the text of a drawing; its shapes are lost.
  if (tag === 'svg') return backgroundsIn(node) + escapeHtml(textOf(node))
  if (tag === 'pre') return `<pre><code>${escapeHtml(codeOf(node))}</code></pre>`
  // Other custom elements are replaced by their children. This has to follow the checks for the
  // `mp-` elements above, whose content is in their attributes.
  if (tag.includes('-')) return serializeAll(children)
  // Nothing but these is copied, so `onclick`, `id` and `class` disappear.
  const attributes = ['href', 'style', 'colspan', 'rowspan', 'start']
    .map((name) => [name, attribute(node, name)] as const)
    .filter(([, value]) => value)
    .map(([name, value]) => ` ${name}="${escapeHtml(value)}"`)
    .join('')
  if (voidElements.has(tag)) return `<${tag}${attributes}>`
  // Pictures may be the background of an otherwise empty element.
  const innerHtml = serializeAll(children)
  // With text or a picture inside, the background is taken for decoration and left out.
  const background = hasContent(innerHtml) ? '' : imageHtml(backgroundOf(node))
  return `<${tag}${attributes}>${innerHtml}${background}</${tag}>`
}

/** The text of a code block, in which each `br` and each `code` element ends a line. */
function codeOf(pre: Element): string {
  function lines(node: Tree.ChildNode): string {
    if ('value' in node) return node.value
    if (!('tagName' in node)) return ''
    return node.tagName === 'br' ? '\n' : node.childNodes.map(lines).join('')
  }
  const parts = pre.childNodes.filter((node) => 'tagName' in node && node.tagName === 'code')
  // Several `code` elements stand for one line each. The break at the end of each is cut before
  // joining, or "a" and "b", both followed by `br`, would have a blank line between them. With one
  // or none, the whole block is read as it is.
  return parts.length > 1 ? parts.map((part) => lines(part).replace(/\n$/, '')).join('\n') : lines(pre)
}

function backgroundOf(element: Element): string {
  // Takes the first address only, with or without quotes, and doesn't look past the semicolon that
  // ends the declaration.
  return /background(?:-image)?\s*:[^;]*url\(\s*["']?([^"')]+)/i.exec(attribute(element, 'style'))?.[1] ?? ''
}

function backgroundsIn(element: Element): string {
  return (
    imageHtml(backgroundOf(element)) +
    element.childNodes.map((node) => ('tagName' in node ? backgroundsIn(node) : '')).join('')
  )
}

function imageHtml(url: string, alt = ''): string {
  const src = toHttpUrl(url)
  return src && `<img src="${escapeHtml(src)}" alt="${escapeHtml(alt)}">`
}

/** Returns '' for other URLs. Those in scripts have their `&` escaped once or twice. */
function toHttpUrl(url: string): string {
  // Any number of repeated escapes shrinks to a single `&`: `a=1&amp;amp;b=2` becomes `a=1&b=2`.
  // `imageHtml` escapes it once again for the attribute.
  const unescaped = url.replace(/&(?:amp;)+/g, '&').trim()
  // Addresses without a protocol take it from their page, which is gone here, so they get https.
  const absolute = unescaped.startsWith('//') ? `https:${unescaped}` : unescaped
  return /^https?:\/\//i.test(absolute) ? absolute : ''
}

function find(node: Tree.Node, matches: (element: Element) => boolean): Element | undefined {
  const stack: Tree.Node[] = [node]
  for (let next = stack.pop(); next; next = stack.pop()) {
    if ('tagName' in next && matches(next)) return next
    // Children are pushed in reverse, so the first one is popped first and the result is the first
    // match in document order. The explicit stack also keeps deeply nested pages from exhausting
    // the call stack here.
    if ('childNodes' in next) stack.push(...[...next.childNodes].reverse())
  }
  return undefined
}

function attribute(element: Element | undefined, name: string): string {
  // A missing element and a missing attribute both give '', so results of `find` can be passed on
  // unchecked.
  return element?.attrs.find((one) => one.name === name)?.value ?? ''
}

function textOf(node: Tree.ChildNode | undefined): string {
  function read(one: Tree.ChildNode): string {
    return 'value' in one ? one.value : 'childNodes' in one ? one.childNodes.map(read).join('') : ''
  }
  return node ? read(node).replace(/\s+/g, ' ').trim() : ''
}

/**
 * Script data can hold numbers, lists or objects where text is expected; those count as missing.
 */
const stringOrEmpty = (value: Literal | undefined) => (typeof value === 'string' ? value : '')
