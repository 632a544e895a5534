/*
 * Turns a `WordIr` document into the bytes of a `.docx` file: a set of XML parts, built as
 * strings, plus the images, zipped into a `Blob`. The write functions go down from blocks to
 * paragraphs to runs and return XML. On the way they register what the text needs (styles, lists,
 * links, images, footnotes) in a shared `references` object and get back the ids to put into the
 * XML. The body therefore has to be written first, then the footnotes, and then the parts that
 * list what was collected. Calling a write function twice for the same content would register its
 * links again.
 */
import { type Zippable, zipSync } from 'fflate'
import { t } from '@/i18n'
import { clamp } from '@/lib/clamp'
import { crc32 } from '@/lib/crc32'
import { docxType } from '@/lib/docxType'
import {
  appProperties,
  bulletInstance,
  contentTypes,
  coreProperties,
  type DocxMediaEntry,
  documentPart,
  escapeAttribute,
  escapeText,
  firstNumberedInstance,
  footnoteComma,
  footnoteStyles,
  footnotesPart,
  type ListInstance,
  type NamedStyle,
  namespaces,
  numberFormats,
  numberingPart,
  relationshipsPart,
  rootRelationships,
  sectionSettings,
  stylesPart,
  taskListInstance,
  twips,
} from './docxParts'
import {
  blankStyle,
  codeStylePattern,
  defaultAuthor,
  defaultMargins,
  defaultPageSize,
  emptyMarker,
  findHighlight,
  gapStyle,
  maxLevel,
  type WordBlock,
  type WordHyperlink,
  type WordImage,
  type WordInline,
  type WordIr,
  type WordListInfo,
  type WordParagraph,
  type WordRun,
  type WordRunProps,
  type WordTable,
  type WordTableCell,
} from './wordIr'
import './texts'

/**
 * These take precedence over the document's `meta`. An empty string counts as missing, so it falls
 * through to the next source.
 */
interface DocxOptions {
  title?: string
  author?: string
}

/**
 * Fills places where Word expects a paragraph but there is no content: an empty body, an empty
 * table cell, or the space between two tables.
 */
const emptyParagraph = '<w:p/>'

/**
 * The steps depend on each other: `writeBlocks` fills `references`, and the relationship, style
 * and numbering parts read it. Building one of those parts earlier would leave out ids that the
 * text already uses.
 */
export async function irToDocx(document: WordIr, options: DocxOptions = {}): Promise<Blob> {
  const references = createReferences()
  const { sections, meta } = document
  // The blocks of the sections are joined into one sequence, so a single page layout applies to
  // the whole file: that of the last section, or the defaults if there is none.
  const { pageSize = defaultPageSize, margins = defaultMargins } = sections.at(-1) ?? {}
  const body = writeBlocks(
    references,
    sections.flatMap(({ body }) => body),
  )
  // The body has to be written before this, because `writeFootnoteNumber` adds to `footnotes` as
  // it meets the references. Footnote text can in turn add images, links, lists and styles, so
  // this also has to come before those are used below.
  const notes = references.footnotes.map((paragraphs) => writeFootnote(references, paragraphs))
  const { media, hyperlinks, numbered, styles } = references
  const hasFootnotes = notes.length > 0
  const title = options.title || meta.title || t('word.untitled')
  // Ids are resolved through the relationships file of the part that contains them. Both the
  // document and the footnotes get this same list, so it doesn't matter which of them a link or
  // image was registered for.
  const textRelationships = [
    ...media.map(({ rId, relTarget }) => ({ id: rId, type: 'image', target: relTarget })),
    ...hyperlinks.map(({ rId, href }) => ({ id: rId, type: 'hyperlink', target: href, external: true })),
  ]
  return zipDocx(
    {
      '[Content_Types].xml': contentTypes(media, hasFootnotes),
      '_rels/.rels': rootRelationships(),
      'word/document.xml': documentPart((body || emptyParagraph) + sectionSettings(pageSize, margins)),
      'word/_rels/document.xml.rels': relationshipsPart([
        { id: 'rIdStyles', type: 'styles', target: 'styles.xml' },
        { id: 'rIdNumbering', type: 'numbering', target: 'numbering.xml' },
        ...(hasFootnotes ? [{ id: 'rIdFootnotes', type: 'footnotes', target: 'footnotes.xml' }] : []),
        ...textRelationships,
      ]),
      ...(hasFootnotes && {
        'word/footnotes.xml': footnotesPart(notes),
        'word/_rels/footnotes.xml.rels': relationshipsPart(textRelationships),
      }),
      'word/styles.xml': stylesPart([...styles.values()]),
      'word/numbering.xml': numberingPart(numbered),
      'docProps/core.xml': coreProperties(title, options.author || meta.author || defaultAuthor),
      'docProps/app.xml': appProperties(),
    },
    media,
  )
}

