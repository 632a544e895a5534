/*
 * Turns the bytes of a .docx package into the block structure of the preview. One context object
 * is passed down from the body through paragraphs, runs and drawings, and the readers leave
 * results in it: picture URLs, ids of referenced notes and paragraphs of text boxes. The body is
 * read in document order, because list items and notes are counted as they are met. Notes come
 * after the body, when the order of their references is known. Text box paragraphs wait in the
 * context until the code that reads the body or a cell takes them out.
 */
import { getFileExtension } from '@/lib/fileKinds'
import {
  createListCounter,
  formatCount,
  type ListCounter,
  maxStyleChain,
  readListSettings,
  readListStyles,
  readNumbering,
} from './numbering'
import { type DocxRelationship, type OpcPackage, openPackage, targetPath } from './opcPackage'
import {
  defaultMargins,
  defaultPageSize,
  type WordAlignment,
  type WordBlock,
  type WordCellBorders,
  type WordDocMeta,
  type WordHyperlink,
  type WordImage,
  type WordInline,
  type WordIr,
  type WordParagraph,
  type WordRun,
  type WordRunProps,
  type WordSpacing,
  type WordTable,
  type WordTableCell,
} from './wordIr'
import { attributeOf, childOf, childrenOf, integerFrom, numberFrom, omitUndefined, valOf } from './xml'

/**
 * Shared by the readers and changed while they run. `readNotes` makes a shallow copy with other
 * relationships, so the maps and arrays in the copy are still the same objects.
 */
interface DocxReadContext {
  pkg: OpcPackage
  /**
   * Relationships of the part being read. Ids are unique only within one part, so `rId3` in the
   * footnotes can mean something else than in the main text.
   */
  rels: Map<string, DocxRelationship>
  /**
   * Returns 1 to 6, or undefined if neither the style nor one it is based on is a heading.
   */
  headingLevelOf(styleId: string): number | undefined
  /**
   * Called once for each paragraph that is read, in reading order.
   */
  countItem: ListCounter
  /** Object URLs of images by the path of their part. */
  pictures: Map<string, string>
  /**
   * Filled by `collectTextBoxes` while a paragraph is read. Callers take the entries out with
   * `splice(0)`, or they would appear again after a later paragraph.
   */
  textBoxParagraphs: WordParagraph[]
  /** Ids of the referenced notes by kind, in the order of their references. */
  notes: Record<NoteKind, string[]>
}

/**
 * The values are also the element names in the XML, and with an added "s" the file names of the
 * parts, so they can't be renamed freely.
 */
type NoteKind = 'footnote' | 'endnote'

const mainPart = 'word/document.xml'
const relationships = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
/**
 * An inch has 914,400 EMU and 72 points, which gives 12,700 EMU per point.
 */
const emuPerPoint = 12_700
const twipsPerPoint = 20

/**
 * Looked up in lower case. A value that isn't listed gives undefined, and the paragraph then has
 * no alignment of its own.
 */
const alignments: Record<string, WordAlignment> = {
  left: 'left',
  start: 'left',
  center: 'center',
  right: 'right',
  end: 'right',
  both: 'justify',
  justify: 'justify',
  distribute: 'justify',
}

/**
 * Other values, such as `baseline`, give undefined, which means normal text.
 */
const positions: Record<string, WordRunProps['position']> = { superscript: 'super', subscript: 'sub' }

/**
 * By file extension. The type matters most for SVG, which browsers don't display from a blob
 * without its MIME type.
 */
const pictureTypes: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  bmp: 'image/bmp',
  webp: 'image/webp',
  svg: 'image/svg+xml',
}

/**
 * Styles and numbering are read first, since reading a paragraph already needs heading levels and
 * list counters.
 */
