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
  usualMargins,
  usualPage,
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

interface DocxReadContext {
  pkg: OpcPackage
  rels: Map<string, DocxRelationship>
  headingLevelOf(styleId: string): number | undefined
  countItem: ListCounter
  /** Object URLs of images by the path of their part. */
  pictures: Map<string, string>
  boxes: WordParagraph[]
  /** Ids of the referenced notes by kind, in the order of their references. */
  notes: Record<NoteKind, string[]>
}

type NoteKind = 'footnote' | 'endnote'

const mainPart = 'word/document.xml'
const relationships = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const emuPerPoint = 12_700
const twipsPerPoint = 20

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

const positions: Record<string, WordRunProps['position']> = { superscript: 'super', subscript: 'sub' }

const pictureTypes: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  bmp: 'image/bmp',
  webp: 'image/webp',
  svg: 'image/svg+xml',
}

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
    boxes: [],
    notes: { footnote: [], endnote: [] },
  }
  try {
    const body: WordBlock[] = []
    for (const element of contentOf(childOf(pkg.getXml(mainPart), 'body'))) {
      if (element.localName === 'p') {
        const paragraph = readParagraph(context, element)
        const boxes = context.boxes.splice(0)
        // Skip paragraphs that only anchor a text box.
        if (boxes.length === 0 || paragraph.runs.length > 0) body.push(paragraph)
        if (boxes.length > 0) body.push(boxAround(boxes))
      } else if (element.localName === 'tbl') body.push(...readTable(context, element))
    }
    const notes = [...readNotes(context, 'footnote'), ...readNotes(context, 'endnote')]
    if (notes.length > 0) body.push({ type: 'paragraph', runs: [], isRule: true }, ...notes)
    const blobUrls = [...context.pictures.values()]
    return {
      meta,
      sections: [{ pageSize: usualPage, margins: usualMargins, body }],
      ...(blobUrls.length > 0 && { resources: { blobUrls } }),
    }
  } catch (error) {
    for (const address of context.pictures.values()) URL.revokeObjectURL(address)
    throw error
  }
}

/** Returns the child elements, including those inside content controls and tracked insertions. */
function contentOf(element: Element | undefined): Element[] {
  return [...(element?.children ?? [])].flatMap((child) => {
    if (child.localName === 'sdt') return contentOf(childOf(child, 'sdtContent'))
    return /^(?:ins|moveTo|smartTag|customXml|fldSimple)$/.test(child.localName) ? contentOf(child) : [child]
  })
}

/** Collects all notes of one kind, shown below the text since the preview has no page breaks. */
function readNotes(context: DocxReadContext, kind: NoteKind): WordParagraph[] {
  const ids = context.notes[kind]
  if (ids.length === 0) return []
  const part = `word/${kind}s.xml`
  const written = new Map(
    childrenOf(context.pkg.getXml(part), kind).map((element) => [attributeOf(element, 'id'), element]),
  )
  const own = { ...context, rels: context.pkg.getRels(part) }
  return ids.flatMap((id, index) => {
    const [first, ...others] = contentOf(written.get(id))
      .filter(({ localName }) => localName === 'p')
      .map((element) => readParagraph(own, element))
    const number = noteNumber(kind, index + 1)
    return first ? [{ ...first, runs: [number, ...first.runs] }, ...others] : []
  })
}

function noteNumber(kind: NoteKind, count: number): WordRun {
  const text = formatCount(count, kind === 'footnote' ? 'decimal' : 'lowerroman')
  return { type: 'run', text, props: { position: 'super' } }
}

function boxAround(body: WordParagraph[]): WordTable {
  return {
    type: 'table',
    rows: [{ type: 'row', cells: [{ type: 'cell', gridSpan: 1, rowSpan: 1, body }] }],
  }
}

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
    while (id && !seen.has(id) && seen.size < maxStyleChain) {
      seen.add(id)
      const style = styles.get(id)
      const level = headingLevelIn(style?.name ?? '') ?? headingLevelIn(id.toLowerCase())
      if (level || !style) return level
      id = style.basedOn
    }
    return undefined
  }
}

