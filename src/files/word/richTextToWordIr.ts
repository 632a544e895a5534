import { api } from '@/api'
import { attachmentIdFromUrl } from '@/api/attachmentAccess'
import { getServerUrl } from '@/api/serverAddress'
import { parseCalloutHeader } from '@/content/callouts'
import { drawDiagram, isMermaidLanguage } from '@/content/diagrams'
import { readEmbeddedBlock } from '@/content/embeddedBlock'
import { computeFootnoteOrder, type FootnoteOrder, identifierOf } from '@/content/footnoteOrder'
import type { RichTextDocument, RichTextMark, RichTextNode } from '@/content/formats'
import { markdownToHtml } from '@/content/markdownToHtml'
import type { NodeKindName } from '@/content/nodeKinds'
import { showFootnoteNumbers } from '@/content/passageFootnotes'
import { htmlToRichText } from '@/content/richTextHtml'
import { t } from '@/i18n'
import { amountPattern } from '@/lib/amountPattern'
import { clamp } from '@/lib/clamp'
import { readAsDataUrl } from '@/lib/readAsDataUrl'
import { fetchPictureForWord, type PictureTurns, type WordPicture } from './pictureForWord'
import { sourceMarks } from './pictureSources'
import {
  codeHighlight,
  findHighlight,
  gapStyle,
  maxLevel,
  noBullet,
  usualMargins,
  usualPage,
  type WordAlignment,
  type WordBlock,
  type WordHyperlink,
  type WordImage,
  type WordInline,
  type WordIr,
  type WordParagraph,
  type WordRun,
  type WordRunProps,
  type WordTable,
} from './wordIr'
import { omitUndefined } from './xml'
import './texts'

export interface RichTextToWordOptions {
  title?: string
  author?: string
  /** Loads an image in a format that Word supports. Returns null if that fails. */
  loadPicture?(address: string, turns: PictureTurns): Promise<WordPicture | null>
  /** Renders a formula as an image. Without this, formulas are exported as LaTeX source. */
  drawFormula?(latex: string, isBlock: boolean): Promise<DrawnFormula | null>
  /** Returns a file's name, or null if it can't be loaded. */
  nameFile?(id: string): Promise<string | null>
  /** Called for each image that can't be loaded. Its URL is written instead. */
  onPictureLost?(address: string): void
}

/** In pixels. */
export interface DrawnFormula {
  address: string
  width: number
  height: number
  /** Height of the part below the baseline. */
  depth: number
}

type ListKind = 'bullet' | 'ordered' | 'task'

interface Context
  extends Required<Pick<RichTextToWordOptions, 'loadPicture' | 'nameFile'>>,
    Pick<RichTextToWordOptions, 'drawFormula' | 'onPictureLost'> {
  depth: number
  /** Indentation of the current text in points; `quotes` is the number of enclosing quotes. */
  left: number
  quotes: number
  /** Width of the page's text area or of the current cell, in points. */
  width: number
  /** Number of ordered lists so far. */
  numbered: number
  footnotes: FootnoteOrder
  notes: Map<string, { definition: RichTextNode; body?: Promise<WordParagraph[]> }>
  /** Cache of loaded images, which may appear several times. */
  pictures: Map<string, Promise<WordImage | null>>
}

type ConvertBlock = (context: Context, node: RichTextNode) => Promise<WordBlock[]>

const codeFont = 'Consolas'
const quietShade = 'F5F5F5'
const headerShade = 'EEEEEE'
const linkColor = '0563C1'
const listIndent = 18
const quoteIndent = 24
const maxQuotes = 9
const outermost = { depth: 0, left: 0, quotes: 0 }
/** A small gap between two blocks that Word would otherwise merge. */
const gapSettings = { styleId: gapStyle, spacing: { after: 0, line: 6, lineRule: 'exact' } } as const
const maxSpan = 32
/** Font sizes in tables, in points. */
const usualLetters = 11
const smallestLetters = 5.5
/** Used only if numbers and amounts would break otherwise. */
const tiniestLetters = 1
/** Width of a character relative to its font size; few fonts have wider digits. */
const widthOfLetter = 0.58
const widthOfBold = 1.2
/** Horizontal cell margins, in points. */
const usualMargin = 5.4
const narrowMargin = 2
/** Vertical spacing of paragraphs in cells, in points. */
const cellSpacing = 3
const maxWordLength = 24
const shortWordLength = 8
/** Maximum weight of a column when the width is distributed. */
const mostWeight = 40
/** Minimum width of an image in a table, in characters. */
const leastOfPicture = 12
/** Minimum width for content in nested lists or narrow cells, in points. */
const smallestRoom = 24
/** Number formats by the `type` attribute of HTML lists. */
const countedIn: Record<string, string> = { a: 'lowerletter', A: 'upperletter', i: 'lowerroman', I: 'upperroman' }
const markers: Partial<Record<ListKind, string>> = { bullet: '•', task: noBullet }
const textWidth = usualPage.w - usualMargins.left - usualMargins.right
const textHeight = usualPage.h - usualMargins.top - usualMargins.bottom