export async function readDocxToIr(bytes: Uint8Array): Promise<WordIr> {
  const pkg = openPackage(bytes)
  const meta = readMeta(pkg.getXml('docProps/core.xml'))
  const styles = pkg.getXml('word/styles.xml')
  const context: DocxReadContext = {
    pkg,
    headingLevelOf: readHeadingLevels(styles),
    countItem: createListCounter(readNumbering(pkg.getXml('word/numbering.xml')), readListStyles(styles)),
    rels: pkg.getRels(mainPart),
    pictures: new Map(),
    textBoxParagraphs: [],
    notes: { footnote: [], endnote: [] },
  }
  // Object URLs keep their data in memory until they are revoked. On success the caller gets them
  // in `resources.blobUrls`; after an error nobody else would know them, so they are revoked here.
  try {
    const body: WordBlock[] = []
    for (const element of getContentElements(childOf(pkg.getXml(mainPart), 'body'))) {
      if (element.localName === 'p') {
        const paragraph = readParagraph(context, element)
        // Empties the shared list, so that the next paragraph starts without the text boxes of
        // this one.
        const textBoxParagraphs = context.textBoxParagraphs.splice(0)
        // Skip paragraphs that only anchor a text box.
        if (textBoxParagraphs.length === 0 || paragraph.runs.length > 0) body.push(paragraph)
        // All text boxes anchored in one paragraph share a single table, placed after the
        // paragraph's own text.
        if (textBoxParagraphs.length > 0) body.push(createTextBoxTable(textBoxParagraphs))
      } else if (element.localName === 'tbl') body.push(...readTable(context, element))
    }
    // Must follow the loop above, which fills the lists of note ids.
    const notes = [...readNotes(context, 'footnote'), ...readNotes(context, 'endnote')]
    // A rule separates the notes from the text.
    if (notes.length > 0) body.push({ type: 'paragraph', runs: [], isRule: true }, ...notes)
    const blobUrls = [...context.pictures.values()]
    return {
      meta,
      sections: [{ pageSize: defaultPageSize, margins: defaultMargins, body }],
      ...(blobUrls.length > 0 && { resources: { blobUrls } }),
    }
  } catch (error) {
    for (const url of context.pictures.values()) URL.revokeObjectURL(url)
    throw error
  }
}

/** Returns the child elements, including those inside content controls and tracked insertions. */
function getContentElements(element: Element | undefined): Element[] {
  // Wrappers are replaced by their content at the same place, at any depth. Deleted text in `del`
  // or `moveFrom` is not unwrapped, and since callers pick out the elements they know, it
  // disappears.
  return [...(element?.children ?? [])].flatMap((child) => {
    // Takes the content alone, without the control's properties.
    if (child.localName === 'sdt') return getContentElements(childOf(child, 'sdtContent'))
    return /^(?:ins|moveTo|smartTag|customXml|fldSimple|bdo|dir)$/.test(child.localName)
      ? getContentElements(child)
      : [child]
  })
}

/** Collects all notes of one kind, shown below the text since the preview has no page breaks. */
function readNotes(context: DocxReadContext, kind: NoteKind): WordParagraph[] {
  // The list has one entry per reference, so a note that is referenced twice is shown twice, under
  // two numbers.
  const ids = context.notes[kind]
  if (ids.length === 0) return []
  const part = `word/${kind}s.xml`
  // Looking notes up by the referenced ids leaves out entries without a reference, such as the
  // separator lines that Word stores in the same part.
  const noteElements = new Map(
    childrenOf(context.pkg.getXml(part), kind).map((element) => [attributeOf(element, 'id'), element]),
  )
  // Links and pictures in notes use the relationships of the notes part. Everything else is
  // shared, so list counters go on and new picture URLs end up in the same map.
  const noteContext = { ...context, rels: context.pkg.getRels(part) }
  return ids.flatMap((id, index) => {
    const [first, ...others] = getContentElements(noteElements.get(id))
      .filter(({ localName }) => localName === 'p')
      .map((element) => readParagraph(noteContext, element))
    // The position in the list equals the number that `readRun` gave to the reference, so the two
    // match.
    const number = createNoteNumber(kind, index + 1)
    // The number goes in front of the first paragraph's text. A missing or empty note gives
    // nothing, but later notes keep their numbers because the index still counts it.
    return first ? [{ ...first, runs: [number, ...first.runs] }, ...others] : []
  })
}