/**
 * Paths in `parts` and `media` are relative to the root of the archive. The text parts are encoded
 * as UTF-8.
 */
function zipDocx(parts: Record<string, string>, media: readonly DocxMediaEntry[] = []): Blob {
  const encoder = new TextEncoder()
  const files: Zippable = {}
  for (const [path, text] of Object.entries(parts)) files[path] = encoder.encode(text)
  // Images are stored uncompressed, since their formats are already compressed.
  for (const { partPath, bytes } of media) files[partPath] = [bytes, { level: 0 }]
  // Level 6 applies to the text parts; the level given with an image overrides it.
  const bytes = zipSync(files, { level: 6 })
  return new Blob([bytes as Uint8Array<ArrayBuffer>], { type: docxType })
}

type References = ReturnType<typeof createReferences>

/** Collects images, lists and footnotes that the text refers to, in order. */
function createReferences() {
  // Relationship ids are numbered from "rId100". The fixed ones, such as "rIdStyles", contain no
  // number, so the two kinds can't clash.
  let [nextRid, nextPictureId] = [100, 1]
  // Holds a list for each checksum, since different images can have the same one. The checksum
  // narrows the search, and `isSame` decides.
  const mediaByChecksum = new Map<number, DocxMediaEntry[]>()
  const lists = new Map<number, ListInstance>()
  const media: DocxMediaEntry[] = []
  const hyperlinks: { rId: string; href: string }[] = []
  const footnotes: WordParagraph[][] = []
  const styles = new Map<string, NamedStyle>()
  /** The first instance always exists, even without a numbered list. */
  const numbered: ListInstance[] = [{ numId: firstNumberedInstance, format: 0, starts: null }]
  const nextRelationId = () => `rId${nextRid++}`
  return {
    media,
    hyperlinks,
    numbered,
    footnotes,
    styles,
    // The id is the name without spaces: "Quote 2 heading 1" becomes "Quote2heading1". Adding a
    // name again replaces an equal entry, so callers can do so for every paragraph without
    // creating duplicates.
    addStyle(name: string, basedOn = 'Normal', type: NamedStyle['type'] = 'paragraph'): string {
      const id = name.replaceAll(' ', '')
      styles.set(id, { id, name, basedOn, type })
      return id
    },
    // Every call creates a new relationship, even for a URL that is already listed.
    allocHyperlinkRid(href: string): string {
      const rId = nextRelationId()
      hyperlinks.push({ rId, href })
      return rId
    },
    // Counts placements rather than stored images: a picture shown twice has one media entry but
    // two of these ids.
    nextDocPrId: (): number => nextPictureId++,
    /** Stores identical images only once. */
    allocImageRid(bytes: Uint8Array): { rId: string; extension: string } {
      const checksum = crc32(bytes)
      const sameChecksum = mediaByChecksum.get(checksum) ?? []
      const stored = sameChecksum.find((entry) => isSame(entry.bytes, bytes))
      if (stored) return stored
      const { extension, contentType } = pictureFormat(bytes)
      // The number is taken before the entry is added, so the first image becomes
      // "media/image1.png" if it is a PNG. `relTarget` is relative to the "word" folder,
      // `partPath` to the archive.
      const relTarget = `media/image${media.length + 1}.${extension}`
      const entry = {
        partPath: `word/${relTarget}`,
        relTarget,
        rId: nextRelationId(),
        bytes,
        extension,
        contentType,
      }
      media.push(entry)
      mediaByChecksum.set(checksum, [...sameChecksum, entry])
      return entry
    },
    /** Bullet lists share one instance. Each numbered list has its own, with its own start number. */
    allocNumId({ numId, numFmt, marker, ilvl, start = 1 }: WordListInfo): number {
      // Returns before `lists` is touched, so bullet lists don't use up numbers of numbered
      // instances.
      if (numFmt === 'bullet') return marker === emptyMarker ? taskListInstance : bulletInstance
      let instance = lists.get(numId)
      // The first item met with a `numId` determines the format and start number of the whole
      // list. Later items just get the instance back.
      if (!instance) {
        const isFirst = lists.size === 0
        // One start number for each of the nine levels. A list that begins at level 1 with number
        // 3 gets 1, 3, 1, 1, 1, 1, 1, 1, 1.
        const starts = Array.from({ length: maxLevel + 1 }, (_, level) => (level === ilvl ? start : 1))
        // `findIndex` returns -1 for an unknown format, which `Math.max` turns into 0, the first
        // format. `numFmt` has to be in lower case to match.
        const format = Math.max(
          0,
          numberFormats.findIndex((name) => name.toLowerCase() === numFmt),
        )
        // `lists.size` is read before the list is added, so the first list gets
        // `firstNumberedInstance` and the second the number after it. Only a first list that
        // starts at 1 has `starts: null`.
        instance = { numId: lists.size + firstNumberedInstance, format, starts: isFirst && start === 1 ? null : starts }
        lists.set(numId, instance)
        // The index follows from the id, so the first list replaces the initial entry of
        // `numbered` and later ones are appended without gaps.
        numbered[instance.numId - firstNumberedInstance] = instance
      }
      return instance.numId
    },
  }
}

