/*
 * Turns stored note content into an HTML string for guests. `renderSharedContentHtml` tells rich
 * text JSON, HTML and plain text apart; a document is numbered, gets its link titles and is then
 * rendered recursively through the `nodes` and `marks` tables. Formulas, diagrams and site videos
 * become placeholders, with formula and diagram sources in Base64. Footnote order and readable
 * titles are module state set by a render, which works because rendering is synchronous. The
 * highlighter and the footnote converter are module state as well, loaded by `prepareRendering`,
 * which has to be awaited first.
 */
import { resolveAttachmentUrl } from '@/api'
import { addLinkTitles, updateAutoTitles } from '@/content/autoTitleLinks'
import { parseCalloutHeader } from '@/content/callouts'
import { isMermaidLanguage } from '@/content/diagrams'
import { computeFootnoteOrder, type FootnoteOrder, identifierOf } from '@/content/footnoteOrder'
import type { RichTextDocument, RichTextMark, RichTextNode } from '@/content/formats'
import { highlightTreeToHtml } from '@/content/highlightedCode'
import type { NodeKindName } from '@/content/nodeKinds'
import { richTextToPlainText } from '@/content/noteBlocks'
import { parseNoteLink } from '@/content/noteLink'
import { maxHighlightedLength } from '@/content/readingLimits'
import type { CodeHighlighter } from '@/content/runtime/codeHighlighter'
import { loadCodeHighlighter } from '@/content/runtime/loadCodeHighlighter'
import { blockLayoutStyle } from '@/content/schema/blockLayout'
import { imageTransformCss, normalizeImageRotation, parseBooleanAttr } from '@/content/schema/image'
import { t } from '@/i18n'
import { clamp } from '@/lib/clamp'
import { getPlayerUrl } from './videos'
import '../texts'

/* Renders stored rich text as HTML that passes `sanitizeGuestHtml`. The page fills in formulas and diagrams. */

type NodeRenderer = (node: RichTextNode, children: () => string) => string
/**
 * `html` is already escaped or rendered. A mark adds its tag around it and has to check or escape
 * its own attributes.
 */
type MarkRenderer = (html: string, attrs: Record<string, unknown>) => string

/** Language detection tries every grammar, so longer code isn't highlighted without a language. In characters. */
const maxDetectionLength = 20_000
/**
 * Replaced at the start of each document, before the node renderers read it.
 */
let footnotes: FootnoteOrder = new Map()
/** Titles of the notes that the guest may read, by id. */
let readableTitles: ReadonlyMap<string, string> = new Map()
/**
 * Stays null until loading succeeds; code is then shown escaped and without colours.
 */
let highlighter: CodeHighlighter | null = null
let renderFootnoteText: (content: string, order: FootnoteOrder) => string = escapeSharedNoteHtml

/** Call before rendering. Without it, code isn't highlighted, and footnotes are plain text. */
export async function prepareRendering(content: string): Promise<void> {
  // Searches the JSON for the quoted type names instead of parsing it. A chance match in a note's
  // text merely loads a module that isn't needed.
  await Promise.all([
    content.includes('"codeBlock"') && prepareHighlighting(),
    content.includes('"footnoteDefinition"') && prepareFootnotes(),
  ])
}

export async function prepareHighlighting(): Promise<void> {
  try {
    // A loaded highlighter is kept. After a failure the variable is still null, so the next call
    // tries again.
    highlighter ??= await loadCodeHighlighter()
  } catch (error) {
    console.warn('[share] code highlighting is not available:', error)
  }
}

async function prepareFootnotes(): Promise<void> {
  try {
    const { footnoteToHtml } = await import('@/content/markdownToHtml')
    // Titles are looked up when a footnote is rendered, not when this function is made, so they
    // belong to the current note. Link titles are filled in before the conversion, formulas
    // replaced after it.
    renderFootnoteText = (content, order) =>
      withFormulaPlaceholders(
        footnoteToHtml(
          addLinkTitles(content, ({ href }) => titleOf(href)),
          (identifier) => order.get(identifier),
        ),
      )
  } catch (error) {
    console.warn('[share] footnotes stay as they were written:', error)
  }
}