function headingLevelIn(name: string): number | undefined {
  const [, digit] = /heading\s*-?\s*(\d)/.exec(name) ?? /标题\s*(\d)/.exec(name) ?? []
  const level = Number(digit)
  return level >= 1 && level <= 6 ? level : undefined
}

function readParagraph(context: DocxReadContext, element: Element): WordParagraph {
  const settings = childOf(element, 'pPr')
  const lines = childOf(settings, 'pBdr')
  const styleId = valOf(settings, 'pStyle')
  const indent = childOf(settings, 'ind')
  const runs: WordInline[] = []
  for (const child of contentOf(element)) {
    if (child.localName === 'r') runs.push(...readRun(context, child))
    else if (child.localName === 'hyperlink') runs.push(...readHyperlink(context, child))
  }
  return {
    type: 'paragraph',
    runs,
    ...omitUndefined({
      isRule: (runs.length === 0 && !!(childOf(lines, 'bottom') ?? childOf(lines, 'top'))) || undefined,
      styleId,
      headingLevel: styleId ? context.headingLevelOf(styleId) : undefined,
      alignment: alignments[valOf(settings, 'jc')?.toLowerCase() ?? ''],
      indent: omitUndefined({
        left: lengthOf(indent, 'left', 'start'),
        right: lengthOf(indent, 'right', 'end'),
        firstLine: lengthOf(indent, 'firstLine'),
        hanging: lengthOf(indent, 'hanging'),
      }),
      spacing: readSpacing(childOf(settings, 'spacing')),
      list: context.countItem(readListSettings(settings), styleId),
      shading: fillOf(settings),
      defaultRun: readRunProps(childOf(settings, 'rPr')),
    }),
  }
}

function fillOf(element: Element | undefined): string | undefined {
  const fill = attributeOf(childOf(element, 'shd'), 'fill')?.toLowerCase()
  return fill && fill !== 'auto' && fill !== 'ffffff' ? fill : undefined
}

/** Returns the first numeric attribute of these, converted to points. */
function lengthOf(element: Element | undefined, ...names: string[]): number | undefined {
  for (const name of names) {
    const twips = numberFrom(attributeOf(element, name))
    if (twips !== undefined) return twips / twipsPerPoint
  }
  return undefined
}

function readSpacing(element: Element | undefined): WordSpacing | undefined {
  const line = numberFrom(attributeOf(element, 'line')) ?? 0
  const rule = { exact: 'exact', atleast: 'atLeast' }[attributeOf(element, 'lineRule')?.toLowerCase() ?? '']
  return omitUndefined<WordSpacing>({
    before: lengthOf(element, 'before'),
    after: lengthOf(element, 'after'),
    ...(line > 0 && {
      line: line / (rule ? twipsPerPoint : 240),
      lineRule: (rule as WordSpacing['lineRule']) ?? 'auto',
    }),
  })
}

function readRun(context: DocxReadContext, element: Element): (WordRun | WordImage)[] {
  const props = readRunProps(childOf(element, 'rPr'))
  const run = (text: string): WordRun[] => (text ? [{ type: 'run', text, ...(props && { props }) }] : [])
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
        return [noteNumber(kind, context.notes[kind].push(attributeOf(child, 'id') ?? ''))]
      }
      case 'drawing':
        readBoxes(context, child)
        return readPictures(context, child)
      case 'pict':
      case 'object':
        readBoxes(context, child)
        return readOldPictures(context, child)
      case 'AlternateContent': {
        // The same content in a newer and an older format: use the first one that can be read.
        const before = context.boxes.length
        for (const way of child.children) {
          const found = [...way.children].flatMap(readContent)
          if (found.length > 0 || context.boxes.length > before) return found
        }
        return []
      }
      default:
        return []
    }
  }
  return [...element.children].flatMap(readContent)
}