function isSame(one: Uint8Array, other: Uint8Array): boolean {
  // The lengths have to be compared first, otherwise an image would equal a longer one that begins
  // with the same bytes.
  return one.length === other.length && one.every((byte, index) => byte === other[index])
}

/** Detects the format by the first bytes, since names and declared types are often wrong. */
function pictureFormat(bytes: Uint8Array): { extension: string; contentType: string } {
  // Reading past the end gives undefined, which equals no byte, so data shorter than the signature
  // doesn't match.
  const startsWith = (...signature: number[]) => signature.every((byte, index) => bytes[index] === byte)
  if (startsWith(0xff, 0xd8, 0xff)) return { extension: 'jpg', contentType: 'image/jpeg' }
  if (startsWith(0x47, 0x49, 0x46)) return { extension: 'gif', contentType: 'image/gif' }
  return { extension: 'png', contentType: 'image/png' }
}

function writeBlocks(references: References, blocks: readonly WordBlock[]): string {
  // Tables without rows don't count, because `writeTable` returns '' for them.
  const isTable = (block: WordBlock | undefined) => block?.type === 'table' && block.rows.length > 0
  return blocks
    .map((block, index) => {
      if (block.type === 'paragraph') return writeParagraph(references, block)
      // Word merges adjacent tables.
      return (isTable(blocks[index - 1]) ? emptyParagraph : '') + writeTable(references, block)
    })
    .join('')
}