/**
 * Used for the reference and for the note itself, so both look alike: the third footnote is 3, the
 * third endnote iii.
 */
function createNoteNumber(kind: NoteKind, count: number): WordRun {
  const text = formatCount(count, kind === 'footnote' ? 'decimal' : 'lowerroman')
  return { type: 'run', text, props: { position: 'super' } }
}

/**
 * A table with one cell makes the text of the box stand out as a unit.
 */
function createTextBoxTable(body: WordParagraph[]): WordTable {
  return {
    type: 'table',
    rows: [{ type: 'row', cells: [{ type: 'cell', gridSpan: 1, rowSpan: 1, body }] }],
  }
}

/**
 * Empty elements count as missing. The result is an empty object if no field has a value.
 */
function readMeta(root: Element | undefined): WordDocMeta {
  const text = (name: string) => childOf(root, name)?.textContent || undefined
  return (
    omitUndefined({
      title: text('title'),
      author: text('creator'),
      created: text('created'),
      modified: text('modified'),
    }) ?? {}
  )
}

/**
 * Builds the map of styles once and returns a function that searches it for each paragraph. A
 * style without a heading name takes the level of the style it is based on: a custom style based
 * on "heading 2" gives 2.
 */
function readHeadingLevels(root: Element | undefined): DocxReadContext['headingLevelOf'] {
  const styles = new Map(
    childrenOf(root, 'style').map((style) => [
      attributeOf(style, 'styleId') ?? '',
      { name: valOf(style, 'name')?.toLowerCase() ?? '', basedOn: valOf(style, 'basedOn') },
    ]),
  )
  return (styleId) => {
    const seen = new Set<string>()
    let id: string | undefined = styleId
    // Stops at a style that was already visited, since a damaged file can have styles based on
    // each other, and at the maximum length of the chain.
    while (id && !seen.has(id) && seen.size < maxStyleChain) {
      seen.add(id)
      const style = styles.get(id)
      // The name is tried before the id. The id alone is enough if the style isn't defined in the
      // file, as with `Heading2`.
      const level = headingLevelIn(style?.name ?? '') ?? headingLevelIn(id.toLowerCase())
      if (level || !style) return level
      id = style.basedOn
    }
    return undefined
  }
}

/**
 * Expects lower case. Accepts forms such as "heading 2", "heading-2" and "标题 2".
 */
function headingLevelIn(name: string): number | undefined {
  const [, digit] = /heading\s*-?\s*(\d)/.exec(name) ?? /标题\s*(\d)/.exec(name) ?? []
  // Without a match this is NaN, which fails both comparisons below and so gives undefined, as do
  // 0 and 7 to 9.
  const level = Number(digit)
  return level >= 1 && level <= 6 ? level : undefined
}

/**
 * Reading has side effects on the context: it counts list items and notes and collects text boxes.
 * Reading the same paragraph twice would therefore change the result.
 */
function readParagraph(context: DocxReadContext, element: Element): WordParagraph {
  const settings = childOf(element, 'pPr')
  const borders = childOf(settings, 'pBdr')
  const styleId = valOf(settings, 'pStyle')
  const indent = childOf(settings, 'ind')
  const runs: WordInline[] = []
  // Children other than runs and links, such as bookmarks or deleted text, are ignored.
  for (const child of getContentElements(element)) {
    if (child.localName === 'r') runs.push(...readRun(context, child))
    else if (child.localName === 'hyperlink') runs.push(...readHyperlink(context, child))
  }
  // An empty paragraph with a border at the bottom or top is a horizontal line. The list counter
  // also gets the style id, because numbering can come from the style instead of the paragraph.
  return {
    type: 'paragraph',
    runs,
    ...omitUndefined({
      isRule: (runs.length === 0 && !!(childOf(borders, 'bottom') ?? childOf(borders, 'top'))) || undefined,
      styleId,
      headingLevel: styleId ? context.headingLevelOf(styleId) : undefined,
      alignment: alignments[valOf(settings, 'jc')?.toLowerCase() ?? ''],
      indent: omitUndefined({
        left: readLength(indent, 'left', 'start'),
        right: readLength(indent, 'right', 'end'),
        firstLine: readLength(indent, 'firstLine'),
        hanging: readLength(indent, 'hanging'),
      }),
      spacing: readSpacing(childOf(settings, 'spacing')),
      list: context.countItem(readListSettings(settings), styleId),
      shading: getFillColor(settings),
      defaultRun: readRunProps(childOf(settings, 'rPr')),
    }),
  }
}

