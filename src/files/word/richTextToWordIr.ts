/*
 * Converts a rich text document, given as a tree or as JSON, to the structure for a Word file.
 * Blocks are dispatched by node type to converters that call each other recursively, and text,
 * pictures and formulas go through `convertInline`. A single mutable context holds the current
 * position and the caches. Quotes, lists, cells and notes change the position for their content
 * and restore it afterwards, so nodes have to be converted one after another. Footnotes are
 * numbered before the conversion starts, and a table's columns are measured before its cells,
 * because their width limits the pictures inside.
 */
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
import { fetchPictureForWord, type ImageTransform, type WordPicture } from './pictureForWord'
import { altPrefixes } from './pictureSources'
import {
  codeHighlight,
  defaultMargins,
  defaultPageSize,
  emptyMarker,
  findHighlight,
  gapStyle,
  maxLevel,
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

/**
 * Everything is optional. Pictures and file names have default loaders, while formulas are drawn
 * only if a function for it is passed.
 */
export interface RichTextToWordOptions {
  title?: string
  author?: string
  /** Loads an image in a format that Word supports. Returns null if that fails. */
  loadPicture?(address: string, transform: ImageTransform): Promise<WordPicture | null>
  /** Renders a formula as an image. Without this, formulas are exported as LaTeX source. */
  drawFormula?(latex: string, isBlock: boolean): Promise<DrawnFormula | null>
  /** Returns a file's name, or null if it can't be loaded. */
  nameFile?(id: string): Promise<string | null>
  /** Called for each image that can't be loaded. Its URL is written instead. */
  onPictureLost?(address: string): void
}

/** In pixels. */
export interface DrawnFormula {
  /**
   * Used unchanged as the source of the exported image.
   */
  address: string
  width: number
  height: number
  /** Height of the part below the baseline. */
  depth: number
}

type ListKind = 'bullet' | 'ordered' | 'task'

/**
 * Created once per export. `withPosition` changes and restores `depth`, `left`, `quotes` and
 * `width`; the counter and the caches apply to the whole document.
 */
interface Context
  extends Required<Pick<RichTextToWordOptions, 'loadPicture' | 'nameFile'>>,
    Pick<RichTextToWordOptions, 'drawFormula' | 'onPictureLost'> {
  /** Number of enclosing lists; `left` is the indentation in points, `quotes` the number of enclosing quotes. */
  depth: number
  /**
   * Sum of the indentation of the enclosing lists and quotes. It starts at 0 again in table cells
   * and notes.
   */
  left: number
  quotes: number
  /** Width of the page's text area or of the current cell, in points. */
  width: number
  /** Number of ordered lists so far. */
  orderedListCount: number
  /**
   * Numbers by identifier, also used for references within the text of notes.
   */
  footnotes: FootnoteOrder
  /**
   * Notes that are referenced, with their first definition. `body` is set at the first reference.
   */
  notes: Map<string, { definition: RichTextNode; body?: Promise<WordParagraph[]> }>
  /** Cache of loaded images, which may appear several times. */
  pictures: Map<string, Promise<WordImage | null>>
}

/**
 * Returns an array because a node can give no block, like a referenced footnote, or many, like
 * code with one paragraph per line.
 */
type ConvertBlock = (context: Context, node: RichTextNode) => Promise<WordBlock[]>

const codeFont = 'Consolas'
const blockShading = 'F5F5F5'
const headerShading = 'EEEEEE'
const linkColor = '0563C1'
/**
 * In points per level. `convertList` compares the indentation of items with multiples of this
 * value.
 */
const listIndent = 18
const quoteIndent = 24
/**
 * Deeper quotes keep this level, though their indentation still grows.
 */
const maxQuotes = 9
/**
 * Start position for content that doesn't depend on its surroundings. The width has to be set
 * separately.
 */
const outermost = { depth: 0, left: 0, quotes: 0 }
/** A small gap between two blocks that Word would otherwise merge. */
const gapSettings = { styleId: gapStyle, spacing: { after: 0, line: 6, lineRule: 'exact' } } as const
/**
 * Limits `colspan` and `rowspan`, so that an absurd number can't create a huge grid.
 */
const maxSpan = 32
/** Font sizes in tables, in points. */
const defaultFontSize = 11
/**
 * If the longest words would need a smaller font than this, words may break instead.
 */
const minFontSize = 5.5
/** Used only if numbers and amounts would break otherwise. */
const minCrowdedFontSize = 1
/** Width of a character relative to its font size; few fonts have wider digits. */
const characterWidth = 0.58
/**
 * Bold text is assumed to be a fifth wider.
 */
const boldWidthFactor = 1.2
/** Horizontal cell margins, in points. */
const defaultCellMargin = 5.4
/**
 * Replaces the default margin as soon as the font has to shrink.
 */
const narrowCellMargin = 2
/** Vertical spacing of paragraphs in cells, in points. */
const cellSpacing = 3
/**
 * Longer words count as this many characters, so that a long URL can't claim most of the table.
 */
const maxWordLength = 24
/**
 * In crowded tables, this many characters of a word are kept together.
 */
const shortWordLength = 8
/** Maximum weight of a column when the width is distributed. */
const maxColumnWeight = 40
/** Minimum width of an image in a table, in characters. */
const minPictureWidth = 12
/** Minimum width for content in nested lists or narrow cells, in points. */
const minContentWidth = 24
/**
 * Keys are the values of the `type` attribute of HTML lists, where upper and lower case differ.
 */
const formatsByType: Record<string, string> = {
  a: 'lowerletter',
  A: 'upperletter',
  i: 'lowerroman',
  I: 'upperroman',
}
/**
 * Ordered lists have no entry and get a marker made from their level.
 */
const markers: Partial<Record<ListKind, string>> = { bullet: '•', task: emptyMarker }
/**
 * Space between the page margins, in points. Pictures and tables are fitted to it.
 */
const textWidth = defaultPageSize.w - defaultMargins.left - defaultMargins.right
const textHeight = defaultPageSize.h - defaultMargins.top - defaultMargins.bottom

/** Converts rich text for a Word file. Invalid input gives an empty document. Missing images don't cause an error. */
export async function richTextToWordIr(
  input: RichTextDocument | string,
  {
    title,
    author,
    loadPicture = fetchPictureForWord,
    drawFormula,
    nameFile = fetchFileName,
    onPictureLost,
  }: RichTextToWordOptions = {},
): Promise<WordIr> {
  const document = typeof input === 'string' ? parse(input) : input
  // Invalid JSON was parsed to null and ends here as well. The result has one empty paragraph
  // rather than no content.
  if (document?.type !== 'doc')
    return { meta: { title, author }, sections: [{ body: [{ type: 'paragraph', runs: [] }] }] }
  const now = new Date().toISOString()
  // Needed before the conversion, because a reference can come before its definition.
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
    orderedListCount: 0,
    footnotes,
    notes: findNotes(document),
    pictures: new Map(),
  }
  const body = await convertBlocks(context, document.content)
  return { meta: { title, author, created: now, modified: now }, sections: [{ body }] }
}