/** `start`: XML to insert before the text. */
function writeParagraph(references: References, paragraph: WordParagraph, start = ''): string {
  const { list, shading, spacing = {}, indent = {}, alignment, defaultRun, isRule } = paragraph
  // With the rule "auto", `line` is a multiple written in 240ths of a line, so 1.5 becomes 360.
  // With the other rules it is a height in points and goes through `twips`. The rule is written
  // only together with `line`.
  const { before, after, line, lineRule = 'auto' } = spacing
  // The file format prescribes the order of these elements, so a new setting must go in its proper
  // place, not simply at the end. Unset ones are false, undefined or '' and are filtered out.
  const settings = [
    element('pStyle', { val: getStyleId(references, paragraph) }),
    list &&
      `<w:numPr>${element('ilvl', { val: clampLevel(list.ilvl) })}${element('numId', { val: references.allocNumId(list) })}</w:numPr>`,
    isRule && rule(),
    writeShading(shading),
    element('spacing', {
      before: inTwips(before),
      after: inTwips(after),
      ...(line !== undefined && { line: lineRule === 'auto' ? Math.round(line * 240) : twips(line), lineRule }),
    }),
    element('ind', {
      left: inTwips(indent.left),
      right: inTwips(indent.right),
      firstLine: inTwips(indent.firstLine),
      hanging: inTwips(indent.hanging),
    }),
    element('jc', { val: alignment === 'justify' ? 'both' : alignment }),
    writeRunProps(defaultRun),
  ]
  // The properties have to be the first child of the paragraph, so `start` goes after them.
  const content = wrap('pPr', settings.filter(Boolean).join('')) + start + writeInlines(references, paragraph.runs)
  return wrap('p', content) || emptyParagraph
}

/** Returns an empty element with all defined attributes, or '' if there are none. */
function element(name: string, attributes: Record<string, string | number | undefined>): string {
  // Undefined leaves an attribute out, but 0 is written. `element('jc', { val: undefined })` thus
  // returns '', which lets callers pass optional values without checking them. Strings are escaped
  // here, so callers must not escape them too.
  const written = Object.entries(attributes).flatMap(([attribute, value]) =>
    value === undefined ? [] : ` w:${attribute}="${typeof value === 'number' ? value : escapeAttribute(value)}"`,
  )
  return written.length > 0 ? `<w:${name}${written.join('')}/>` : ''
}

/**
 * Returns '' for a missing or invalid colour, so that no incomplete element is written.
 */
function writeShading(color: string | undefined): string {
  const fill = colorOf(color)
  return fill ? element('shd', { val: 'clear', color: 'auto', fill }) : ''
}

/** Returns six uppercase digits, or undefined for invalid colours. */
const colorOf = (color: string | undefined) => /^#?([0-9a-f]{6})$/i.exec(color?.trim() ?? '')?.[1]?.toUpperCase()

/**
 * Keeps undefined, so that `element` omits the attribute, while an explicit 0 is still written.
 */
const inTwips = (points: number | undefined) => (points === undefined ? undefined : twips(points))

/**
 * Returns '' for empty content, so a group of settings disappears if none of them is set. The
 * content has to be XML already, since it isn't escaped.
 */
const wrap = (name: string, content: string) => (content ? `<w:${name}>${content}</w:${name}>` : '')

/**
 * 2.7 becomes 2, 12 becomes 8, and NaN becomes 0.
 */
const clampLevel = (level: number) => clamp(Math.trunc(level) || 0, 0, maxLevel)

/**
 * Chooses the style by precedence: quote, heading, code, blank line, then the paragraph's own
 * `styleId`. Quote, code and blank line styles are also registered, so that they end up in the
 * styles part.
 */
function getStyleId(references: References, paragraph: WordParagraph): string | undefined {
  const { headingLevel = 0, quotes = 0, code, styleId } = paragraph
  const heading = headingLevel >= 1 && headingLevel <= 6 ? `Heading${headingLevel}` : undefined
  // False for code of unknown language ('') and for names that `codeStylePattern` would not
  // recognize; such a line gets no code style.
  const language = !!code && codeStylePattern.test(`Code ${code}`) && `code ${code}`
  if (quotes > 0) {
    const kind = isBlank(paragraph) ? blankStyle.toLowerCase() : language
    // A level 1 heading in two quotes gets "Quote 2 heading 1", based on "Heading1". A heading
    // takes precedence over a blank line or code. Without a heading, `basedOn` is undefined and
    // becomes "Normal".
    return references.addStyle(quoteStyle(quotes, heading ? `heading ${headingLevel}` : kind), heading)
  }
  if (heading) return heading
  if (language) return references.addStyle(`Code ${code}`)
  if (isBlank(paragraph)) return references.addStyle(blankStyle)
  // Other style ids are dropped, and the paragraph is written without a style.
  const isOwnStyle = styleId === gapStyle || styleId === footnoteStyles.text
  return isOwnStyle || /^Heading[1-6]$/.test(styleId ?? '') ? styleId : undefined
}

