import { parse, parseFragment, type DefaultTreeAdapterTypes as Tree } from 'parse5'
import { escapeHtmlAttribute as escapeHtml } from '@/content/escapeHtml'
import { isTimeWithinReach } from '@/lib/dateKeys'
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
const empty = new Set(['br', 'hr', 'img', 'input', 'wbr', 'source', 'col'])
const dropped = new Set(['script', 'style', 'link', 'meta', 'noscript', 'template', 'mp-style-type'])

/** Parses the page of a public article. `refusal`: the message of a page without one. */
export function readArticlePage(page: string): Article | { refusal: string } {
  // Removes the scripts before parsing, since they are most of the page. Keeps those with the text or the date.
  const scripts: string[] = []
  const markup = page.replace(/<script\b[^>]*>([\s\S]*?)<\/script\s*>/gi, (_, script: string) => {
    if (script.includes('cgiDataNew') || /var ct\s*=/.test(script)) scripts.push(script)
    return ''
  })
  const root = parse(markup)
  const byId = (id: string) => find(root, (element) => attribute(element, 'id') === id)
  const byClass = (name: string) => find(root, (element) => attribute(element, 'class').split(/\s+/).includes(name))
  const data = scripts.map((script) => readScriptObject(script, 'window.cgiDataNew')).find(Boolean) ?? {}
  if (!byId('js_article') && Object.keys(data).length === 0) {
    return { refusal: textOf(byClass('weui-msg__title') ?? byClass('mesg-block')) }
  }
  function meta(name: string): string {
    return attribute(
      find(root, (element) => [attribute(element, 'property'), attribute(element, 'name')].includes(name)),
      'content',
    )
  }
  const seconds = Number(/var ct\s*=\s*["'](\d+)["']/.exec(scripts.join('\n'))?.[1] ?? data.ori_create_time)
  const html = articleText(byId('js_content'), data)
  if (!html) return { refusal: textOf(byClass('weui-msg__title')) }
  const written = textOf(byId('activity-name')) || plain(data.title) || meta('og:title')
  const [title = ''] = written
    .replace(/\\(?:x0a|n)/g, '\n')
    .trim()
    .split('\n')
  return {
    title: title.trim().slice(0, maxTitleLength),
    html,
    account: textOf(byId('js_name')) || plain(data.nick_name),
    author: textOf(byId('js_author_name')) || meta('author') || plain(data.author),
    ...(seconds > 0 && isTimeWithinReach(seconds * 1000) && { publishedAt: new Date(seconds * 1000) }),
    isPreview: Number(data.is_pay_subscribe) === 1,
  }
}

type Element = Tree.Element
type Data = Record<string, Literal>

/** The text in the page, or else in its script, which some kinds of article use. */
function articleText(shown: Element | undefined, data: Data): string {
  const kind = Number(data.item_show_type ?? 0)
  const onPage = shown ? writeAll(shown.childNodes) : ''
  if (kind === 0 && saysSomething(onPage)) return onPage
  const inside = data.text_page_info as Data | undefined
  const stored = plain(kind === 10 ? inside?.content_noencode : data.content_noencode)
  const isWholeHtml = kind === 0 || /<(?:p|section|div)\b/i.test(stored)
  const html = writeAll(
    parseFragment(
      isWholeHtml
        ? stored
        : stored
            .split(/\r?\n/)
            .map((line) => `<p>${line}</p>`)
            .join(''),
    ).childNodes,
  )
  const pictures = Array.isArray(data.picture_page_info_list) ? (data.picture_page_info_list as Data[]) : []
  const all = html + pictures.map((entry) => picture(plain(entry?.cdn_url))).join('')
  return saysSomething(all) ? all : saysSomething(onPage) ? onPage : ''
}

const saysSomething = (html: string) => /<img\b|[^\s<>]/.test(html.replace(/<(?!img\b)[^>]*>|&nbsp;/gi, ''))

const writeAll = (nodes: readonly Tree.ChildNode[]) => nodes.map(write).join('')

function write(node: Tree.ChildNode): string {
  if ('value' in node) return escapeHtml(node.value)
  if (!('tagName' in node) || dropped.has(node.tagName)) return ''
  const { tagName: tag, childNodes: inside } = node
  if (tag === 'img') return picture(attribute(node, 'data-src') || attribute(node, 'src'), attribute(node, 'alt'))
  if (tag === 'mp-common-profile') return escapeHtml(attribute(node, 'data-nickname'))
  if (tag === 'mp-common-mpaudio') return `<p>🔊 ${escapeHtml(attribute(node, 'name'))}</p>`
  if (tag === 'mp-common-sticker') return picture(attribute(node, 'data-emoji_url'))
  if (tag === 'iframe') {
    const address = escapeHtml(webAddress(attribute(node, 'data-src') || attribute(node, 'src')))
    return address && `<p><a href="${address}">${address}</a></p>`
  }
  if (tag === 'svg') return backgroundsIn(node) + escapeHtml(textOf(node))
  if (tag === 'pre') return `<pre><code>${escapeHtml(codeOf(node))}</code></pre>`
  if (tag.includes('-')) return writeAll(inside)
  const attributes = ['href', 'style', 'colspan', 'rowspan', 'start']
    .map((name) => [name, attribute(node, name)] as const)
    .filter(([, value]) => value)
    .map(([name, value]) => ` ${name}="${escapeHtml(value)}"`)
    .join('')
  if (empty.has(tag)) return `<${tag}${attributes}>`
  // Pictures may be the background of an otherwise empty element.
  const written = writeAll(inside)
  const ground = saysSomething(written) ? '' : picture(backgroundOf(node))
  return `<${tag}${attributes}>${written}${ground}</${tag}>`
}

/** The text of a code block, in which each `br` and each `code` element ends a line. */
function codeOf(pre: Element): string {
  function lines(node: Tree.ChildNode): string {
    if ('value' in node) return node.value
    if (!('tagName' in node)) return ''
    return node.tagName === 'br' ? '\n' : node.childNodes.map(lines).join('')
  }
  const parts = pre.childNodes.filter((node) => 'tagName' in node && node.tagName === 'code')
  return parts.length > 1 ? parts.map((part) => lines(part).replace(/\n$/, '')).join('\n') : lines(pre)
}

function backgroundOf(element: Element): string {
  return /background(?:-image)?\s*:[^;]*url\(\s*["']?([^"')]+)/i.exec(attribute(element, 'style'))?.[1] ?? ''
}

function backgroundsIn(element: Element): string {
  return (
    picture(backgroundOf(element)) +
    element.childNodes.map((node) => ('tagName' in node ? backgroundsIn(node) : '')).join('')
  )
}

function picture(address: string, alt = ''): string {
  const found = webAddress(address)
  return found && `<img src="${escapeHtml(found)}" alt="${escapeHtml(alt)}">`
}

/** Scripts contain URLs that are escaped once or twice. */
function webAddress(address: string): string {
  const known = address.replace(/&(?:amp;)+/g, '&').trim()
  const whole = known.startsWith('//') ? `https:${known}` : known
  return /^https?:\/\//i.test(whole) ? whole : ''
}

function find(node: Tree.Node, matches: (element: Element) => boolean): Element | undefined {
  const waiting: Tree.Node[] = [node]
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    if ('tagName' in next && matches(next)) return next
    if ('childNodes' in next) waiting.push(...[...next.childNodes].reverse())
  }
  return undefined
}

function attribute(element: Element | undefined, name: string): string {
  return element?.attrs.find((one) => one.name === name)?.value ?? ''
}

function textOf(node: Tree.ChildNode | undefined): string {
  function read(one: Tree.ChildNode): string {
    return 'value' in one ? one.value : 'childNodes' in one ? one.childNodes.map(read).join('') : ''
  }
  return node ? read(node).replace(/\s+/g, ' ').trim() : ''
}

const plain = (value: Literal | undefined) => (typeof value === 'string' ? value : '')