/** Converts rich text for a Word file. Invalid input gives an empty document. Missing images don't cause an error. */
export async function richTextToWordIr(
  input: RichTextDocument | string,
  {
    title,
    author,
    loadPicture = fetchPictureForWord,
    drawFormula,
    nameFile = askFileName,
    onPictureLost,
  }: RichTextToWordOptions = {},
): Promise<WordIr> {
  const document = typeof input === 'string' ? parse(input) : input
  if (document?.type !== 'doc')
    return { meta: { title, author }, sections: [{ body: [{ type: 'paragraph', runs: [] }] }] }
  const now = new Date().toISOString()
  const footnotes = computeFootnoteOrder(document)
  const context: Context = {
    loadPicture,
    nameFile,
    drawFormula,
    onPictureLost,
    depth: 0,
    left: 0,
    quotes: 0,
    width: textWidth,
    numbered: 0,
    footnotes,
    notes: findNotes(document),
    pictures: new Map(),
  }
  const body = await convertBlocks(context, document.content)
  return { meta: { title, author, created: now, modified: now }, sections: [{ body }] }
}

function findNotes(document: RichTextNode): Context['notes'] {
  const referred = new Set<string>()
  const notes: Context['notes'] = new Map()
  function collect(node: RichTextNode): void {
    const identifier = identifierOf(node)
    if (node.type === 'footnoteReference') referred.add(identifier)
    if (node.type === 'footnoteDefinition' && !notes.has(identifier)) notes.set(identifier, { definition: node })
    for (const child of node.content ?? []) collect(child)
  }
  collect(document)
  for (const identifier of notes.keys()) if (!referred.has(identifier)) notes.delete(identifier)
  return notes
}

function askFileName(id: string): Promise<string | null> {
  return api.files.get(id).then(
    ({ filename }) => filename,
    () => null, // deleted or not accessible
  )
}