/**
 * `code` is compared with undefined because '' marks an empty line of code. A paragraph with a
 * `styleId`, such as a gap or footnote text, isn't blank either.
 */
const isBlank = ({ runs, code, list, isRule, styleId }: WordParagraph) =>
  runs.length === 0 && code === undefined && !list && !isRule && !styleId

/**
 * The number is left out for a single quote: "Quote", but "Quote 2" for two levels.
 * `quoteStylePattern` expects names of this form.
 */
const quoteStyle = (quotes: number, kind: string | false) =>
  ['Quote', quotes > 1 && quotes, kind].filter(Boolean).join(' ')

function writeInlines(references: References, items: readonly WordInline[]): string {
  // Tests for the array itself, so a footnote without paragraphs counts too, just as in
  // `writeRun`.
  const isFootnote = (item: WordInline | undefined) => item?.type === 'run' && item.footnote
  return items
    .map((item, index) => {
      // Without a comma, adjacent footnotes 1 and 2 would read as 12.
      const comma = isFootnote(item) && isFootnote(items[index - 1]) ? footnoteComma : ''
      if (item.type === 'run') return comma + writeRun(references, item)
      return item.type === 'image' ? writePicture(references, item) : writeHyperlink(references, item)
    })
    .join('')
}

/**
 * Writes the formatting of a run, or '' if nothing is set. `style` is the id of a character style,
 * used here for footnote numbers.
 */
function writeRunProps(
  { fontFamily: font, bold, italic, strike, color, fontSize = 0, highlight, underline, shading }: WordRunProps = {},
  style?: string,
): string {
  // Word stores font sizes in half points: 10.5 becomes 21. A missing size is 0 here and leaves
  // out both size elements.
  const halfPoints = fontSize > 0 ? Math.round(fontSize * 2) : undefined
  // As in paragraphs, the order of the elements is prescribed by the file format.
  const settings = [
    element('rStyle', { val: style }),
    font && element('rFonts', { ascii: font, hAnsi: font, eastAsia: font, cs: font }),
    bold && '<w:b/>',
    italic && '<w:i/>',
    strike && '<w:strike/>',
    element('color', { val: colorOf(color) }),
    element('sz', { val: halfPoints }),
    element('szCs', { val: halfPoints }),
    element('highlight', { val: findHighlight(highlight) }),
    underline && '<w:u w:val="single"/>',
    writeShading(shading),
  ]
  return wrap('rPr', settings.filter(Boolean).join(''))
}

function writeFootnote(references: References, paragraphs: readonly WordParagraph[]): string {
  const number = `<w:r>${writeNumberProps()}<w:footnoteRef/></w:r><w:r><w:t xml:space="preserve"> </w:t></w:r>`
  // The number is placed in the first paragraph, so an empty footnote gets one to hold it.
  const [first = { type: 'paragraph', runs: [] }, ...others] = paragraphs
  return [first, ...others]
    .map((paragraph, index) => {
      // Setting a style also keeps an empty footnote paragraph from being treated as a blank line
      // by `getStyleId`.
      const styled = { ...paragraph, styleId: paragraph.styleId ?? footnoteStyles.text }
      return writeParagraph(references, styled, index === 0 ? number : '')
    })
    .join('')
}

const writeNumberProps = (props?: WordRunProps) => writeRunProps(props, footnoteStyles.number)