/**
 * Expects the properties element that contains `shd`. White and `auto` count as no fill.
 */
function getFillColor(element: Element | undefined): string | undefined {
  const fill = attributeOf(childOf(element, 'shd'), 'fill')?.toLowerCase()
  return fill && fill !== 'auto' && fill !== 'ffffff' ? fill : undefined
}

/** Returns the first numeric attribute of these, converted to points. */
function readLength(element: Element | undefined, ...names: string[]): number | undefined {
  // Zero is a valid length and ends the search. For example, 720 twips give 36 points.
  for (const name of names) {
    const twips = numberFrom(attributeOf(element, name))
    if (twips !== undefined) return twips / twipsPerPoint
  }
  return undefined
}

function readSpacing(element: Element | undefined): WordSpacing | undefined {
  // Zero stands for a missing line height, which is then left out together with its rule.
  const line = numberFrom(attributeOf(element, 'line')) ?? 0
  // Undefined for `auto` and for a missing rule. The line height is then in 240ths of a line, so
  // 360 means 1.5 lines; with `exact` the same 360 means 18 points.
  const rule = { exact: 'exact', atleast: 'atLeast' }[attributeOf(element, 'lineRule')?.toLowerCase() ?? '']
  return omitUndefined<WordSpacing>({
    before: readLength(element, 'before'),
    after: readLength(element, 'after'),
    ...(line > 0 && {
      line: line / (rule ? twipsPerPoint : 240),
      lineRule: (rule as WordSpacing['lineRule']) ?? 'auto',
    }),
  })
}

/**
 * One run element can hold text, breaks, notes and pictures, so it may give several items. They
 * share one `props` object, so changing it in place would affect them all.
 */
function readRun(context: DocxReadContext, element: Element): (WordRun | WordImage)[] {
  const props = readRunProps(childOf(element, 'rPr'))
  const run = (text: string): WordRun[] => (text ? [{ type: 'run', text, ...(props && { props }) }] : [])
  // Nested so that alternatives can be read recursively with the same formatting.
  function readContent(child: Element): (WordRun | WordImage)[] {
    switch (child.localName) {
      case 't':
        return run(child.textContent ?? '')
      case 'tab':
        return run('\t')
      case 'br':
        return run('\n')
      case 'footnoteReference':
      case 'endnoteReference': {
        const kind = child.localName === 'footnoteReference' ? 'footnote' : 'endnote'
        // `push` returns the new length, which is the number of this note: the third reference
        // gives 3.
        return [createNoteNumber(kind, context.notes[kind].push(attributeOf(child, 'id') ?? ''))]
      }
      case 'ruby':
        // Text with its reading above, such as pinyin or furigana, which the preview leaves out.
        return childrenOf(childOf(child, 'rubyBase'), 'r').flatMap((base) => readRun(context, base))
      // Text boxes go to the context, pictures are returned. `readPictures` skips those inside
      // text boxes, since they are read with the paragraphs of the box.
      case 'drawing':
        collectTextBoxes(context, child)
        return readPictures(context, child)
      case 'pict':
      case 'object':
        collectTextBoxes(context, child)
        return readVmlPictures(context, child)
      case 'AlternateContent': {
        // The same content in a newer and an older format: use the first one that can be read.
        const before = context.textBoxParagraphs.length
        // An alternative with nothing but a text box returns no items, so a longer list of text
        // box paragraphs also counts as success. Reading both alternatives would show the content
        // twice.
        for (const alternative of child.children) {
          const found = [...alternative.children].flatMap(readContent)
          if (found.length > 0 || context.textBoxParagraphs.length > before) return found
        }
        return []
      }
      default:
        return []
    }
  }
  return [...element.children].flatMap(readContent)
}