function readBoxes(context: DocxReadContext, drawing: Element): void {
  for (const box of drawing.getElementsByTagNameNS('*', 'txbxContent')) {
    // Nested text boxes are read with the outer one.
    if (closest(box.parentElement, 'txbxContent', drawing)) continue
    const outer = context.boxes.splice(0)
    const paragraphs = contentOf(box)
      .filter(({ localName }) => localName === 'p')
      .map((paragraph) => readParagraph(context, paragraph))
    context.boxes.unshift(...outer, ...paragraphs)
  }
}

function closest(from: Element | null, name: string, end: Element): Element | null {
  for (let at = from; at && at !== end; at = at.parentElement) if (at.localName === name) return at
  return null
}

function readRunProps(element: Element | undefined): WordRunProps | undefined {
  if (!element) return undefined
  function isOn(name: string): boolean | undefined {
    const child = childOf(element, name)
    return child && !['false', '0', 'off'].includes(attributeOf(child, 'val') ?? '')
  }
  const strikes = [isOn('strike'), isOn('dstrike')].filter((value) => value !== undefined)
  const underline = childOf(element, 'u')
  const fonts = childOf(element, 'rFonts')
  const halfPoints = numberFrom(valOf(element, 'sz')) ?? 0
  const isNumber = /^(?:foot|end)notereference$/i.test(valOf(element, 'rStyle') ?? '')
  return omitUndefined<WordRunProps>({
    bold: isOn('b'),
    italic: isOn('i'),
    underline: underline && attributeOf(underline, 'val') !== 'none',
    strike: strikes.length > 0 ? strikes.includes(true) : undefined,
    fontSize: halfPoints > 0 ? halfPoints / 2 : undefined,
    color: valOf(element, 'color')?.toLowerCase(),
    highlight: valOf(element, 'highlight')?.toLowerCase(),
    shading: fillOf(element),
    fontFamily: attributeOf(fonts, 'eastAsia') ?? attributeOf(fonts, 'ascii') ?? attributeOf(fonts, 'hAnsi'),
    position: positions[valOf(element, 'vertAlign') ?? (isNumber ? 'superscript' : '')],
  })
}

function readHyperlink(context: DocxReadContext, element: Element): WordHyperlink[] {
  const runs = childrenOf(element, 'r').flatMap((run) => readRun(context, run))
  if (runs.length === 0) return []
  const id = relationOf(element, 'id')
  const anchor = attributeOf(element, 'anchor')
  const target = id ? context.rels.get(id)?.target : ''
  const href = target === undefined ? '' : target + (anchor ? `#${anchor}` : '')
  return [{ type: 'hyperlink', href, runs }]
}

/** Returns a relationship id, such as `r:id` or `r:embed`. */
function relationOf(element: Element, name: string): string | null {
  return element.getAttribute(`r:${name}`) ?? element.getAttribute(name) ?? element.getAttributeNS(relationships, name)
}

function readPictures(context: DocxReadContext, drawing: Element): WordImage[] {
  const frame = childOf(drawing, 'inline') ?? childOf(drawing, 'anchor')
  if (!frame) return []
  const blips = [...frame.getElementsByTagNameNS('*', 'blip')].filter((blip) => !closest(blip, 'txbxContent', frame))
  return blips.flatMap((blip) => {
    const own = blips.length > 1 ? blip.parentElement?.parentElement?.getElementsByTagNameNS('*', 'ext') : undefined
    return readPicture(context, frame, blip, own?.[0] ?? childOf(frame, 'extent')) ?? []
  })
}

/** Reads images in the older VML format. */
function readOldPictures(context: DocxReadContext, pict: Element): WordImage[] {
  return [...pict.getElementsByTagNameNS('*', 'imagedata')].flatMap((data) => {
    const relation = context.rels.get(relationOf(data, 'id') ?? '')
    const src = relation && !relation.external && addressOf(context, targetPath('word', relation.target))
    if (!src || closest(data, 'txbxContent', pict)) return []
    function side(name: string): number | undefined {
      const style = data.parentElement?.getAttribute('style') ?? ''
      const [, size, unit] = new RegExp(`(?:^|;)\\s*${name}:([\\d.]+)(pt|in)`).exec(style) ?? []
      return size ? Number(size) * (unit === 'in' ? 72 : 1) : undefined
    }
    return { type: 'image', src, ...omitUndefined({ widthPt: side('width'), heightPt: side('height') }) }
  })
}