/** The first reference creates the footnote; later ones are cross-references to its number. */
function writeFootnoteNumber({ footnotes }: References, { props, footnote = [] }: WordRun): string {
  // Compares arrays by identity, so two footnotes with equal text stay separate. A copied array
  // would count as a new footnote.
  const existingIndex = footnotes.indexOf(footnote)
  // `push` returns the new length, so ids start at 1: the first footnote gets 1, and a later
  // reference to it finds index 0 and gets 1 again.
  const id = existingIndex < 0 ? footnotes.push(footnote) : existingIndex + 1
  const name = `_RefFootnote${id}`
  if (existingIndex >= 0) {
    // Refers to the bookmark that the first reference sets below. The number inside is the text
    // shown until Word updates the field.
    return `<w:fldSimple w:instr=" NOTEREF ${name} \\f \\h "><w:r>${writeNumberProps(props)}<w:t>${id}</w:t></w:r></w:fldSimple>`
  }
  const reference = `<w:r>${writeNumberProps(props)}<w:footnoteReference w:id="${id}"/></w:r>`
  return `<w:bookmarkStart w:id="${id}" w:name="${name}"/>${reference}<w:bookmarkEnd w:id="${id}"/>`
}

function writeRun(references: References, run: WordRun): string {
  const { text, props, footnote } = run
  // A run with a footnote is written as its number; its `text` is not used.
  if (footnote) return writeFootnoteNumber(references, run)
  // The group in the pattern keeps the separators: "a\nb\t" gives "a", "\n", "b", "\t" and "".
  // Empty pieces add nothing.
  const pieces = text.split(/(\n|\t)/).map((piece) => {
    if (piece === '\n') return '<w:br/>'
    if (piece === '\t') return '<w:tab/>'
    return piece && `<w:t xml:space="preserve">${escapeText(piece)}</w:t>`
  })
  return `<w:r>${writeRunProps(props)}${pieces.join('') || '<w:t/>'}</w:r>`
}