export function renderSharedContentHtml(
  content: string | null | undefined,
  linkTitles: ReadonlyMap<string, string> = new Map(),
): string {
  if (!content) return ''
  readableTitles = linkTitles
  const text = content.trim()
  // Text such as `[draft] words` also starts like JSON. It fails to parse, gives null and goes on
  // to the last line as ordinary text.
  if (/^[{[]/.test(text)) {
    const document = parseDocument(text)
    if (document === 'other') return paragraph(content)
    if (document) {
      try {
        return renderTiptapJSON(document)
      } catch (error) {
        console.error('[SharedNoteView] renderTiptapJSON failed, fallback to escaped text:', error)
        return paragraph(content)
      }
    }
  }
  // HTML is returned as it is stored, so sanitizing it is left to the caller. `<- back` has no tag
  // and becomes an escaped paragraph.
  return text.startsWith('<') && /<\w+[\s>]/.test(text) ? content : paragraph(content)
}

const paragraph = (text: string) => `<p>${escapeSharedNoteHtml(text)}</p>`

/** null: invalid JSON. 'other': JSON that is no document. */
function parseDocument(text: string): RichTextDocument | 'other' | null {
  try {
    const value = JSON.parse(text) as Partial<RichTextDocument> | null
    // `null`, arrays and a document without `content` are 'other', and their source is shown as
    // text. An empty `content` array still counts as a document.
    return value?.type === 'doc' && value.content ? (value as RichTextDocument) : 'other'
  } catch {
    return null
  }
}

function renderTiptapJSON(document: RichTextDocument): string {
  // Order and titles must be settled before the nodes are rendered. `updateAutoTitles` changes the
  // document in place, which affects nobody else because it was parsed just before.
  footnotes = computeFootnoteOrder(document)
  updateAutoTitles(document, (noteId, text) => readableTitles.get(noteId) || text || t('links.defaultLabel'))
  // Only blocks at the top level are merged; those inside quotes or lists stay apart.
  return mergeCodeBlocks(document.content ?? [])
    .map(renderSharedNode)
    .join('')
}

/** Joins adjacent code blocks of one language, since pasting splits code into several blocks. */
function mergeCodeBlocks(nodes: readonly RichTextNode[]): RichTextNode[] {
  const merged: RichTextNode[] = []
  for (const node of nodes) {
    const last = merged.at(-1)
    const isNext = node.type === 'codeBlock' && last?.type === 'codeBlock'
    // A missing language equals null, so two blocks without one are joined, while `js` and a
    // missing language stay separate.
    if (!isNext || (node.attrs?.language ?? null) !== (last.attrs?.language ?? null)) merged.push(node)
    else {
      const text = `${codeOf(last)}\n${codeOf(node)}`
      // Puts a copy in place of the last block, with the attributes of the first. A third block is
      // appended to this copy, so three blocks give `a\nb\nc`.
      merged[merged.length - 1] = { ...last, content: [{ type: 'text', text }] }
    }
  }
  return merged
}

const codeOf = (node: RichTextNode) => (node.content ?? []).map(({ text = '' }) => text).join('')

function renderElement(tag: string): NodeRenderer {
  return ({ attrs }, children) => `<${tag}${layoutOf(attrs)}>${children()}</${tag}>`
}

const layoutOf = (attrs: RichTextNode['attrs']) => styleOf([blockLayoutStyle(attrs)])

function styleOf(styles: readonly (string | number | false | undefined)[]): string {
  // Drops parts that don't apply and leaves out the attribute if none is left. Parts aren't
  // escaped here, so they must already fit into double quotes.
  const style = styles.filter(Boolean).join('; ')
  return style && ` style="${style}"`
}

/** Table cells keep spans, column width and alignment. */
function renderCell(tag: 'td' | 'th'): NodeRenderer {
  return ({ attrs }, children) => {
    const spans = (['colspan', 'rowspan'] as const).flatMap((name) => {
      // Accepts numbers stored as strings. A span of 1 is the default and is left out, like
      // invalid values.
      const count = Number(attrs?.[name])
      return Number.isInteger(count) && count > 1 ? ` ${name}="${count}"` : ''
    })
    // A cell over several columns has several widths and gets no fixed size: `[200]` gives
    // `min(200px, 66vw)`, `[100, 150]` nothing.
    const [width, ...others] = Array.isArray(attrs?.colwidth) ? attrs.colwidth.map(pixels) : []
    // On phones, part of the next column stays visible.
    const size = width && others.length === 0 && `min(${width}px, 66vw)`
    // Cells store their alignment as `align`, but `blockLayoutStyle` expects `textAlign`.
    const styles = [
      blockLayoutStyle({ ...attrs, textAlign: attrs?.align }),
      size && `min-width: ${size}; max-width: ${size}`,
    ]
    return `<${tag}${spans.join('')}${styleOf(styles)}>${children()}</${tag}>`
  }
}

/**
 * The type demands an entry for each node kind, so a new kind without a renderer fails to compile.
 * Children come as a function, so renderers that ignore them don't render them.
 */
const nodes: Record<NodeKindName | 'text', NodeRenderer> = {
  // An empty paragraph would collapse to no height, so it gets a line break.
  paragraph: ({ attrs }, children) => `<p${layoutOf(attrs)}>${children() || '<br>'}</p>`,
  heading({ attrs }, children) {
    // Levels outside 1 to 6 are clamped, so 9 gives `h6`. Text that isn't a number becomes NaN and
    // falls back to 1.
    const level = clamp(Math.trunc(Number(attrs?.level ?? 1)) || 1, 1, 6)
    return `<h${level}${layoutOf(attrs)}>${children()}</h${level}>`
  },
  bulletList: renderElement('ul'),
  orderedList({ attrs }, children) {
    const start = Number(attrs?.start ?? 1)
    const first = Number.isInteger(start) && start !== 1 ? ` start="${start}"` : ''
    // Only these four letters pass, so the value can go into the attribute without escaping.
    const type = /^[aAiI]$/.test(textOf(attrs?.type)) ? ` type="${attrs?.type}"` : ''
    return `<ol${first}${type}${layoutOf(attrs)}>${children()}</ol>`
  },
  listItem: renderElement('li'),
  taskList: ({ attrs }, children) => `<ul class="task-list"${layoutOf(attrs)}>${children()}</ul>`,
  taskItem({ attrs }, children) {
    const checked = attrs?.checked === true ? ' checked' : ''
    return `<li class="task-item"${layoutOf(attrs)}><input type="checkbox" disabled${checked}>${children()}</li>`
  },
  codeBlock: (node) => renderSharedCodeBlock(node),
  mathInline: ({ attrs }) => mathPlaceholder(textOf(attrs?.latex), false),
  mathBlock: ({ attrs }) => mathPlaceholder(textOf(attrs?.latex), true),
  footnoteReference: (node) => footnoteReference(identifierOf(node), footnotes),
  footnoteDefinition: (node) => footnoteDefinition(identifierOf(node), textOf(node.attrs?.content), footnotes),
  // `callout` gives null for ordinary quotes, which then get the normal element.
  blockquote: (node, children) => callout(node) ?? renderElement('blockquote')(node, children),
  horizontalRule: () => '<hr>',
  image: ({ attrs, marks }) => withMarks(image(attrs), marks),
  video: ({ attrs }) => sharedVideo(attrs),
  // The embedded block's content isn't shown, just a link with the title of its note.
  blockEmbed({ attrs }) {
    const href = textOf(attrs?.href)
    return `<p><a href="${escapeSharedNoteHtml(href)}">${escapeSharedNoteHtml(titleOf(href))}</a></p>`
  },
  table: renderElement('table'),
  tableRow({ attrs }, children) {
    const height = pixels(attrs?.height)
    return `<tr${styleOf([height && `height: ${height}px`])}>${children()}</tr>`
  },
  tableHeader: renderCell('th'),
  tableCell: renderCell('td'),
  // Escaping comes before the marks; the other way round, it would turn their tags into visible
  // text.
  text: (node) => withMarks(escapeSharedNoteHtml(node.text ?? ''), node.marks),
  hardBreak: () => '<br>',
}

function renderSharedNode(node: RichTextNode): string {
  const children = () => renderChildNodesHtml(node)
  // `hasOwn` keeps a type such as `constructor` from finding an inherited property. Unknown kinds
  // show their children, so their text isn't lost.
  return Object.hasOwn(nodes, node.type) ? nodes[node.type as NodeKindName](node, children) : children()
}

function renderChildNodesHtml(node: RichTextNode): string {
  // A node without `content` gives its own text, which matters for unknown kinds that hold text
  // directly.
  return node.content ? node.content.map(renderSharedNode).join('') : escapeSharedNoteHtml(node.text ?? '')
}

/** null: a quote without a callout header. */
function callout({ content = [] }: RichTextNode): string | null {
  // The header has to be in the first paragraph. That whole paragraph is replaced by the title,
  // and the remaining nodes form the body.
  const [first, ...rest] = content
  const header = first?.type === 'paragraph' && parseCalloutHeader(richTextToPlainText(first))
  if (!header) return null
  const title = `<p class="callout-title">${escapeSharedNoteHtml(header.title)}</p>`
  return `<div class="callout" data-callout-type="${header.type}">${title}${rest.map(renderSharedNode).join('')}</div>`
}

function image(attrs: RichTextNode['attrs']): string {
  const src = escapeSharedNoteHtml(resolveAttachmentUrl(textOf(attrs?.src)))
  const width = pixels(attrs?.width)
  // Both variants leave the `style` attribute open; the final template adds the common rules and
  // the closing quote.
  const size = width ? ` width="${width}" style="width:${width}px;` : ' style="'
  const [rotation, isMirrored] = [normalizeImageRotation(attrs?.rotation), parseBooleanAttr(attrs?.flipX)]
  const transform = imageTransformCss(rotation, isMirrored)
  // The data attributes are written only together with a transform, so an image that isn't turned
  // or mirrored has none.
  const transformAttributes = transform && ` data-image-rotation="${rotation}" data-image-flip-x="${isMirrored}"`
  const style = `max-width:100%;height:auto${transform && `;transform:${transform}`}`
  return `<img src="${src}" alt="${escapeSharedNoteHtml(textOf(attrs?.alt))}"${transformAttributes}${size}${style}">`
}

/** Players of video sites are placeholders, too: see `mountSharedPlayers`. */
function sharedVideo(attrs: RichTextNode['attrs']): string {
  const [src, name, page] = [textOf(attrs?.src), textOf(attrs?.filename), textOf(attrs?.originalUrl)]
  const caption = name && `<figcaption>${escapeSharedNoteHtml(name)}</figcaption>`
  // Uploaded files play in a `video` element. Other videos need a known player, or else become a
  // link.
  if (attrs?.kind === 'file') {
    const address = escapeSharedNoteHtml(resolveAttachmentUrl(src))
    return `<figure class="shared-video" data-src="${address}"><video src="${address}" controls preload="metadata"></video>${caption}</figure>`
  }
  const player = getPlayerUrl(src) ?? getPlayerUrl(page)
  // `mountSharedPlayers` passes this address to `getPlayerUrl` again, so that function must accept
  // its own results.
  if (player) return `<div class="shared-video" data-video-player="${escapeSharedNoteHtml(player)}"></div>`
  const address = escapeSharedNoteHtml(page || src)
  // Labelled with the file name if there is one. Without an address the result is an empty string.
  return address && `<p><a href="${address}">${caption ? escapeSharedNoteHtml(name) : address}</a></p>`
}

/** Rounded; undefined for other units. */
export function pixels(width: unknown): number | undefined {
  const isNumber = typeof width === 'number' || (typeof width === 'string' && /^\d+(?:\.\d+)?$/.test(width.trim()))
  // `'120.6'` gives 121. `'50%'`, negative numbers and values that round to 0 give undefined, so
  // callers can test the result for truth.
  const value = isNumber ? Math.round(Number(width)) : 0
  return Number.isFinite(value) && value > 0 ? value : undefined
}

function footnoteReference(identifier: string, order: FootnoteOrder): string {
  const id = escapeSharedNoteHtml(identifier)
  // Numbers start at 1, so 0 marks an identifier that isn't in the order; it is shown as `?`.
  const number = order.get(identifier) ?? 0
  return (
    `<sup class="shared-footnote-ref" id="fnref-${id}" data-footnote-ref data-footnote-order="${number}">` +
    `<a href="#fn-${id}" data-footnote-jump="${id}">[${number || '?'}]</a></sup>`
  )
}

function footnoteDefinition(identifier: string, content: string, order: FootnoteOrder): string {
  // `fn-` and `fnref-` must match the ids and targets in `footnoteReference`, or the jumps between
  // text and note break.
  const id = escapeSharedNoteHtml(identifier)
  const number = order.get(identifier) ?? 0
  const title = t('guestText.jumpBack')
  return (
    `<div class="shared-footnote-def" id="fn-${id}" data-footnote-def data-footnote-order="${number}">` +
    `<span class="shared-footnote-def-marker"><a class="shared-footnote-back" href="#fnref-${id}" ` +
    `data-footnote-back="${id}" title="${title}">↩</a>` +
    `<span class="shared-footnote-def-index">${number || '?'}.</span></span>` +
    `<span class="shared-footnote-def-content">${renderFootnoteText(content, order)}</span></div>`
  )
}

/** The label of links that follow the title of their note. Neutral if the guest can't read that note. */
const titleOf = (href: string) => readableTitles.get(parseNoteLink(href)?.noteId ?? '') || t('links.defaultLabel')

function wrapInTag(tag: string): MarkRenderer {
  return (html) => `<${tag}>${html}</${tag}>`
}

/**
 * Quotes, colons and semicolons don't pass, so a value can't leave its attribute or add another
 * declaration. `rgb(1, 2, 3)` passes, an empty string doesn't.
 */
const isColor = (text: string) => /^[#a-z\d(),. %]+$/i.test(text)

const marks: Record<string, MarkRenderer> = {
  bold: wrapInTag('strong'),
  italic: wrapInTag('em'),
  strike: wrapInTag('del'),
  underline: wrapInTag('u'),
  code: wrapInTag('code'),
  subscript: wrapInTag('sub'),
  superscript: wrapInTag('sup'),
  highlight(html, attrs) {
    const color = textOf(attrs.color)
    return isColor(color) ? `<mark data-color style="background-color:${color}">${html}</mark>` : `<mark>${html}</mark>`
  },
  link(html, attrs) {
    const href = textOf(attrs.href)
    // Links to notes and relative addresses stay in the same tab.
    const linkAttributes = isExternalHttpLink(href) ? ' target="_blank" rel="noopener noreferrer"' : ''
    return `<a href="${escapeSharedNoteHtml(href)}"${linkAttributes}>${html}</a>`
  },
  textStyle(html, attrs) {
    const [size, color] = [textOf(attrs.fontSize), textOf(attrs.color)]
    // Each value is checked by itself, so a font size like `12pt` is dropped while a valid colour
    // beside it stays.
    const style = [
      /^[\d.]+(?:px|em|rem|%)$/.test(size) && `font-size:${size}`,
      isColor(color) && `color:${color}`,
    ].filter(Boolean)
    return style.length > 0 ? `<span style="${escapeSharedNoteHtml(style.join(';'))}">${html}</span>` : html
  },
}

/** The first mark is the innermost. */
function withMarks(html: string, list: readonly RichTextMark[] = []): string {
  // Marks `[bold, link]` give `<a><strong>…</strong></a>`. An unknown mark leaves the text as it
  // is.
  return list.reduce(
    (text, { type, attrs = {} }) => (Object.hasOwn(marks, type) ? (marks[type] as MarkRenderer)(text, attrs) : text),
    html,
  )
}

function renderSharedCodeBlock(node: RichTextNode): string {
  const storedLanguage = textOf(node.attrs?.language)
  // Lower case, so that `JS` and `js` are looked up as the same language.
  const language = !storedLanguage || storedLanguage === 'auto' ? 'auto' : storedLanguage.toLowerCase()
  const code = codeOf(node)
  if (isMermaidLanguage(language)) {
    const loading = t('guestText.drawingDiagram')
    // The loading text stays until `drawSharedDiagrams` replaces the content of this element.
    return `<div class="shared-mermaid-block" data-mermaid-source="${encodeSource(code)}"><div class="shared-mermaid-loading">${loading}</div></div>`
  }
  return sharedCodeBox(code, language)
}

/** A highlighted code block with its language and a copy button, as HTML. */
export function sharedCodeBox(code: string, language: string): string {
  // Used as the visible label and in the class name, so it is escaped once for both.
  const name = escapeSharedNoteHtml(language)
  const dots = ['#ff5f57', '#febc2e', '#28c840'].map(
    (color) => `<span class="shared-code-dot" style="background:${color}"></span>`,
  )
  const copy = t('common.copy')
  return (
    '<div class="shared-code-block"><div class="shared-code-toolbar"><span class="shared-code-toolbar-left">' +
    `<span class="shared-code-dots">${dots.join('')}</span><span class="shared-code-lang">${name}</span></span>` +
    `<button type="button" class="shared-code-copy" data-copy-code aria-label="${t('guestText.copyCode')}">` +
    `<span class="shared-code-copy-label" data-done="${t('common.copied')}">${copy}</span></button></div>` +
    `<pre class="shared-code-pre"><code class="shared-code-content hljs${language === 'auto' ? '' : ` language-${name}`}">` +
    `${highlightSharedCode(code, language)}</code></pre></div>`
  )
}

function highlightSharedCode(code: string, language: string): string {
  if (!code) return ''
  try {
    if (!highlighter || code.length > maxHighlightedLength) return escapeSharedNoteHtml(code)
    const isRegistered = language !== 'auto' && highlighter.registered(language)
    // A language the highlighter doesn't know needs detection, too. So 30,000 characters in a
    // known language may be highlighted, but not without one.
    if (!isRegistered && code.length > maxDetectionLength) return escapeSharedNoteHtml(code)
    const tree = isRegistered ? highlighter.highlight(language, code) : highlighter.highlightAuto(code)
    // Falls back to the plain code if the tree gives no HTML, so code can't disappear.
    return highlightTreeToHtml(tree) || escapeSharedNoteHtml(code)
  } catch {
    return escapeSharedNoteHtml(code)
  }
}

function mathPlaceholder(latex: string, isBlock: boolean): string {
  const [tag, name] = isBlock ? ['div', 'block'] : ['span', 'inline']
  // The formula stays readable as source inside the element until `typesetSharedMath` replaces it.
  return (
    `<${tag} class="shared-math-${name}" data-math-source="${encodeSource(latex)}" data-math-display="${isBlock ? 1 : 0}">` +
    `${waitingFormula(latex, isBlock)}</${tag}>`
  )
}

/** The formula's source, until it is rendered. */
export function waitingFormula(latex: string, isBlock: boolean): string {
  const [tag, delimiter] = isBlock ? ['div', '$$'] : ['span', '$']
  return `<${tag} class="shared-math-loading">${delimiter}${escapeSharedNoteHtml(latex)}${delimiter}</${tag}>`
}

/** Replaces the editor's formulas, which footnotes contain, by placeholders. */
function withFormulaPlaceholders(html: string): string {
  if (!html.includes('data-latex')) return html
  // The content of a template is inert: images don't load and scripts don't run while it is
  // changed.
  const template = document.createElement('template')
  template.innerHTML = html
  for (const formula of template.content.querySelectorAll<HTMLElement>('[data-latex]')) {
    // For a block the attribute just has to be present, even without a value. The list from
    // `querySelectorAll` is static, so replacing elements during the loop is fine.
    formula.outerHTML = mathPlaceholder(formula.dataset.latex ?? '', 'mathBlock' in formula.dataset)
  }
  return template.innerHTML
}

/** Base64 of UTF-8, safe in attributes. '' for text with lone surrogates. */
export function encodeSource(text: string): string {
  try {
    // Called only because it throws for lone surrogates; `TextEncoder` would silently put a
    // replacement character there.
    encodeURIComponent(text)
  } catch {
    return ''
  }
  // `btoa` takes characters up to 255, so each byte becomes one character first. `é` is two bytes
  // and gives `w6k=`.
  return btoa(Array.from(new TextEncoder().encode(text), (byte) => String.fromCharCode(byte)).join(''))
}

export function decodeSource(encoded: string | null | undefined): string {
  try {
    const bytes = Uint8Array.from(atob(encoded ?? ''), (character) => character.charCodeAt(0))
    // `fatal` makes broken UTF-8 throw instead of giving replacement characters. Missing, invalid
    // and empty sources all end as an empty string.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return ''
  }
}

/**
 * Attributes come from stored JSON and may have another type; objects, booleans and null become an
 * empty string.
 */
const textOf = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : '')

/** For text and for attributes in double quotes. */
export function escapeSharedNoteHtml(text: string): string {
  // The ampersand must come first, or the `&` of `&lt;` would be escaped again and the entity
  // would show as text.
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')
}

/**
 * Addresses that start with `//` count as external, since they take over the protocol of the page.
 */
export const isExternalHttpLink = (address: string): boolean => /^(?:https?:)?\/\//i.test(address.trim())

export function toAbsoluteLink(address: string): string {
  const link = address.trim()
  if (!link.startsWith('//')) return link
  // Without a window there is no page protocol to take over, so `//host/a` becomes an https
  // address.
  return (typeof window === 'undefined' ? 'https:' : location.protocol) + link
}