function parse(text: string): RichTextNode | null {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

function paragraph(
  { left, quotes }: Context,
  runs: WordInline[],
  { indent, ...more }: Partial<WordParagraph> = {},
): WordParagraph {
  const begin = left + (indent?.left ?? 0)
  return {
    type: 'paragraph',
    runs,
    ...(quotes > 0 && { quotes, shading: quietShade }),
    ...(begin > 0 && { indent: { left: begin } }),
    ...more,
  }
}

function convertBlocks(context: Context, nodes: readonly RichTextNode[] | undefined): Promise<WordBlock[]> {
  const withGap = keepApart(context)
  return mapInOrder(nodes, async (node) => withGap(await convertBlock(context, node)))
}

function keepApart(context: Context): (blocks: WordBlock[]) => WordBlock[] {
  const { quotes } = context
  const isBox = (block: WordBlock | undefined) =>
    block?.type === 'paragraph' && (block.code !== undefined || (block.quotes ?? 0) > quotes)
  let above: WordBlock | undefined
  return (blocks) => {
    const needsGap = above?.type === 'table' || (isBox(above) && isBox(blocks[0]))
    above = blocks.at(-1) ?? above
    return needsGap ? [paragraph(context, [], gapSettings), ...blocks] : blocks
  }
}

/** Converts nodes sequentially, so that images are loaded in document order. */
async function mapInOrder<T>(
  nodes: readonly RichTextNode[] = [],
  convert: (node: RichTextNode) => Promise<T[]>,
): Promise<T[]> {
  const results: T[] = []
  for (const node of nodes) results.push(...(await convert(node)))
  return results
}

function convertBlock(context: Context, node: RichTextNode): Promise<WordBlock[]> {
  const known = Object.hasOwn(blocks, node.type) ? blocks[node.type as NodeKindName] : undefined
  return (known ?? (!node.content && isInline(node) ? ownLine : itsContent))(context, node)
}

const ownLine: ConvertBlock = async (context, node) => [paragraph(context, await convertInline(context, node))]

const itsContent: ConvertBlock = async (context, { content }) => {
  const inner = await convertBlocks(context, content)
  return inner.length > 0 ? inner : [paragraph(context, [])]
}

const blocks: Record<NodeKindName, ConvertBlock> = {
  paragraph: async (context, node) => [await convertParagraph(context, node)],
  heading: async (context, node) => [
    { ...(await convertParagraph(context, node)), headingLevel: numberWithin(node.attrs?.level, 1, 6) },
  ],
  bulletList: (context, node) => convertList(context, node, 'bullet'),
  orderedList: (context, node) => convertList(context, node, 'ordered'),
  taskList: (context, node) => convertList(context, node, 'task'),
  listItem: itsContent,
  taskItem: itsContent,
  blockquote: convertQuote,
  codeBlock: convertCode,
  horizontalRule: async (context) => [paragraph(context, [], { spacing: { before: 6, after: 6 }, isRule: true })],
  table: async (context, node) => [await convertTable(context, node)],
  tableRow: itsContent,
  tableHeader: itsContent,
  tableCell: itsContent,
  hardBreak: itsContent,
  image: ownLine,
  video: ownLine,
  mathInline: ownLine,
  mathBlock: async (context, node) => [paragraph(context, await convertInline(context, node), { alignment: 'center' })],
  footnoteReference: ownLine,
  footnoteDefinition: convertFootnote,
  blockEmbed: convertEmbed,
}

function convertQuote(context: Context, { content }: RichTextNode): Promise<WordBlock[]> {
  const { left, quotes } = context
  return within(context, { left: left + quoteIndent, quotes: Math.min(quotes + 1, maxQuotes) }, () =>
    itsContent(context, { type: 'blockquote', content: [...nameCallout(content)] }),
  )
}

async function within<T>(
  context: Context,
  place: Partial<Pick<Context, 'depth' | 'left' | 'quotes' | 'width'>>,
  convert: () => Promise<T>,
): Promise<T> {
  const { depth, left, quotes, width } = context
  Object.assign(context, place)
  const converted = await convert()
  Object.assign(context, { depth, left, quotes, width })
  return converted
}

/** Referenced footnotes are written at the bottom of the page, others in place. */
async function convertFootnote(context: Context, node: RichTextNode): Promise<WordBlock[]> {
  if (context.notes.get(identifierOf(node))?.definition === node) return []
  const number = footnoteNumber(context, node)
  const [first, ...others] = await convertNote(context, node)
  if (first?.type !== 'paragraph') return [paragraph(context, [number]), ...(first ? [first] : []), ...others]
  return [{ ...first, runs: [{ ...number, text: `${number.text} ` }, ...first.runs] }, ...others]
}

/** Converts the text of a footnote, which is Markdown. */
function convertNote(context: Context, { attrs }: RichTextNode): Promise<WordBlock[]> {
  const text = showFootnoteNumbers(String(attrs?.content ?? ''), (identifier) => context.footnotes.get(identifier))
  const { content } = htmlToRichText(markdownToHtml(text, 'sentDocument'))
  return within(context, { ...outermost, width: textWidth }, () => convertBlocks(context, content))
}

async function convertReference(context: Context, node: RichTextNode): Promise<WordRun> {
  const note = context.notes.get(identifierOf(node))
  if (note) note.body ??= convertNote(context, note.definition).then(paragraphsOf)
  return { ...footnoteNumber(context, node), ...(note && { footnote: await note.body }) }
}

function footnoteNumber({ footnotes }: Context, node: RichTextNode): WordRun {
  return {
    type: 'run',
    text: `[${footnotes.get(identifierOf(node)) ?? '?'}]`,
  }
}

async function convertCode(context: Context, node: RichTextNode): Promise<WordBlock[]> {
  const language = String(node.attrs?.language ?? '')
  const diagram = isMermaidLanguage(language) && (await convertDiagram(context, textOf(node)))
  if (diagram) return [paragraph(context, [diagram], { alignment: 'center' })]
  const props = { fontFamily: codeFont }
  const lines = textOf(node).split(/\r?\n/)
  return lines.map((line, index) =>
    paragraph(context, line ? [{ type: 'run', text: line, props }] : [], {
      code: language,
      shading: quietShade,
      spacing: { after: index === lines.length - 1 ? 8 : 0, line: 1 },
      defaultRun: props,
    }),
  )
}

async function convertEmbed(context: Context, { attrs }: RichTextNode): Promise<WordBlock[]> {
  const embedded = await readEmbeddedBlock(String(attrs?.href ?? ''))
  if (!embedded) return []
  const words = [
    { type: 'text', text: embedded.title, marks: [{ type: 'bold' }] },
    { type: 'hardBreak' },
    { type: 'text', text: embedded.text },
  ]
  return convertQuote(context, { type: 'blockquote', content: [{ type: 'paragraph', content: words }] })
}

/** Detects inline nodes, which some notes have in place of blocks. */
function isInline(node: RichTextNode): boolean {
  return /^(?:image|video)$/.test(node.type) || node.text !== undefined || leafRun(node) !== null
}

/** Replaces a callout's marker with its icon and title. */
function nameCallout(content: readonly RichTextNode[] = []): readonly RichTextNode[] {
  const [first, ...rest] = content
  const header = first?.type === 'paragraph' && parseCalloutHeader(textOf(first))
  if (!header) return content
  const title = { type: 'text', text: `${header.icon} ${header.title}`, marks: [{ type: 'bold' }] }
  return [{ ...first, content: [title] }, ...rest]
}

async function convertParagraph(context: Context, { attrs = {}, content }: RichTextNode): Promise<WordParagraph> {
  const step = Math.trunc(Number(attrs.indent ?? attrs['data-indent'] ?? attrs.dataIndent)) || 0
  const alignment = alignmentOf(attrs.textAlign)
  return paragraph(context, await convertInlines(context, content), {
    ...(alignment && { alignment }),
    ...(step > 0 && { indent: { left: step * 24 } }),
    ...(Number(attrs.lineHeight) >= 1 && { spacing: { line: Number(attrs.lineHeight) } }),
  })
}

function alignmentOf(value: unknown): WordAlignment | undefined {
  return (['left', 'center', 'right', 'justify'] as const).find((name) => name === value)
}

async function convertList(context: Context, list: RichTextNode, kind: ListKind): Promise<WordBlock[]> {
  const ilvl = Math.min(context.depth, maxLevel)
  if (kind === 'ordered') context.numbered += 1
  const numId = kind === 'ordered' ? 1 + context.numbered : 1
  const start = numberWithin(list.attrs?.start ?? 1, 0, 2 ** 31 - 1)
  const item = {
    numId,
    ilvl,
    marker: markers[kind] ?? `${ilvl + 1}.`,
    numFmt: kind === 'ordered' ? (countedIn[String(list.attrs?.type)] ?? 'decimal') : 'bullet',
    ...(start !== 1 && { start }),
  }
  const items = list.content?.filter(({ type }) => type === 'listItem' || type === 'taskItem')
  const inside = { depth: context.depth + 1, left: context.left + listIndent }
  return within(context, inside, () =>
    mapInOrder<WordBlock>(items, async ({ attrs, content = [] }) => {
      const box: WordRun[] = kind === 'task' ? [{ type: 'run', text: attrs?.checked ? '☑ ' : '☐ ' }] : []
      const [first, ...others] = content
      const isNamed = first?.type === 'paragraph' || first?.type === 'heading'
      const [own] = isNamed ? await convertBlock(context, first) : []
      const { runs, indent, ...looks } = own?.type === 'paragraph' ? own : paragraph(context, [])
      // The default indentation is defined by the list.
      const isUsual = indent?.left === (ilvl + 1) * listIndent
      const named = { ...looks, runs: [...box, ...runs], ...(!isUsual && { indent }), list: item }
      return [named, ...(await convertBlocks(context, isNamed ? others : content))]
    }),
  )
}

function convertInlines(context: Context, nodes: readonly RichTextNode[] | undefined): Promise<WordInline[]> {
  return mapInOrder(nodes, (node) => convertInline(context, node))
}

async function convertInline(context: Context, node: RichTextNode): Promise<WordInline[]> {
  if (node.type === 'text') return [await convertText(context, node)]
  if (node.type === 'image') return [await convertLinkedPicture(context, node)]
  if (node.type === 'hardBreak') return [{ type: 'run', text: '\n' }]
  if (node.type === 'video') return convertVideo(context, node)
  if (/^math(?:Inline|Block)$/.test(node.type)) return convertFormula(context, node)
  if (node.type === 'footnoteReference') return [await convertReference(context, node)]
  const leaf = leafRun(node)
  if (leaf) return [leaf]
  if (node.content) return convertInlines(context, node.content)
  return node.text ? [{ type: 'run', text: node.text }] : []
}

/** Videos are exported as a link with their name. */
async function convertVideo(context: Context, { attrs = {} }: RichTextNode): Promise<WordInline[]> {
  const address = String(attrs.originalUrl || attrs.src || '')
  return address ? [await linkTo(context, address, String(attrs.filename || address))] : []
}

const roomIn = ({ width, left }: Context) => Math.max(width - left, smallestRoom)

/** Exports a formula as an image. The alt text has the source, so that an import can restore the formula. */
async function convertFormula(context: Context, node: RichTextNode): Promise<WordInline[]> {
  const latex = String(node.attrs?.latex || textOf(node))
  const isBlock = node.type === 'mathBlock'
  const drawn = latex.trim() && (await context.drawFormula?.(latex, isBlock).catch(() => null))
  if (!drawn) return latex ? [{ type: 'run', text: latex }] : []
  const { address, width, height, depth } = drawn
  const scale = Math.min(1, roomIn(context) / (width * 0.75))
  const points = (pixels: number) => pixels * 0.75 * scale
  const size = { widthPt: points(width), heightPt: points(height), ...(!isBlock && { depthPt: points(depth) }) }
  return [
    { type: 'image', src: address, ...size, alt: (isBlock ? sourceMarks.formulaBlock : sourceMarks.formula) + latex },
  ]
}

/** Exports nodes without an equivalent in Word, such as mentions, as text. */
function leafRun(node: RichTextNode): WordRun | null {
  const { type, attrs = {} } = node
  if (!/^(?:footnote|math|mention)/.test(type)) return null
  const text = String(attrs.latex || attrs.content || textOf(node) || attrs.label || '')
  return text ? { type: 'run', text } : null
}

const textOf = (node: RichTextNode): string => (node.text ?? '') + (node.content ?? []).map(textOf).join('')

async function convertText(context: Context, { text = '', marks = [] }: RichTextNode): Promise<WordInline> {
  const props = Object.assign({}, ...marks.map(propsOf)) as WordRunProps
  const href = addressOf(marks)
  if (href) return linkTo(context, href, text, props)
  return { type: 'run', text, ...(omitUndefined(props) && { props }) }
}

function addressOf(marks: readonly RichTextMark[] = []): string {
  return String(marks.findLast(({ type, attrs }) => type === 'link' && attrs?.href)?.attrs?.href ?? '')
}

/**
 * Creates a hyperlink. Links to files and notes on our server become plain text, since readers of the document may have
 * no access. Relative links get the server's address.
 */
async function linkTo(
  { nameFile }: Context,
  href: string,
  text: string,
  props: WordRunProps = {},
): Promise<WordRun | WordHyperlink> {
  const run = (text: string): WordRun => ({ type: 'run', text, ...(omitUndefined(props) && { props }) })
  const fileId = attachmentIdFromUrl(href)
  if (fileId) {
    const isNamed = /\.[a-z\d]{2,5}(?![a-z\d])/i.test(text)
    const name = isNamed ? null : await nameFile(fileId)
    return run(name ? `${text} (${name})` : text)
  }
  if (/^(?:note:|#)/i.test(href)) return run(text)
  const address = /^\/(?!\/)/.test(href) ? (getServerUrl() || location.origin) + href : href
  return {
    type: 'hyperlink',
    href: address,
    runs: [{ type: 'run', text, props: { color: linkColor, underline: true, ...props } }],
  }
}

function propsOf({ type, attrs = {} }: RichTextMark): WordRunProps | undefined {
  switch (type) {
    case 'bold':
    case 'strong':
      return { bold: true }
    case 'italic':
    case 'em':
      return { italic: true }
    case 'underline':
      return { underline: true }
    case 'strike':
    case 's':
      return { strike: true }
    case 'code':
      return { fontFamily: codeFont, highlight: codeHighlight }
    case 'highlight':
      return highlightOf(String(attrs.color || 'yellow'))
    case 'textStyle':
      return omitUndefined({
        color: normalizeColor(attrs.color),
        fontSize: fontSizeOf(attrs.fontSize),
        fontFamily: attrs.fontFamily ? String(attrs.fontFamily) : undefined,
      })
    default:
      return undefined
  }
}

/** Converts "#1a2b3c", "#abc" and "rgb(1, 2, 3)" to six uppercase hexadecimal digits. */
function normalizeColor(color: unknown): string | undefined {
  const text = String(color ?? '').trim()
  const channels = /^rgba?\(\s*(\d+)\s*,\s*(\d+)\s*,\s*(\d+)/i.exec(text)?.slice(1)
  if (channels) {
    const digits = channels.map((value) => Math.min(Number(value), 255).toString(16).padStart(2, '0'))
    return digits.join('').toUpperCase()
  }
  const [, digits = ''] = /^#?([0-9a-f]{3}|[0-9a-f]{6})$/i.exec(text) ?? []
  const full = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits
  return full.toUpperCase() || undefined
}

/** Uses shading for custom colours, since Word supports only sixteen highlight colours. */
function highlightOf(color: string): WordRunProps {
  const shading = normalizeColor(color)
  return shading ? { shading } : { highlight: findHighlight(color)?.toLowerCase() ?? 'yellow' }
}

function fontSizeOf(size: unknown): number | undefined {
  if (typeof size === 'number') return size > 0 ? size : undefined
  const [, digits, unit] = /^\s*(\d+(?:\.\d+)?)\s*(pt|px)?\s*$/i.exec(String(size ?? '')) ?? []
  const value = Number(digits) || 0
  return (unit?.toLowerCase() === 'pt' ? value : toPoints(value)) || undefined
}

const toPoints = (pixels: number): number => Math.round((pixels * 72 * 2) / 96) / 2

async function convertDiagram(context: Context, source: string): Promise<WordInline | null> {
  const drawn = await drawDiagram(source)
  if (!drawn) return null
  const picture = await convertPicture(context, { type: 'image', attrs: { src: drawn.address, width: drawn.width } })
  return picture.type === 'image' ? { ...picture, alt: sourceMarks.diagram + source } : null
}

async function convertLinkedPicture(context: Context, node: RichTextNode): Promise<WordInline> {
  const picture = await convertPicture(context, node)
  const href = addressOf(node.marks)
  const link = href && picture.type === 'image' && (await linkTo(context, href, ''))
  return link && link.type === 'hyperlink' ? { ...link, runs: [picture] } : picture
}

async function convertPicture(context: Context, { attrs = {} }: RichTextNode): Promise<WordRun | WordImage> {
  const src = String(attrs.src ?? '')
  if (!src) return { type: 'run', text: t('word.pictureMissing') }
  const { rotation, flipX } = attrs
  const key = JSON.stringify([src, rotation, flipX])
  const loaded = context.pictures.get(key) ?? loadImage(context, src, { rotation, flipX })
  context.pictures.set(key, loaded)
  const image = await loaded
  // Shorten data URLs, which can be very long.
  const address = src.startsWith('data:') ? `${src.slice(0, 40)}…` : src
  if (!image) {
    context.onPictureLost?.(address)
    return { type: 'run', text: t('word.pictureLost', { address }) }
  }
  const sides = [pixelsOf(attrs.width), pixelsOf(attrs.height)]
  const isSideways = Math.abs(Number(rotation) || 0) % 180 === 90
  const [width = 0, height = 0] = isSideways ? sides.reverse() : sides
  return {
    ...image,
    ...fitRoom(roomIn(context), width, height, image),
    ...(!width && !height && { isUnsized: true }),
    ...(!!attrs.alt && { alt: String(attrs.alt) }),
  }
}

function pixelsOf(value: unknown): number {
  const [, digits] = /^\s*(\d+(?:\.\d+)?)\s*(?:px)?\s*$/i.exec(String(value ?? '')) ?? []
  return Number(digits) || 0
}

async function loadImage({ loadPicture }: Context, src: string, turns: PictureTurns): Promise<WordImage | null> {
  const picture = await loadPicture(src, turns)
  if (!picture) return null
  const { blob, width, height } = picture
  return { type: 'image', src: await readAsDataUrl(blob), widthPt: width, heightPt: height }
}

/** Returns the size in points: as set in the note, or else the image's own, scaled down to the available space. */
function fitRoom(
  room: number,
  width: number,
  height: number,
  { widthPt: ownWidth = 1, heightPt: ownHeight = 1 }: WordImage,
): { widthPt: number; heightPt: number } {
  const shape = ownWidth / ownHeight
  const wide = width || (height ? height * shape : ownWidth)
  const high = height || wide / shape
  const points = [wide * 0.75, high * 0.75] as const
  const scale = Math.min(1, room / points[0], textHeight / points[1])
  return { widthPt: Math.max(1, Math.round(points[0] * scale)), heightPt: Math.max(1, Math.round(points[1] * scale)) }
}

async function convertTable(context: Context, { content = [] }: RichTextNode): Promise<WordTable> {
  const rows = content.filter(({ type }) => type === 'tableRow')
  const { left: indent, quotes } = context
  const places = placeCells(rows)
  const chosen = findChosenWidths(places)
  const { colWidths, letters } = fitColumns(places, textWidth - indent, chosen)
  const isSmall = letters < usualLetters
  const margins = 2 * (isSmall ? narrowMargin : usualMargin)
  return {
    type: 'table',
    colWidths,
    // Widths computed for a smaller font don't count as set by the user.
    ...(chosen.length > 0 && !isSmall && { isFixed: true }),
    ...(indent > 0 && { indent }),
    ...(quotes > 0 && { quotes }),
    ...(isSmall && { cellMargin: narrowMargin }),
    rows: await mapInOrder(rows, async (row) => {
      const cells = row.content?.filter(({ type }) => type === 'tableCell' || type === 'tableHeader')
      return [
        {
          type: 'row' as const,
          cells: await mapInOrder(cells, async (cell) => {
            const { column = 0, span = 1 } = places.get(cell) ?? {}
            const converted = await convertCell(context, cell, sum(colWidths.slice(column, column + span)) - margins)
            if (isSmall) for (const own of converted.body) setLetters(own, letters)
            return [converted]
          }),
          ...(cells?.every(({ type }) => type === 'tableHeader') && { isHead: true }),
          ...(Number(row.attrs?.height) > 0 && { height: toPoints(Number(row.attrs?.height)) }),
        },
      ]
    }),
  }
}

type CellPlaces = ReadonlyMap<RichTextNode, { column: number; span: number }>

/** Returns the column of each cell, taking into account cells that span several rows. */
function placeCells(rows: readonly RichTextNode[]): CellPlaces {
  const places = new Map<RichTextNode, { column: number; span: number }>()
  /** For each column, the number of rows that are still covered by a cell above. */
  let taken: number[] = []
  for (const { content = [] } of rows) {
    let column = 0
    for (const cell of content) {
      while (taken[column]) column += 1
      const span = numberWithin(cell.attrs?.colspan, 1, maxSpan)
      places.set(cell, { column, span })
      for (const end = column + span; column < end; column += 1) {
        taken[column] = numberWithin(cell.attrs?.rowspan, 1, maxSpan)
      }
    }
    taken = Array.from(taken, (count = 0) => Math.max(0, count - 1))
  }
  return places
}

/** Column widths set by the user, in pixels; empty if there are none. Other columns get the average. */
function findChosenWidths(places: CellPlaces): number[] {
  const chosen: number[] = []
  for (const [{ attrs }, { column, span }] of places) {
    const widths = Array.isArray(attrs?.colwidth) ? attrs.colwidth : []
    for (let at = 0; at < span; at += 1) chosen[column + at] ||= Number(widths[at]) || 0
  }
  const known = chosen.filter(Boolean)
  return known.length > 0 ? chosen.map((width) => width || sum(known) / known.length) : []
}

/**
 * Calculates the column widths and the font size, in points. Widths are as set by the user, or else depend on the
 * amount of text, but each column fits its longest word. If the page is too narrow, the font shrinks to a readable
 * minimum; below it, words may break, but numbers with their units never do.
 */
function fitColumns(
  places: CellPlaces,
  room: number,
  chosen: readonly number[],
): { colWidths: number[]; letters: number } {
  const weights: number[] = []
  const longest: number[] = []
  const longestAmounts: number[] = []
  for (const [cell, { column, span }] of places) {
    const written = hasPicture(cell) ? mostWeight : widthOfText(textOf(cell))
    for (let at = column; at < column + span; at += 1) {
      weights[at] = numberWithin(span > 1 ? 0 : written, weights[at] ?? 10, mostWeight)
      longest[at] = Math.max(longest[at] ?? 1, span > 1 ? 0 : widest(cell, wordsIn))
      longestAmounts[at] = Math.max(longestAmounts[at] ?? 1, span > 1 ? 0 : widest(cell, amountsIn))
    }
  }
  const roomBeside = (margin: number) => room - longest.length * (2 * margin + 1)
  const lettersFor = (words: readonly number[]) =>
    Math.floor((2 * roomBeside(narrowMargin)) / (sum(words) * widthOfLetter)) / 2
  const isWide = sum(longest) * widthOfLetter * usualLetters > roomBeside(usualMargin)
  const isCrowded = isWide && lettersFor(longest) < smallestLetters
  const kept = isCrowded
    ? longest.map((word, at) => Math.max(longestAmounts[at] ?? 0, Math.min(word, shortWordLength)))
    : longest
  const [least, most] = isCrowded ? [tiniestLetters, smallestLetters] : [smallestLetters, usualLetters]
  const letters = isWide ? clamp(lettersFor(kept), least, most) : usualLetters
  const margins = 2 * (isWide ? narrowMargin : usualMargin) + 1
  const needed = kept.map((word) => word * widthOfLetter * letters + margins)
  const usualWishes = isCrowded ? longest : weights
  const beyond = chosen.map((width, at) => Math.max(0, (room * width) / sum(chosen) - (needed[at] ?? 0)))
  const wishes = sum(beyond) > 0 ? beyond : usualWishes
  const left = Math.max(0, room - sum(needed))
  const widths = needed.map((width, at) => width + (left * (wishes[at] ?? 0)) / sum(wishes))
  return { colWidths: widths.map((width) => (room * width) / sum(widths)), letters }
}

const hasPicture = ({ type, content = [] }: RichTextNode): boolean => type === 'image' || content.some(hasPicture)

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)

/** Text width in characters. Chinese characters count twice. */
const widthOfText = (text: string) => text.replace(/[\u3000-\uffff]/g, '$&$&').length

/** Splits text where lines can break: at spaces, except non-breaking ones, and at Chinese characters. */
const wordsIn = (text: string) => [...text.split(/(?:[^\S\u00a0\u202f]|[\u3000-\uffff])+/), ...amountsIn(text)]
const amountsIn = (text: string) => text.match(amountPattern) ?? []

/** Width of the longest part of a node's text, in characters. Long URLs may break. */
function widest({ type, attrs, text = '', marks = [], content = [] }: RichTextNode, partsIn: typeof wordsIn): number {
  if (type === 'image') return clamp(Number(attrs?.width) / 8 || leastOfPicture, 1, leastOfPicture)
  const isBold = type === 'tableHeader' || marks.some((mark) => mark.type === 'bold')
  const parts = partsIn(text).map((part) => Math.min(widthOfText(part), maxWordLength))
  return Math.max(0, ...parts, ...content.map((node) => widest(node, partsIn))) * (isBold ? widthOfBold : 1)
}

/** Sets the font size of all runs. Also set as the paragraph's default, so that it doesn't count as formatting. */
function setLetters(paragraph: WordParagraph, letters: number): void {
  paragraph.runs = paragraph.runs.map((item) => inLetters(item, letters))
  paragraph.defaultRun = { ...paragraph.defaultRun, fontSize: letters }
}

function inLetters<T extends WordInline>(item: T, letters: number): T {
  if (item.type === 'run') return { ...item, props: { ...item.props, fontSize: item.props?.fontSize ?? letters } }
  return item.type === 'hyperlink' ? { ...item, runs: item.runs.map((run) => inLetters(run, letters)) } : item
}

async function convertCell(
  context: Context,
  { type, attrs = {}, content }: RichTextNode,
  width: number,
): Promise<WordTable['rows'][number]['cells'][number]> {
  const align = alignmentOf(attrs.align)
  const blocks = await within(context, { ...outermost, width }, () => convertBlocks(context, content))
  const body = paragraphsOf(blocks).map((own) => ({
    ...own,
    spacing: { before: cellSpacing, after: cellSpacing, ...own.spacing },
    ...(align && !own.alignment && { alignment: align }),
    ...(type === 'tableHeader' && { runs: own.runs.map(inBold) }),
  }))
  return {
    type: 'cell',
    gridSpan: numberWithin(attrs.colspan, 1, maxSpan),
    rowSpan: numberWithin(attrs.rowspan, 1, maxSpan),
    ...(type === 'tableHeader' && { shading: headerShade }),
    body: body.length > 0 ? body : [{ type: 'paragraph', runs: [] }],
  }
}

function inBold<T extends WordInline>(item: T): T {
  if (item.type === 'run') return { ...item, props: { bold: true, ...item.props } }
  return item.type === 'hyperlink' ? { ...item, runs: item.runs.map(inBold) } : item
}

/** Flattens nested tables to their paragraphs. */
function paragraphsOf(blocks: readonly WordBlock[]): WordParagraph[] {
  return blocks.flatMap((block) =>
    block.type === 'paragraph' ? block : block.rows.flatMap(({ cells }) => cells.flatMap(({ body }) => body)),
  )
}

function numberWithin(value: unknown, least: number, most: number): number {
  const number = Math.trunc(Number(value ?? least))
  return Number.isFinite(number) ? clamp(number, least, most) : least
}