/** URLs that need no escaping. */
const plainUrl = /^[\w\-.~:/?#[\]@!$&'()*+,;=%]+$/

/** Writes invalid URLs as plain text, since Word refuses to open files that contain them. */
function writeHyperlink(references: References, { href, runs }: WordHyperlink): string {
  // Written before the URL is checked, so the text and its images are kept even if the link is
  // dropped.
  const text = writeInlines(references, runs)
  // There is no base URL, so relative links and "#" with a bookmark are invalid here and become
  // plain text.
  if (!URL.canParse(href)) return text
  // Plain URLs are kept exactly as they are. Others are normalized, so an "é" in a path becomes
  // "%C3%A9". `href` can still contain spaces, for example in a "mailto:" URL, so these are
  // replaced separately.
  const url = plainUrl.test(href) ? href : new URL(href).href.replaceAll(' ', '%20')
  return `<w:hyperlink r:id="${references.allocHyperlinkRid(url)}" w:history="1">${text}</w:hyperlink>`
}

function writePicture(
  references: References,
  { src, alt = '', widthPt = 200, heightPt = 150, depthPt = 0, isUnsized }: WordImage,
): string {
  // Only data URLs can be read here. Images with an object URL have to be converted beforehand, or
  // they are replaced by the text "[image]".
  const bytes = resolveImageBytes(src)
  if (!bytes) return writeRun(references, { type: 'run', text: '[image]' })
  const { rId } = references.allocImageRid(bytes)
  const id = references.nextDocPrId()
  // The default size of 200 by 150 points gives 2540000 by 1905000.
  const [width, height] = [emu(widthPt), emu(heightPt)]
  const size = `cx="${width}" cy="${height}"`
  // The size in the name lets an import detect whether the image was resized in Word.
  const unsized = isUnsized ? ` ${width}x${height}` : ''
  const names = `id="${id}" name="Picture ${id}${unsized}" descr="${escapeAttribute(alt)}"`
  const { wp, a, pic, r } = namespaces
  // A part below the baseline lowers the picture: the position is in half points and negative, so
  // a depth of 3 points gives -6. Depths under half a point are ignored.
  return [
    `<w:r>${wrap('rPr', depthPt >= 0.5 ? element('position', { val: -Math.round(depthPt * 2) }) : '')}`,
    '<w:drawing><wp:inline distT="0" distB="0" distL="0" distR="0"',
    ` xmlns:wp="${wp}" xmlns:a="${a}" xmlns:pic="${pic}" xmlns:r="${r}">`,
    `<wp:extent ${size}/><wp:effectExtent l="0" t="0" r="0" b="0"/><wp:docPr ${names}/>`,
    '<wp:cNvGraphicFramePr><a:graphicFrameLocks noChangeAspect="1"/></wp:cNvGraphicFramePr>',
    `<a:graphic><a:graphicData uri="${pic}"><pic:pic>`,
    `<pic:nvPicPr><pic:cNvPr ${names}/><pic:cNvPicPr/></pic:nvPicPr>`,
    `<pic:blipFill><a:blip r:embed="${rId}"/><a:stretch><a:fillRect/></a:stretch></pic:blipFill>`,
    `<pic:spPr><a:xfrm><a:off x="0" y="0"/><a:ext ${size}/></a:xfrm>`,
    '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></pic:spPr>',
    '</pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r>',
  ].join('')
}

/**
 * Word measures drawings in EMU, 12,700 to a point. They have to be whole numbers.
 */
const emu = (points: number) => Math.round(points * 12_700)

/** Returns the content of a data URL, or null for other URLs. */
function resolveImageBytes(src: string): Uint8Array | null {
  // `head` is everything up to and including the first comma. For "data:image/png;base64,AAEC" it
  // is 22 characters long, and the rest decodes to the bytes 0, 1 and 2.
  const [head = '', isBase64] = /^data:[^,]*?(;base64)?,/i.exec(src) ?? []
  if (!head) return null
  const data = src.slice(head.length)
  // Both `decodeURIComponent` and `atob` throw on malformed input. Returning null lets one broken
  // image become a placeholder instead of failing the whole export.
  try {
    if (!isBase64) return new TextEncoder().encode(decodeURIComponent(data))
    // `atob` returns a string with one character per byte, so the character codes are the bytes.
    return Uint8Array.from(atob(data), (character) => character.charCodeAt(0))
  } catch {
    return null // invalid data
  }
}

/**
 * Border widths are in eighths of a point, so 4 is half a point.
 */
const line = (name: string, color: string) => element(name, { val: 'single', sz: 4, space: 0, color })

/**
 * A horizontal rule is the bottom border of its paragraph.
 */
const rule = () => wrap('pBdr', line('bottom', '999999'))

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)