function collectTextBoxes(context: DocxReadContext, drawing: Element): void {
  for (const box of drawing.getElementsByTagNameNS('*', 'txbxContent')) {
    // Nested text boxes are read with the outer one.
    if (closest(box.parentElement, 'txbxContent', drawing)) continue
    // The list is emptied while the box is read, because nested boxes add to it too. If it held A,
    // and the box has B with a nested C, it is [C] after reading and [A, B, C] after the next
    // statement.
    const outer = context.textBoxParagraphs.splice(0)
    const paragraphs = getContentElements(box)
      .filter(({ localName }) => localName === 'p')
      .map((paragraph) => readParagraph(context, paragraph))
    context.textBoxParagraphs.unshift(...outer, ...paragraphs)
  }
}

/**
 * Tests `from` itself but not `end`. To look for an outer element of the same name, start from the
 * parent.
 */
function closest(from: Element | null, name: string, end: Element): Element | null {
  for (let node = from; node && node !== end; node = node.parentElement) if (node.localName === name) return node
  return null
}

function readRunProps(element: Element | undefined): WordRunProps | undefined {
  if (!element) return undefined
  // Undefined if the element is absent, so that the style can decide; true if it is there without
  // a value; false for an explicit `false`, `0` or `off`, which can switch off what a style sets.
  function isOn(name: string): boolean | undefined {
    const child = childOf(element, name)
    return child && !['false', '0', 'off'].includes(attributeOf(child, 'val') ?? '')
  }
  // Single and double strikethrough become one property: true if either is on, false if those
  // present are off.
  const strikes = [isOn('strike'), isOn('dstrike')].filter((value) => value !== undefined)
  const underline = childOf(element, 'u')
  const fonts = childOf(element, 'rFonts')
  // Word gives font sizes in half points, so 22 means 11 points.
  const halfPoints = numberFrom(valOf(element, 'sz')) ?? 0
  // Note numbers often get their raised position from this character style. An explicit
  // `vertAlign` takes precedence.
  const isNoteReference = /^(?:foot|end)notereference$/i.test(valOf(element, 'rStyle') ?? '')
  return omitUndefined<WordRunProps>({
    bold: isOn('b'),
    italic: isOn('i'),
    underline: underline && attributeOf(underline, 'val') !== 'none',
    strike: strikes.length > 0 ? strikes.includes(true) : undefined,
    fontSize: halfPoints > 0 ? halfPoints / 2 : undefined,
    color: valOf(element, 'color')?.toLowerCase(),
    highlight: valOf(element, 'highlight')?.toLowerCase(),
    shading: getFillColor(element),
    fontFamily: attributeOf(fonts, 'eastAsia') ?? attributeOf(fonts, 'ascii') ?? attributeOf(fonts, 'hAnsi'),
    position: positions[valOf(element, 'vertAlign') ?? (isNoteReference ? 'superscript' : '')],
  })
}

function readHyperlink(context: DocxReadContext, element: Element): WordHyperlink[] {
  const runs = childrenOf(element, 'r').flatMap((run) => readRun(context, run))
  if (runs.length === 0) return []
  const id = getRelationshipId(element, 'id')
  const anchor = attributeOf(element, 'anchor')
  // Without an id the link points into the document, and the address is just the anchor, such as
  // `#intro`. An unknown id gives undefined, and the address then stays empty even if there is an
  // anchor.
  const target = id ? context.rels.get(id)?.target : ''
  const href = target === undefined ? '' : target + (anchor ? `#${anchor}` : '')
  return [{ type: 'hyperlink', href, runs }]
}