/**
 * Walks the whole tree before removing anything, since definitions and references can come in
 * either order.
 */
function findNotes(document: RichTextNode): Context['notes'] {
  const referencedIds = new Set<string>()
  const notes: Context['notes'] = new Map()
  function collect(node: RichTextNode): void {
    const identifier = identifierOf(node)
    if (node.type === 'footnoteReference') referencedIds.add(identifier)
    // The first definition of an identifier counts. Later ones are written in place by
    // `convertFootnote`.
    if (node.type === 'footnoteDefinition' && !notes.has(identifier)) notes.set(identifier, { definition: node })
    for (const child of node.content ?? []) collect(child)
  }
  collect(document)
  // What remains are notes with a reference. Deleting entries of a map during iteration is allowed
  // in JavaScript.
  for (const identifier of notes.keys()) if (!referencedIds.has(identifier)) notes.delete(identifier)
  return notes
}

/**
 * An error becomes null, and the link text is then written without a file name.
 */
function fetchFileName(id: string): Promise<string | null> {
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
  // Adds the paragraph's own indentation to that of its surroundings: 24 points within a quote of
  // 24 give 48. Other settings in `more` are applied last and replace the quote's shading.
  const totalIndent = left + (indent?.left ?? 0)
  return {
    type: 'paragraph',
    runs,
    ...(quotes > 0 && { quotes, shading: blockShading }),
    ...(totalIndent > 0 && { indent: { left: totalIndent } }),
    ...more,
  }
}

function convertBlocks(context: Context, nodes: readonly RichTextNode[] | undefined): Promise<WordBlock[]> {
  // Each sequence of siblings has its own inserter, so gaps depend on neighbours at the same
  // level.
  const insertGap = createGapInserter(context)
  return mapInOrder(nodes, async (node) => insertGap(await convertBlock(context, node)))
}

function createGapInserter(context: Context): (blocks: WordBlock[]) => WordBlock[] {
  // Read at creation, because the context changes while nested blocks are converted. Paragraphs
  // with more quote levels than this belong to a quote among the siblings.
  const { quotes } = context
  const isShaded = (block: WordBlock | undefined) =>
    block?.type === 'paragraph' && (block.code !== undefined || (block.quotes ?? 0) > quotes)
  let previous: WordBlock | undefined
  return (blocks) => {
    // A table is separated from what follows, while shaded blocks need a gap only if both
    // neighbours are shaded. Normal text after a quote gets none.
    const needsGap = previous?.type === 'table' || (isShaded(previous) && isShaded(blocks[0]))
    // A node without output keeps the previous block, so two code blocks with a referenced
    // footnote's definition between them still get their gap.
    previous = blocks.at(-1) ?? previous
    return needsGap ? [paragraph(context, [], gapSettings), ...blocks] : blocks
  }
}

/** Converts nodes sequentially, so that images are loaded in document order. */
async function mapInOrder<T>(
  nodes: readonly RichTextNode[] = [],
  convert: (node: RichTextNode) => Promise<T[]>,
): Promise<T[]> {
  // Waiting for each node also protects the shared context: in parallel, one node would see the
  // position that another has set.
  const results: T[] = []
  for (const node of nodes) results.push(...(await convert(node)))
  return results
}

function convertBlock(context: Context, node: RichTextNode): Promise<WordBlock[]> {
  // `hasOwn` prevents a type such as "constructor" from finding a property of the prototype.
  const converter = Object.hasOwn(blocks, node.type) ? blocks[node.type as NodeKindName] : undefined
  // Unknown types are not lost: inline nodes without children are put in a paragraph, others are
  // replaced by their content.
  return (converter ?? (!node.content && isInline(node) ? toParagraph : convertContent))(context, node)
}

const toParagraph: ConvertBlock = async (context, node) => [paragraph(context, await convertInline(context, node))]

/**
 * Gives at least one paragraph, so that an empty container still has a block.
 */
const convertContent: ConvertBlock = async (context, { content }) => {
  const inner = await convertBlocks(context, content)
  return inner.length > 0 ? inner : [paragraph(context, [])]
}

/**
 * The record type demands an entry for every node kind, so a new kind doesn't compile until it has
 * a converter.
 */