function writeTable(
  references: References,
  { rows, colWidths = [], isFixed, cellMargin, indent, quotes = 0 }: WordTable,
): string {
  if (rows.length === 0) return ''
  const borders = ['top', 'left', 'bottom', 'right', 'insideH', 'insideV'].map((side) => line(side, '999999'))
  /** For each column covered by a cell above: the number of remaining rows, and the cell's width in columns. */
  const coveredColumns = new Map<number, { rows: number; span: number }>()
  // The IR lists a cell that spans rows once, but Word wants a continuation cell in each further
  // row. A cell in column 0 with `rowSpan` 3 and `gridSpan` 2 is stored as 2 rows and 2 columns.
  // Each of the next two rows then gets one `vMerge` cell of width 2, and the entry is deleted
  // after the second.
  const written = rows.map(({ cells, isHead, height }) => {
    const parts: string[] = []
    let column = 0
    function skipCovered(): void {
      // Looks up the column again after each step, since several covered cells can be next to each
      // other.
      for (let coveringCell = coveredColumns.get(column); coveringCell; coveringCell = coveredColumns.get(column)) {
        const span = coveringCell.span > 1 ? element('gridSpan', { val: coveringCell.span }) : ''
        parts.push(`<w:tc><w:tcPr>${span}<w:vMerge/></w:tcPr>${emptyParagraph}</w:tc>`)
        coveringCell.rows -= 1
        if (coveringCell.rows === 0) coveredColumns.delete(column)
        column += coveringCell.span
      }
    }
    const startedCells: [column: number, cell: WordTableCell][] = []
    for (const cell of cells) {
      skipCovered()
      parts.push(writeCell(references, cell))
      startedCells.push([column, cell])
      column += cell.gridSpan
    }
    // Handles covered columns right after the last cell, and rows that have no cells of their own.
    skipCovered()
    for (const coveredColumn of [...coveredColumns.keys()].filter((start) => start > column).sort((a, b) => a - b)) {
      column = coveredColumn
      skipCovered()
    }
    for (const [start, { rowSpan, gridSpan }] of startedCells) {
      // `rowSpan` includes the current row, so one less remains. The entries take effect from the
      // next row on.
      if (rowSpan > 1) coveredColumns.set(start, { rows: rowSpan - 1, span: gridSpan })
    }
    const settings = [
      isHead && '<w:cantSplit/>',
      height && element('trHeight', { val: twips(height), hRule: 'atLeast' }),
      isHead && '<w:tblHeader/>',
    ]
    // Word requires at least one cell in each row.
    return `<w:tr>${wrap('trPr', settings.filter(Boolean).join(''))}${parts.join('') || `<w:tc>${emptyParagraph}</w:tc>`}</w:tr>`
  })
  // A margin of 0 is written, while undefined leaves the default.
  const margins = cellMargin === undefined ? [] : ['left', 'right']
  // The order of the elements is prescribed here too. Without an indent the table gets the full
  // text width: 5000 is 100% in fiftieths of a percent. With an indent that would reach past the
  // right margin, so the width is the sum of the columns.
  const settings = [
    quotes > 0 &&
      element('tblStyle', {
        val: references.addStyle(quoteStyle(quotes, 'table'), 'TableNormal', 'table'),
      }),
    indent ? element('tblW', { w: twips(sum(colWidths)), type: 'dxa' }) : element('tblW', { w: 5000, type: 'pct' }),
    indent && element('tblInd', { w: twips(indent), type: 'dxa' }),
    wrap('tblBorders', borders.join('')),
    isFixed && element('tblLayout', { type: 'fixed' }),
    wrap('tblCellMar', margins.map((side) => element(side, { w: twips(cellMargin ?? 0), type: 'dxa' })).join('')),
  ]
  return [
    `<w:tbl>${wrap('tblPr', settings.filter(Boolean).join(''))}`,
    `<w:tblGrid>${colWidths.map((width) => element('gridCol', { w: twips(width) })).join('')}</w:tblGrid>`,
    ...written,
    '</w:tbl>',
  ].join('')
}

/**
 * "restart" begins a vertical merge, which the `vMerge` cells from `writeTable` continue in the
 * rows below. `gridSpan` has to match in those cells, which is why the width is stored with the
 * covered column.
 */
function writeCell(references: References, { gridSpan, rowSpan, borders = {}, shading, body }: WordTableCell): string {
  const sides = (['top', 'left', 'bottom', 'right'] as const).map((side) => {
    const color = colorOf(borders[side])
    return color ? line(side, color) : ''
  })
  const settings = [
    gridSpan > 1 && element('gridSpan', { val: gridSpan }),
    rowSpan > 1 && element('vMerge', { val: 'restart' }),
    wrap('tcBorders', sides.join('')),
    writeShading(shading),
  ]
  // Word requires a paragraph in every cell, so an empty body gets an empty one.
  const content = body.map((paragraph) => writeParagraph(references, paragraph)).join('')
  return `<w:tc>${wrap('tcPr', settings.filter(Boolean).join(''))}${content || emptyParagraph}</w:tc>`
}