/** Returns a relationship id, such as `r:id` or `r:embed`. */
function getRelationshipId(element: Element, name: string): string | null {
  // Tries the usual prefix first. The last attempt finds the attribute under any other prefix
  // bound to the namespace.
  return element.getAttribute(`r:${name}`) ?? element.getAttribute(name) ?? element.getAttributeNS(relationships, name)
}

function readPictures(context: DocxReadContext, drawing: Element): WordImage[] {
  const frame = childOf(drawing, 'inline') ?? childOf(drawing, 'anchor')
  if (!frame) return []
  // Pictures inside a text box are read with its paragraphs and would otherwise appear twice.
  const blips = [...frame.getElementsByTagNameNS('*', 'blip')].filter((blip) => !closest(blip, 'txbxContent', frame))
  return blips.flatMap((blip) => {
    // With several pictures in one frame, the frame's extent is the size of the whole group, so
    // each picture's own size is preferred.
    const extents = blips.length > 1 ? blip.parentElement?.parentElement?.getElementsByTagNameNS('*', 'ext') : undefined
    return readPicture(context, frame, blip, extents?.[0] ?? childOf(frame, 'extent')) ?? []
  })
}

/**
 * Reads pictures in the older VML format, whose size is in a CSS-like `style` attribute.
 */
function readVmlPictures(context: DocxReadContext, pict: Element): WordImage[] {
  return [...pict.getElementsByTagNameNS('*', 'imagedata')].flatMap((data) => {
    const relation = context.rels.get(getRelationshipId(data, 'id') ?? '')
    const src = relation && !relation.external && getPictureUrl(context, targetPath('word', relation.target))
    if (!src || closest(data, 'txbxContent', pict)) return []
    // For "width:2in;height:36pt" this gives 144 and 36. The start of the pattern prevents matches
    // within longer property names. Other units give undefined.
    function readSide(name: string): number | undefined {
      const style = data.parentElement?.getAttribute('style') ?? ''
      const [, size, unit] = new RegExp(`(?:^|;)\\s*${name}:([\\d.]+)(pt|in)`).exec(style) ?? []
      return size ? Number(size) * (unit === 'in' ? 72 : 1) : undefined
    }
    return { type: 'image', src, ...omitUndefined({ widthPt: readSide('width'), heightPt: readSide('height') }) }
  })
}

function readPicture(
  context: DocxReadContext,
  frame: Element,
  blip: Element,
  extent: Element | undefined,
): WordImage | undefined {
  const relation = context.rels.get(getRelationshipId(blip, 'embed') ?? '')
  // External pictures are not loaded; only those stored in the package are shown.
  if (!relation || relation.external) return undefined
  const src = getPictureUrl(context, targetPath('word', relation.target))
  if (!src) return undefined
  const description = childOf(frame, 'docPr')
  // An extent of 1,270,000 EMU gives 100 points. Zero counts as missing.
  function readSide(name: string): number | undefined {
    const emu = integerFrom(attributeOf(extent, name)) ?? 0
    return emu > 0 ? emu / emuPerPoint : undefined
  }
  return {
    type: 'image',
    src,
    ...omitUndefined({
      widthPt: readSide('cx'),
      heightPt: readSide('cy'),
      alt: description?.getAttribute('descr') ?? description?.getAttribute('title') ?? undefined,
    }),
  }
}

/**
 * A picture that is used several times gets one URL. The map also serves as the list of URLs to
 * revoke, so new ones must be added to it.
 */
function getPictureUrl({ pkg, pictures }: DocxReadContext, path: string): string | undefined {
  const cached = pictures.get(path)
  if (cached) return cached
  const bytes = pkg.getBinary(path)
  if (!bytes) return undefined
  const type = pictureTypes[getFileExtension(path)] ?? 'application/octet-stream'
  const url = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type }))
  pictures.set(path, url)
  return url
}