const blocks: Record<NodeKindName, ConvertBlock> = {
  paragraph: async (context, node) => [await convertParagraph(context, node)],
  // A missing or invalid level becomes 1, and levels above 6 become 6.
  heading: async (context, node) => [
    { ...(await convertParagraph(context, node)), headingLevel: clampInteger(node.attrs?.level, 1, 6) },
  ],
  bulletList: (context, node) => convertList(context, node, 'bullet'),
  orderedList: (context, node) => convertList(context, node, 'ordered'),
  taskList: (context, node) => convertList(context, node, 'task'),
  listItem: convertContent,
  taskItem: convertContent,
  blockquote: convertQuote,
  codeBlock: convertCode,
  horizontalRule: async (context) => [paragraph(context, [], { spacing: { before: 6, after: 6 }, isRule: true })],
  table: async (context, node) => [await convertTable(context, node)],
  tableRow: convertContent,
  tableHeader: convertContent,
  tableCell: convertContent,
  hardBreak: convertContent,
  image: toParagraph,
  video: toParagraph,
  mathInline: toParagraph,
  mathBlock: async (context, node) => [paragraph(context, await convertInline(context, node), { alignment: 'center' })],
  footnoteReference: toParagraph,
  footnoteDefinition: convertFootnote,
  blockEmbed: convertEmbed,
}

/**
 * A quote within a quote starts at 48 points. The callout title is inserted before the conversion,
 * so it is formatted like other text.
 */
function convertQuote(context: Context, { content }: RichTextNode): Promise<WordBlock[]> {
  const { left, quotes } = context
  return withPosition(context, { left: left + quoteIndent, quotes: Math.min(quotes + 1, maxQuotes) }, () =>
    convertContent(context, { type: 'blockquote', content: [...addCalloutTitle(content)] }),
  )
}

async function withPosition<T>(
  context: Context,
  position: Partial<Pick<Context, 'depth' | 'left' | 'quotes' | 'width'>>,
  convert: () => Promise<T>,
): Promise<T> {
  // The values are saved before the change and restored after `convert` has finished; without
  // `await` they would be reset too early. `orderedListCount` is left alone, as list ids must stay
  // unique in the document.
  const { depth, left, quotes, width } = context
  Object.assign(context, position)
  const converted = await convert()
  Object.assign(context, { depth, left, quotes, width })
  return converted
}

/** Referenced footnotes are written at the bottom of the page, others in place. */
async function convertFootnote(context: Context, node: RichTextNode): Promise<WordBlock[]> {
  // Compares the node itself, not the identifier, so a second definition with the same identifier
  // is still written here.
  if (context.notes.get(identifierOf(node))?.definition === node) return []
  const number = footnoteNumber(context, node)
  const [first, ...others] = await convertNote(context, node)
  // If the note starts with a table or is empty, the number gets a paragraph of its own.
  if (first?.type !== 'paragraph') return [paragraph(context, [number]), ...(first ? [first] : []), ...others]
  return [{ ...first, runs: [{ ...number, text: `${number.text} ` }, ...first.runs] }, ...others]
}

/** Converts the text of a footnote, which is Markdown. */
function convertNote(context: Context, { attrs }: RichTextNode): Promise<WordBlock[]> {
  // References within the note's text are replaced before the Markdown is parsed.
  const text = showFootnoteNumbers(String(attrs?.content ?? ''), (identifier) => context.footnotes.get(identifier))
  const { content } = htmlToRichText(markdownToHtml(text, 'sentDocument'))
  // Uses the full text width and no indentation, even if the reference is in a narrow cell or a
  // nested list.
  return withPosition(context, { ...outermost, width: textWidth }, () => convertBlocks(context, content))
}

async function convertReference(context: Context, node: RichTextNode): Promise<WordRun> {
  const note = context.notes.get(identifierOf(node))
  // Stores the promise, so that several references to a note share one conversion. Tables in notes
  // are reduced to their paragraphs.
  if (note) note.body ??= convertNote(context, note.definition).then(paragraphsOf)
  // Without a definition, the reference is just its number in brackets.
  return { ...footnoteNumber(context, node), ...(note && { footnote: await note.body }) }
}

/**
 * Gives "[3]" for the third note and "[?]" for an identifier without a number.
 */
function footnoteNumber({ footnotes }: Context, node: RichTextNode): WordRun {
  return {
    type: 'run',
    text: `[${footnotes.get(identifierOf(node)) ?? '?'}]`,
  }
}

async function convertCode(context: Context, node: RichTextNode): Promise<WordBlock[]> {
  const language = String(node.attrs?.language ?? '')
  // If the diagram can't be drawn, the code continues below and the source is exported as text.
  const diagram = isMermaidLanguage(language) && (await convertDiagram(context, textOf(node)))
  if (diagram) return [paragraph(context, [diagram], { alignment: 'center' })]
  const props = { fontFamily: codeFont }
  // Word gets one paragraph per line. Empty lines have no run but keep the code font through
  // `defaultRun`.
  const lines = textOf(node).split(/\r?\n/)
  // Space follows only the last line, so the lines look like one block. `code` is set even if the
  // language is empty, which is why `createGapInserter` compares it with undefined.
  return lines.map((line, index) =>
    paragraph(context, line ? [{ type: 'run', text: line, props }] : [], {
      code: language,
      shading: blockShading,
      spacing: { after: index === lines.length - 1 ? 8 : 0, line: 1 },
      defaultRun: props,
    }),
  )
}

/**
 * Becomes a quote with a bold title and the text below it. If there is nothing to read, the node
 * is left out.
 */
async function convertEmbed(context: Context, { attrs }: RichTextNode): Promise<WordBlock[]> {
  const embedded = await readEmbeddedBlock(String(attrs?.href ?? ''))
  if (!embedded) return []
  const inlineContent = [
    { type: 'text', text: embedded.title, marks: [{ type: 'bold' }] },
    { type: 'hardBreak' },
    { type: 'text', text: embedded.text },
  ]
  return convertQuote(context, { type: 'blockquote', content: [{ type: 'paragraph', content: inlineContent }] })
}

/** Detects inline nodes, which some notes have in place of blocks. */
function isInline(node: RichTextNode): boolean {
  // `leafRun` recognizes formulas, mentions and footnote nodes, provided that they have some text.
  return /^(?:image|video)$/.test(node.type) || node.text !== undefined || leafRun(node) !== null
}