function readPicture(
  context: DocxReadContext,
  frame: Element,
  blip: Element,
  extent: Element | undefined,
): WordImage | undefined {
  const relation = context.rels.get(relationOf(blip, 'embed') ?? '')
  if (!relation || relation.external) return undefined
  const src = addressOf(context, targetPath('word', relation.target))
  if (!src) return undefined
  const description = childOf(frame, 'docPr')
  function side(name: string): number | undefined {
    const emu = integerFrom(attributeOf(extent, name)) ?? 0
    return emu > 0 ? emu / emuPerPoint : undefined
  }
  return {
    type: 'image',
    src,
    ...omitUndefined({
      widthPt: side('cx'),
      heightPt: side('cy'),
      alt: description?.getAttribute('descr') ?? description?.getAttribute('title') ?? undefined,
    }),
  }
}

function addressOf({ pkg, pictures }: DocxReadContext, path: string): string | undefined {
  const known = pictures.get(path)
  if (known) return known
  const bytes = pkg.getBinary(path)
  if (!bytes) return undefined
  const type = pictureTypes[getFileExtension(path)] ?? 'application/octet-stream'
  const address = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type }))
  pictures.set(path, address)
  return address
}

interface GridCell {
  cell: WordTableCell
  column: number
  merge?: 'restart' | 'continue'
  isCovered?: boolean
}

/** Returns an empty array for a table without rows. */
function readTable(context: DocxReadContext, element: Element): WordTable[] {
  const colWidths = childrenOf(childOf(element, 'tblGrid'), 'gridCol')
    .map((column) => lengthOf(column, 'w') ?? 0)
    .filter((width) => width > 0)
  const grid = childrenOf(element, 'tr').map((row) => {
    let column = 0
    return childrenOf(row, 'tc').map((source): GridCell => {
      const cell = readCell(context, source)
      const merge = childOf(childOf(source, 'tcPr'), 'vMerge')
      const place: GridCell = { cell, column }
      if (merge) place.merge = attributeOf(merge, 'val')?.toLowerCase() === 'restart' ? 'restart' : 'continue'
      column += cell.gridSpan
      return place
    })
  })
  if (grid.length === 0) return []
  for (const [top, row] of grid.entries()) {
    for (const start of row.filter(({ merge }) => merge === 'restart')) {
      for (const below of grid.slice(top + 1)) {
        const next = below.find(({ column }) => column === start.column)
        if (next?.merge !== 'continue') break
        next.isCovered = true
        start.cell.rowSpan += 1
      }
    }
  }
  const sources = childrenOf(element, 'tr')
  const rows = grid.map((row, index) => ({
    type: 'row' as const,
    cells: row.filter(({ isCovered }) => !isCovered).map(({ cell }) => cell),
    ...omitUndefined({ height: lengthOf(childOf(childOf(sources[index], 'trPr'), 'trHeight'), 'val') }),
  }))
  return [{ type: 'table', ...(colWidths.length > 0 && { colWidths }), rows }]
}

function readCell(context: DocxReadContext, element: Element): WordTableCell {
  const settings = childOf(element, 'tcPr')
  const borders: WordCellBorders = {}
  for (const side of ['top', 'right', 'bottom', 'left'] as const) {
    const line = childOf(childOf(settings, 'tcBorders'), side)
    if (!line || ['nil', 'none'].includes(attributeOf(line, 'val') ?? '')) continue
    const color = attributeOf(line, 'color')?.toLowerCase()
    borders[side] = color && color !== 'auto' ? color : '000000'
  }
  return {
    type: 'cell',
    gridSpan: Math.max(integerFrom(valOf(settings, 'gridSpan')) ?? 1, 1),
    rowSpan: 1,
    ...omitUndefined({ shading: fillOf(settings), borders: omitUndefined(borders) }),
    body: contentOf(element)
      .filter(({ localName }) => localName === 'p')
      .flatMap((paragraph) => [readParagraph(context, paragraph), ...context.boxes.splice(0)]),
  }
}