interface GridCell {
  cell: WordTableCell
  /**
   * Position in the table's grid, which differs from the index in the row once a cell before it
   * spans several columns.
   */
  column: number
  /**
   * Undefined for cells that aren't part of a vertical merge.
   */
  merge?: 'restart' | 'continue'
  /**
   * Set if a cell above extends over this one, which is then left out.
   */
  isCovered?: boolean
}

/** Returns an empty array for a table without rows. */
function readTable(context: DocxReadContext, element: Element): WordTable[] {
  const colWidths = childrenOf(childOf(element, 'tblGrid'), 'gridCol')
    .map((column) => readLength(column, 'w') ?? 0)
    .filter((width) => width > 0)
  const grid = childrenOf(element, 'tr').map((row) => {
    // Rows also contain the cells hidden by a vertical merge, so adding up the spans is enough:
    // after a first cell with a span of 2, the next is in column 2.
    let column = 0
    return childrenOf(row, 'tc').map((source): GridCell => {
      const cell = readCell(context, source)
      const merge = childOf(childOf(source, 'tcPr'), 'vMerge')
      const gridCell: GridCell = { cell, column }
      // `vMerge` without a value means that the cell continues the one above.
      if (merge) gridCell.merge = attributeOf(merge, 'val')?.toLowerCase() === 'restart' ? 'restart' : 'continue'
      column += cell.gridSpan
      return gridCell
    })
  })
  if (grid.length === 0) return []
  // Needs the complete grid, since it looks at the rows below. A `restart` followed by `continue`
  // in the next two rows at the same column gets a `rowSpan` of 3.
  for (const [rowIndex, row] of grid.entries()) {
    for (const mergeStart of row.filter(({ merge }) => merge === 'restart')) {
      for (const nextRow of grid.slice(rowIndex + 1)) {
        const cellBelow = nextRow.find(({ column }) => column === mergeStart.column)
        // The first cell that doesn't continue the merge ends it, even if another one follows
        // further down.
        if (cellBelow?.merge !== 'continue') break
        cellBelow.isCovered = true
        mergeStart.cell.rowSpan += 1
      }
    }
  }
  const sources = childrenOf(element, 'tr')
  // A `continue` cell without a start above isn't covered and stays as a normal cell. Heights are
  // found by index, as the grid has one entry per source row.
  const rows = grid.map((row, index) => ({
    type: 'row' as const,
    cells: row.filter(({ isCovered }) => !isCovered).map(({ cell }) => cell),
    ...omitUndefined({ height: readLength(childOf(childOf(sources[index], 'trPr'), 'trHeight'), 'val') }),
  }))
  return [{ type: 'table', ...(colWidths.length > 0 && { colWidths }), rows }]
}

function readCell(context: DocxReadContext, element: Element): WordTableCell {
  const settings = childOf(element, 'tcPr')
  const borders: WordCellBorders = {}
  // Sides without a line are left out. An automatic or missing colour becomes black.
  for (const side of ['top', 'right', 'bottom', 'left'] as const) {
    const line = childOf(childOf(settings, 'tcBorders'), side)
    if (!line || ['nil', 'none'].includes(attributeOf(line, 'val') ?? '')) continue
    const color = attributeOf(line, 'color')?.toLowerCase()
    borders[side] = color && color !== 'auto' ? color : '000000'
  }
  // A span of at least 1 is required, as `readTable` adds it to find the next column. Text boxes
  // in a cell become paragraphs right after their anchor; taking them out here keeps them from
  // appearing below the table.
  return {
    type: 'cell',
    gridSpan: Math.max(integerFrom(valOf(settings, 'gridSpan')) ?? 1, 1),
    rowSpan: 1,
    ...omitUndefined({ shading: getFillColor(settings), borders: omitUndefined(borders) }),
    body: getContentElements(element)
      .filter(({ localName }) => localName === 'p')
      .flatMap((paragraph) => [readParagraph(context, paragraph), ...context.textBoxParagraphs.splice(0)]),
  }
}