/** Replaces a callout's marker with its icon and title. */
function addCalloutTitle(content: readonly RichTextNode[] = []): readonly RichTextNode[] {
  const [first, ...rest] = content
  // Looks at the text of the first paragraph only. That paragraph is replaced as a whole, and the
  // blocks after it stay as they are.
  const header = first?.type === 'paragraph' && parseCalloutHeader(textOf(first))
  if (!header) return content
  const title = { type: 'text', text: `${header.icon} ${header.title}`, marks: [{ type: 'bold' }] }
  return [{ ...first, content: [title] }, ...rest]
}

async function convertParagraph(context: Context, { attrs = {}, content }: RichTextNode): Promise<WordParagraph> {
  // The level can be stored under three names. Invalid values become 0, and each level adds 24
  // points, so level 2 gives 48.
  const indentLevel = Math.trunc(Number(attrs.indent ?? attrs['data-indent'] ?? attrs.dataIndent)) || 0
  const alignment = alignmentOf(attrs.textAlign)
  return paragraph(context, await convertInlines(context, content), {
    ...(alignment && { alignment }),
    ...(indentLevel > 0 && { indent: { left: indentLevel * 24 } }),
    ...(Number(attrs.lineHeight) >= 1 && { spacing: { line: Number(attrs.lineHeight) } }),
  })
}

/**
 * Anything but these four names gives undefined, so unexpected values don't reach the file.
 */
function alignmentOf(value: unknown): WordAlignment | undefined {
  return (['left', 'center', 'right', 'justify'] as const).find((name) => name === value)
}

async function convertList(context: Context, list: RichTextNode, kind: ListKind): Promise<WordBlock[]> {
  // Items nested deeper share the last level.
  const ilvl = Math.min(context.depth, maxLevel)
  if (kind === 'ordered') context.orderedListCount += 1
  // Each ordered list gets an id of its own, from 2 upwards, so that its numbering starts anew.
  // Bullet and task lists have nothing to count and share id 1.
  const numId = kind === 'ordered' ? 1 + context.orderedListCount : 1
  // Limited to the range of a signed 32-bit integer. The usual start of 1 is left out of the item
  // below.
  const start = clampInteger(list.attrs?.start ?? 1, 0, 2 ** 31 - 1)
  const item = {
    numId,
    ilvl,
    marker: markers[kind] ?? `${ilvl + 1}.`,
    numFmt: kind === 'ordered' ? (formatsByType[String(list.attrs?.type)] ?? 'decimal') : 'bullet',
    ...(start !== 1 && { start }),
  }
  const items = list.content?.filter(({ type }) => type === 'listItem' || type === 'taskItem')
  // Applies to the item's text and everything nested in it: a list at the top level starts at 18
  // points, a list within it at 36.
  const innerPosition = { depth: context.depth + 1, left: context.left + listIndent }
  return withPosition(context, innerPosition, () =>
    mapInOrder<WordBlock>(items, async ({ attrs, content = [] }) => {
      // The box is part of the text, as the marker of a task list is the same for checked and open
      // items.
      const checkbox: WordRun[] = kind === 'task' ? [{ type: 'run', text: attrs?.checked ? '☑ ' : '☐ ' }] : []
      const [first, ...others] = content
      const startsWithText = first?.type === 'paragraph' || first?.type === 'heading'
      // The list marker needs a paragraph. If the item starts with something else, such as a
      // table, an empty paragraph carries the marker and the whole content follows.
      const [firstBlock] = startsWithText ? await convertBlock(context, first) : []
      const { runs, indent, ...settings } = firstBlock?.type === 'paragraph' ? firstBlock : paragraph(context, [])
      // The default indentation is defined by the list.
      const isDefault = indent?.left === (ilvl + 1) * listIndent
      // At the top level the indentation is 18, the list's default, and is left out. Within a
      // quote it is 24 + 18 = 42 and has to be written.
      const firstParagraph = {
        ...settings,
        runs: [...checkbox, ...runs],
        ...(!isDefault && { indent }),
        list: item,
      }
      // Further blocks of the item have no marker and get their indentation from the context.
      return [firstParagraph, ...(await convertBlocks(context, startsWithText ? others : content))]
    }),
  )
}

function convertInlines(context: Context, nodes: readonly RichTextNode[] | undefined): Promise<WordInline[]> {
  return mapInOrder(nodes, (node) => convertInline(context, node))
}

/**
 * The order of the checks matters: `leafRun` also accepts formulas and footnote references, but
 * would turn them into plain text, so they are handled before it.
 */
async function convertInline(context: Context, node: RichTextNode): Promise<WordInline[]> {
  if (node.type === 'text') return [await convertText(context, node)]
  if (node.type === 'image') return [await convertLinkedPicture(context, node)]
  if (node.type === 'hardBreak') return [{ type: 'run', text: '\n' }]
  if (node.type === 'video') return convertVideo(context, node)
  if (/^math(?:Inline|Block)$/.test(node.type)) return convertFormula(context, node)
  if (node.type === 'footnoteReference') return [await convertReference(context, node)]
  const leaf = leafRun(node)
  if (leaf) return [leaf]
  // Unknown nodes with children are replaced by their content, without formatting of their own.
  if (node.content) return convertInlines(context, node.content)
  return node.text ? [{ type: 'run', text: node.text }] : []
}

/** Videos are exported as a link with their name. */
async function convertVideo(context: Context, { attrs = {} }: RichTextNode): Promise<WordInline[]> {
  // The original address is preferred. A video without any address is left out.
  const address = String(attrs.originalUrl || attrs.src || '')
  return address ? [await createLink(context, address, String(attrs.filename || address))] : []
}

/**
 * In points. The minimum keeps the result positive when deep nesting uses up the width; a picture
 * would otherwise get a negative scale.
 */
const getAvailableWidth = ({ width, left }: Context) => Math.max(width - left, minContentWidth)

/** Exports a formula as an image. The alt text has the source, so that an import can restore the formula. */
async function convertFormula(context: Context, node: RichTextNode): Promise<WordInline[]> {
  const latex = String(node.attrs?.latex || textOf(node))
  const isBlock = node.type === 'mathBlock'
  // Blank formulas aren't drawn. If drawing fails, the source is written as text instead.
  const drawn = latex.trim() && (await context.drawFormula?.(latex, isBlock).catch(() => null))
  if (!drawn) return latex ? [{ type: 'run', text: latex }] : []
  const { address, width, height, depth } = drawn
  // A pixel is 0.75 points at 96 pixels per inch. A formula of 400 pixels needs 300 points; with
  // 150 available, the scale is 0.5. Small formulas aren't enlarged.
  const scale = Math.min(1, getAvailableWidth(context) / (width * 0.75))
  const points = (pixels: number) => pixels * 0.75 * scale
  // The depth lets a formula sit on the baseline of the surrounding text, so formula blocks don't
  // need it.
  const size = { widthPt: points(width), heightPt: points(height), ...(!isBlock && { depthPt: points(depth) }) }
  return [
    {
      type: 'image',
      src: address,
      ...size,
      alt: (isBlock ? altPrefixes.formulaBlock : altPrefixes.formula) + latex,
    },
  ]
}

/** Exports nodes without an equivalent in Word, such as mentions, as text. */
function leafRun(node: RichTextNode): WordRun | null {
  // Null means that the node is of another type or has no text. `isInline` relies on this as well.
  const { type, attrs = {} } = node
  if (!/^(?:footnote|math|mention)/.test(type)) return null
  const text = String(attrs.latex || attrs.content || textOf(node) || attrs.label || '')
  return text ? { type: 'run', text } : null
}

/**
 * Joins the text of all descendants without separators, so words of adjacent paragraphs touch.
 */
const textOf = (node: RichTextNode): string => (node.text ?? '') + (node.content ?? []).map(textOf).join('')

async function convertText(context: Context, { text = '', marks = [] }: RichTextNode): Promise<WordInline> {
  // If two marks set the same property, the later one wins.
  const props = Object.assign({}, ...marks.map(propsOf)) as WordRunProps
  const href = getLinkUrl(marks)
  if (href) return createLink(context, href, text, props)
  return { type: 'run', text, ...(omitUndefined(props) && { props }) }
}

function getLinkUrl(marks: readonly RichTextMark[] = []): string {
  // Skips link marks without an address.
  return String(marks.findLast(({ type, attrs }) => type === 'link' && attrs?.href)?.attrs?.href ?? '')
}

/** Links to notes and files become plain text, since readers may have no access. Relative URLs become absolute. */
async function createLink(
  { nameFile }: Context,
  href: string,
  text: string,
  props: WordRunProps = {},
): Promise<WordRun | WordHyperlink> {
  const run = (text: string): WordRun => ({ type: 'run', text, ...(omitUndefined(props) && { props }) })
  const fileId = attachmentIdFromUrl(href)
  if (fileId) {
    // If the text already has something like ".pdf", the name isn't looked up. Otherwise "Minutes"
    // becomes "Minutes (report.pdf)".
    const containsFileName = /\.[a-z\d]{2,5}(?![a-z\d])/i.test(text)
    const name = containsFileName ? null : await nameFile(fileId)
    return run(name ? `${text} (${name})` : text)
  }
  // These addresses work only within the app or the note.
  if (/^(?:note:|#)/i.test(href)) return run(text)
  // One slash at the start means a path on the server. Two slashes start an address with its own
  // host, which stays unchanged.
  const address = /^\/(?!\/)/.test(href) ? (getServerUrl() || location.origin) + href : href
  // The usual link style comes first, so a colour set in the text replaces it.
  return {
    type: 'hyperlink',
    href: address,
    runs: [{ type: 'run', text, props: { color: linkColor, underline: true, ...props } }],
  }
}

/**
 * Links and unknown marks give undefined, which `Object.assign` ignores. Some marks are known
 * under two names, that of the editor and that of the HTML element.
 */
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
  // Transparency is ignored, as the pattern ends after the third channel.
  const channels = /^rgba?\(\s*(\d+)\s*,\s*(\d+)\s*,\s*(\d+)/i.exec(text)?.slice(1)
  if (channels) {
    // Channels above 255 are capped, since a third digit would make the result invalid: rgb(300,
    // 10, 0) gives FF0A00.
    const digits = channels.map((value) => Math.min(Number(value), 255).toString(16).padStart(2, '0'))
    return digits.join('').toUpperCase()
  }
  // Colour names don't match and give undefined, which `highlightOf` uses to tell them from custom
  // colours.
  const [, digits = ''] = /^#?([0-9a-f]{3}|[0-9a-f]{6})$/i.exec(text) ?? []
  const full = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits
  return full.toUpperCase() || undefined
}

/** Uses shading for custom colours, since Word supports only sixteen highlight colours. */
function highlightOf(color: string): WordRunProps {
  // "#ffee00" becomes shading. A name is looked up among Word's highlight colours, and yellow is
  // used if it isn't found.
  const shading = normalizeColor(color)
  return shading ? { shading } : { highlight: findHighlight(color)?.toLowerCase() ?? 'yellow' }
}

/**
 * Plain numbers are taken as points, but text without a unit as pixels: 16 stays 16, while "16"
 * and "16px" give 12. Other units, such as em, give undefined.
 */
function fontSizeOf(size: unknown): number | undefined {
  if (typeof size === 'number') return size > 0 ? size : undefined
  const [, digits, unit] = /^\s*(\d+(?:\.\d+)?)\s*(pt|px)?\s*$/i.exec(String(size ?? '')) ?? []
  const value = Number(digits) || 0
  return (unit?.toLowerCase() === 'pt' ? value : toPoints(value)) || undefined
}

/**
 * Rounds to half points, the unit of font sizes in Word: 15 pixels are 11.25 points and become
 * 11.5.
 */
const toPoints = (pixels: number): number => Math.round((pixels * 72 * 2) / 96) / 2

async function convertDiagram(context: Context, source: string): Promise<WordInline | null> {
  const drawn = await drawDiagram(source)
  if (!drawn) return null
  // Uses the same path as other pictures, so the diagram is scaled to the available width.
  const picture = await convertPicture(context, { type: 'image', attrs: { src: drawn.dataUrl, width: drawn.width } })
  // The alt text keeps the source after a prefix, from which `readPictureSource` can restore it.
  // If the picture is lost, null makes `convertCode` write the source as code.
  return picture.type === 'image' ? { ...picture, alt: altPrefixes.diagram + source } : null
}

async function convertLinkedPicture(context: Context, node: RichTextNode): Promise<WordInline> {
  const picture = await convertPicture(context, node)
  const href = getLinkUrl(node.marks)
  // The empty text doesn't matter, as the picture takes its place. For notes and files
  // `createLink` returns a plain run, and the picture then stays without a link.
  const link = href && picture.type === 'image' && (await createLink(context, href, ''))
  return link && link.type === 'hyperlink' ? { ...link, runs: [picture] } : picture
}

async function convertPicture(context: Context, { attrs = {} }: RichTextNode): Promise<WordRun | WordImage> {
  const src = String(attrs.src ?? '')
  if (!src) return { type: 'run', text: t('word.pictureMissing') }
  const { rotation, flipX } = attrs
  // Includes the transformation, because the same picture may appear rotated in one place and
  // upright in another.
  const key = JSON.stringify([src, rotation, flipX])
  // The promise is stored, including one that gives null, so a picture that can't be loaded isn't
  // tried again.
  const loaded = context.pictures.get(key) ?? loadImage(context, src, { rotation, flipX })
  context.pictures.set(key, loaded)
  const image = await loaded
  // Shorten data URLs, which can be very long.
  const address = src.startsWith('data:') ? `${src.slice(0, 40)}…` : src
  // The callback runs for each place where the picture is used, even if the failed result came
  // from the cache.
  if (!image) {
    context.onPictureLost?.(address)
    return { type: 'run', text: t('word.pictureLost', { address }) }
  }
  const sides = [pixelsOf(attrs.width), pixelsOf(attrs.height)]
  // After a quarter turn, the sides set in the note swap. This is the case for 90, 270 and -90
  // degrees, but not for 180.
  const isSideways = Math.abs(Number(rotation) || 0) % 180 === 90
  const [width = 0, height = 0] = isSideways ? sides.reverse() : sides
  // The spread makes a copy, so the cached image keeps its own size for the next use. A size of 0
  // means that the note sets none.
  return {
    ...image,
    ...fitImageSize(getAvailableWidth(context), width, height, image),
    ...(!width && !height && { isUnsized: true }),
    ...(!!attrs.alt && { alt: String(attrs.alt) }),
  }
}

/**
 * Accepts 320, "320" and "320px". Percentages and other units give 0, which counts as not set.
 */
function pixelsOf(value: unknown): number {
  const [, digits] = /^\s*(\d+(?:\.\d+)?)\s*(?:px)?\s*$/i.exec(String(value ?? '')) ?? []
  return Number(digits) || 0
}

async function loadImage({ loadPicture }: Context, src: string, transform: ImageTransform): Promise<WordImage | null> {
  const picture = await loadPicture(src, transform)
  if (!picture) return null
  const { blob, width, height } = picture
  // The two sizes are in pixels here, despite their names. `fitImageSize` expects this and returns
  // the points that replace them.
  return { type: 'image', src: await readAsDataUrl(blob), widthPt: width, heightPt: height }
}

/** Returns the size in points: as set in the note, or else the image's own, scaled down to the available space. */
function fitImageSize(
  availableWidth: number,
  width: number,
  height: number,
  { widthPt: ownWidth = 1, heightPt: ownHeight = 1 }: WordImage,
): { widthPt: number; heightPt: number } {
  // A missing side follows from this ratio. With an own size of 800 × 400 and a set width of 400,
  // the height is 200, which gives 300 × 150 points. If 240 points are available, the result is
  // 240 × 120.
  const aspectRatio = ownWidth / ownHeight
  const widthPx = width || (height ? height * aspectRatio : ownWidth)
  const heightPx = height || widthPx / aspectRatio
  const points = [widthPx * 0.75, heightPx * 0.75] as const
  // One factor for both sides keeps the proportions and fits the picture into the width and onto
  // one page.
  const scale = Math.min(1, availableWidth / points[0], textHeight / points[1])
  return { widthPt: Math.max(1, Math.round(points[0] * scale)), heightPt: Math.max(1, Math.round(points[1] * scale)) }
}

async function convertTable(context: Context, { content = [] }: RichTextNode): Promise<WordTable> {
  const rows = content.filter(({ type }) => type === 'tableRow')
  const { left: indent, quotes } = context
  // Both the column widths and the lookup of each cell's width below depend on these positions, so
  // they are computed for all rows first.
  const positions = getCellPositions(rows)
  const userWidths = getUserWidths(positions)
  const { colWidths, fontSize } = fitColumns(positions, textWidth - indent, userWidths)
  const isSmall = fontSize < defaultFontSize
  // Left and right margin together, subtracted from the cell's width to get the space for its
  // content.
  const margins = 2 * (isSmall ? narrowCellMargin : defaultCellMargin)
  return {
    type: 'table',
    colWidths,
    // Widths computed for a smaller font don't count as set by the user.
    ...(userWidths.length > 0 && !isSmall && { isFixed: true }),
    ...(indent > 0 && { indent }),
    ...(quotes > 0 && { quotes }),
    ...(isSmall && { cellMargin: narrowCellMargin }),
    rows: await mapInOrder(rows, async (row) => {
      const cells = row.content?.filter(({ type }) => type === 'tableCell' || type === 'tableHeader')
      return [
        {
          type: 'row' as const,
          cells: await mapInOrder(cells, async (cell) => {
            // A cell in column 1 with a span of 2 gets the widths of columns 1 and 2.
            const { column = 0, span = 1 } = positions.get(cell) ?? {}
            const converted = await convertCell(context, cell, sum(colWidths.slice(column, column + span)) - margins)
            // Done after the conversion, since the cell's content is converted without knowing the
            // table's font size.
            if (isSmall) for (const paragraph of converted.body) setFontSize(paragraph, fontSize)
            return [converted]
          }),
          ...(cells?.every(({ type }) => type === 'tableHeader') && { isHead: true }),
          ...(Number(row.attrs?.height) > 0 && { height: toPoints(Number(row.attrs?.height)) }),
        },
      ]
    }),
  }
}

type CellPositions = ReadonlyMap<RichTextNode, { column: number; span: number }>

/** Returns the column of each cell, taking into account cells that span several rows. */
function getCellPositions(rows: readonly RichTextNode[]): CellPositions {
  const positions = new Map<RichTextNode, { column: number; span: number }>()
  /** For each column, the number of rows that are still covered by a cell above. */
  let coveredRows: number[] = []
  for (const { content = [] } of rows) {
    let column = 0
    for (const cell of content) {
      // Skips columns that a cell from an earlier row still covers. If the first cell above spans
      // two rows, the first cell of this row is in column 1.
      while (coveredRows[column]) column += 1
      const span = clampInteger(cell.attrs?.colspan, 1, maxSpan)
      positions.set(cell, { column, span })
      // Marks the columns of this cell and moves on to the one after it.
      for (const end = column + span; column < end; column += 1) {
        coveredRows[column] = clampInteger(cell.attrs?.rowspan, 1, maxSpan)
      }
    }
    // The current row is done, so a `rowspan` of 2 leaves 1 and blocks the column in just the next
    // row. `Array.from` also fills gaps in the array with 0.
    coveredRows = Array.from(coveredRows, (count = 0) => Math.max(0, count - 1))
  }
  return positions
}

/** Column widths set by the user, in pixels; empty if there are none. Other columns get the average. */
function getUserWidths(positions: CellPositions): number[] {
  const userWidths: number[] = []
  for (const [{ attrs }, { column, span }] of positions) {
    const widths = Array.isArray(attrs?.colwidth) ? attrs.colwidth : []
    // The first width found for a column counts; later cells only fill in missing ones.
    for (let index = 0; index < span; index += 1) userWidths[column + index] ||= Number(widths[index]) || 0
  }
  const definedWidths = userWidths.filter(Boolean)
  // For [100, 0, 200] the average of the defined widths is 150, so the result is [100, 150, 200].
  return definedWidths.length > 0 ? userWidths.map((width) => width || sum(definedWidths) / definedWidths.length) : []
}

/**
 * Calculates the column widths and the font size, in points. Widths are as set by the user, or else depend on the
 * amount of text, but each column fits its longest word. If the page is too narrow, the font shrinks to a readable
 * minimum; below it, words may break, but numbers with their units never do.
 */
function fitColumns(
  positions: CellPositions,
  availableWidth: number,
  userWidths: readonly number[],
): { colWidths: number[]; fontSize: number } {
  // Three values per column, in characters: the amount of text, the longest word, and the longest
  // number with its unit.
  const weights: number[] = []
  const wordWidths: number[] = []
  const amountWidths: number[] = []
  for (const [cell, { column, span }] of positions) {
    // Pictures have no text to measure, so their column gets the maximum weight.
    const weight = hasPicture(cell) ? maxColumnWeight : widthOfText(textOf(cell))
    for (let index = column; index < column + span; index += 1) {
      // Keeps the largest weight so far, between 10 and 40. Cells across several columns count as
      // 0 and so don't change it, because their text can't be assigned to one column.
      weights[index] = clampInteger(span > 1 ? 0 : weight, weights[index] ?? 10, maxColumnWeight)
      // The minimum of 1 keeps the sums above zero, which are used as divisors below.
      wordWidths[index] = Math.max(wordWidths[index] ?? 1, span > 1 ? 0 : widthOf(cell, splitWords))
      amountWidths[index] = Math.max(amountWidths[index] ?? 1, span > 1 ? 0 : widthOf(cell, findAmounts))
    }
  }
  // Reserves both margins and one extra point for each column.
  const getTextWidth = (margin: number) => availableWidth - wordWidths.length * (2 * margin + 1)
  // Rounds down to half points, so the text still fits. With 400 points for 100 characters, 400 /
  // 58 is about 6.9 and gives 6.5.
  const getFontSizeFor = (contentWidths: readonly number[]) =>
    Math.floor((2 * getTextWidth(narrowCellMargin)) / (sum(contentWidths) * characterWidth)) / 2
  // Checks whether the longest words fit at the normal font size and margins.
  const isTooWide = sum(wordWidths) * characterWidth * defaultFontSize > getTextWidth(defaultCellMargin)
  // Even the smallest readable font is too large for the words, so long ones have to break.
  const isCrowded = isTooWide && getFontSizeFor(wordWidths) < minFontSize
  // A column with a word of 15 characters and an amount of 10 must fit 10; without an amount, it
  // must fit 8.
  const unbreakableWidths = isCrowded
    ? wordWidths.map((word, index) => Math.max(amountWidths[index] ?? 0, Math.min(word, shortWordLength)))
    : wordWidths
  // Crowded tables start at the readable minimum and go below it only if the amounts wouldn't fit
  // otherwise.
  const [minSize, maxSize] = isCrowded ? [minCrowdedFontSize, minFontSize] : [minFontSize, defaultFontSize]
  const fontSize = isTooWide ? clamp(getFontSizeFor(unbreakableWidths), minSize, maxSize) : defaultFontSize
  const margins = 2 * (isTooWide ? narrowCellMargin : defaultCellMargin) + 1
  // At 11 points, a word of 10 characters needs 63.8 points and the margins 11.8, so the column
  // gets at least 75.6.
  const minWidths = unbreakableWidths.map((word) => word * characterWidth * fontSize + margins)
  const defaultShares = isCrowded ? wordWidths : weights
  // The user's widths are scaled to the available space. Only what exceeds the minimum of a column
  // counts as its share of the rest.
  const extraUserWidths = userWidths.map((width, index) =>
    Math.max(0, (availableWidth * width) / sum(userWidths) - (minWidths[index] ?? 0)),
  )
  // If no column is wider than its minimum, or no widths are set, the rest is distributed by the
  // content.
  const shares = sum(extraUserWidths) > 0 ? extraUserWidths : defaultShares
  const remainingWidth = Math.max(0, availableWidth - sum(minWidths))
  const widths = minWidths.map((width, index) => width + (remainingWidth * (shares[index] ?? 0)) / sum(shares))
  // The last scaling makes the columns add up to the available width, even if their minimums
  // together exceed it.
  return { colWidths: widths.map((width) => (availableWidth * width) / sum(widths)), fontSize }
}

/**
 * Searches at any depth, since pictures are usually inside a cell's paragraphs.
 */
const hasPicture = ({ type, content = [] }: RichTextNode): boolean => type === 'image' || content.some(hasPicture)

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)

/** Text width in characters. Chinese characters count twice. */
const widthOfText = (text: string) => text.replace(/[\u3000-\uffff]/g, '$&$&').length

/** Splits text where lines can break: at spaces, except non-breaking ones, and at Chinese characters. */
const splitWords = (text: string) => [...text.split(/(?:[^\S\u00a0\u202f]|[\u3000-\uffff])+/), ...findAmounts(text)]
/**
 * `match` returns null if nothing is found, but callers spread the result and need an array.
 */
const findAmounts = (text: string) => text.match(amountPattern) ?? []

/** Width of the longest part of a node's text, in characters. Long URLs may break. */
function widthOf({ type, attrs, text = '', marks = [], content = [] }: RichTextNode, split: typeof splitWords): number {
  // Assumes 8 pixels per character: 48 pixels count as 6 characters. Wider pictures count as 12,
  // since they can be scaled down.
  if (type === 'image') return clamp(Number(attrs?.width) / 8 || minPictureWidth, 1, minPictureWidth)
  const isBold = type === 'tableHeader' || marks.some((mark) => mark.type === 'bold')
  // `split` decides what must stay together: whole words or just amounts.
  const parts = split(text).map((part) => Math.min(widthOfText(part), maxWordLength))
  return Math.max(0, ...parts, ...content.map((node) => widthOf(node, split))) * (isBold ? boldWidthFactor : 1)
}

/** Sets the size of all runs, and the paragraph's default: imports ignore sizes that equal the default. */
function setFontSize(paragraph: WordParagraph, size: number): void {
  // Changes the paragraph in place. `convertCell` has just created it, so nothing else is
  // affected.
  paragraph.runs = paragraph.runs.map((item) => withFontSize(item, size))
  paragraph.defaultRun = { ...paragraph.defaultRun, fontSize: size }
}

function withFontSize<T extends WordInline>(item: T, size: number): T {
  // A size that was set in the text itself is kept, even in a table with a smaller font.
  if (item.type === 'run') return { ...item, props: { ...item.props, fontSize: item.props?.fontSize ?? size } }
  return item.type === 'hyperlink' ? { ...item, runs: item.runs.map((run) => withFontSize(run, size)) } : item
}

async function convertCell(
  context: Context,
  { type, attrs = {}, content }: RichTextNode,
  width: number,
): Promise<WordTable['rows'][number]['cells'][number]> {
  const align = alignmentOf(attrs.align)
  // The content starts without the table's indentation or quote level, but with the cell's own
  // width as the limit.
  const blocks = await withPosition(context, { ...outermost, width }, () => convertBlocks(context, content))
  // Settings of the paragraph take precedence over those of the cell, for both spacing and
  // alignment. The copies allow `setFontSize` to change them later.
  const body = paragraphsOf(blocks).map((paragraph) => ({
    ...paragraph,
    spacing: { before: cellSpacing, after: cellSpacing, ...paragraph.spacing },
    ...(align && !paragraph.alignment && { alignment: align }),
    ...(type === 'tableHeader' && { runs: paragraph.runs.map(withBold) }),
  }))
  // Word requires at least one paragraph in a cell, so an empty one gets a paragraph without runs.
  return {
    type: 'cell',
    gridSpan: clampInteger(attrs.colspan, 1, maxSpan),
    rowSpan: clampInteger(attrs.rowspan, 1, maxSpan),
    ...(type === 'tableHeader' && { shading: headerShading }),
    body: body.length > 0 ? body : [{ type: 'paragraph', runs: [] }],
  }
}

function withBold<T extends WordInline>(item: T): T {
  // Header text is bold unless the run has its own value. Pictures are returned unchanged.
  if (item.type === 'run') return { ...item, props: { bold: true, ...item.props } }
  return item.type === 'hyperlink' ? { ...item, runs: item.runs.map(withBold) } : item
}

/** Flattens nested tables to their paragraphs. */
function paragraphsOf(blocks: readonly WordBlock[]): WordParagraph[] {
  // Goes through nested tables row by row and cell by cell, so the text keeps its reading order.
  return blocks.flatMap((block) =>
    block.type === 'paragraph' ? block : block.rows.flatMap(({ cells }) => cells.flatMap(({ body }) => body)),
  )
}

/**
 * Missing, invalid and infinite values give `least`. Fractions are cut off before the limits
 * apply, so "3.9" becomes 3.
 */
function clampInteger(value: unknown, least: number, most: number): number {
  const number = Math.trunc(Number(value ?? least))
  return Number.isFinite(number) ? clamp(number, least, most) : least
}
