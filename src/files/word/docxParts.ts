/*
 * Builds each part as a string, starting with the XML declaration. The parts depend on each other
 * through ids: paragraphs in the body refer to styles from `stylesPart`, lists from
 * `numberingPart` and notes from `footnotesPart`, so a changed id must change on both sides.
 * Titles, authors and relationship targets are escaped here, while the body and the notes are
 * inserted as they are and must already be valid XML. `contentTypes` has to agree with the parts
 * that are written.
 */
import { docxType } from '@/lib/docxType'
import { emptyMarker, gapStyle, maxLevel } from './wordIr'

/* Creates the parts of a Word file other than the document's text, and escapes text for XML. */

export interface DocxMediaEntry {
  partPath: string
  relTarget: string
  rId: string
  bytes: Uint8Array
  extension: string
  contentType: string
}

/** A numbered list. Each needs its own instance, or it would continue the numbers of the previous list. */
export interface ListInstance {
  /**
   * Paragraphs refer to the list by this id. It must be unique and at least
   * `firstNumberedInstance`, because `numberingPart` gives the lower ids to bullet and task lists.
   */
  numId: number
  /** Index in `numberFormats`. */
  format: number
  /** The first number of each level; null to use the definition's. */
  starts: number[] | null
}

/** A style that only marks the kind of its text and looks like `basedOn`. */
export interface NamedStyle {
  type: 'paragraph' | 'table'
  id: string
  name: string
  basedOn: string
}

/**
 * XML allows nothing before the declaration, not even a space, so this must stay at the very start
 * of a part.
 */
const xmlDeclaration = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const schemas = 'http://schemas.openxmlformats.org'
/**
 * Serves both as the namespace of `r:` attributes and as the prefix of relationship types.
 */
const relationshipTypes = `${schemas}/officeDocument/2006/relationships`
const packageNamespace = `${schemas}/package/2006`
const wordContentType = 'application/vnd.openxmlformats-officedocument.wordprocessingml'

/**
 * `documentPart` and `footnotesPart` declare only `w` and `r` on their root. Elements with the
 * prefixes `wp`, `a` or `pic` must declare them themselves.
 */
export const namespaces = {
  w: `${schemas}/wordprocessingml/2006/main`,
  r: relationshipTypes,
  wp: `${schemas}/drawingml/2006/wordprocessingDrawing`,
  a: `${schemas}/drawingml/2006/main`,
  pic: `${schemas}/drawingml/2006/picture`,
}

/** Characters that XML doesn't allow. With a single one, Word refuses to open the file. */
const invalidXmlCharacters = /[^\t\n\r\u{20}-\u{D7FF}\u{E000}-\u{FFFD}\u{10000}-\u{10FFFF}]/gu
/**
 * In half points, from Heading1 to Heading6: 56 is 28 pt, and 22 is 11 pt, the size of body text.
 */
const headingSizes = [56, 44, 36, 28, 24, 22]
const levels = Array.from({ length: maxLevel + 1 }, (_, level) => level)
/** Numbering ids of bullet lists and of task lists, whose items start with a checkbox instead of a bullet. */
export const bulletInstance = 1
export const taskListInstance = 2
export const firstNumberedInstance = 3
export const footnoteStyles = { text: 'FootnoteText', number: 'FootnoteReference' }
/** Separates the numbers of two adjacent footnotes. */
export const footnoteComma = `<w:r><w:rPr><w:rStyle w:val="${footnoteStyles.number}"/></w:rPr><w:t>,</w:t></w:r>`

/**
 * Ampersands must be replaced before the angle brackets, or the `&` of a new `&lt;` would be
 * escaped again to `&amp;lt;`. `a<b & c` becomes `a&lt;b &amp; c`. Invalid characters, including
 * unpaired surrogates, are dropped without a replacement.
 */
export function escapeText(text: string): string {
  return text.replace(invalidXmlCharacters, '').replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;')
}

/** Escapes line breaks, too: XML parsers replace them with spaces in attributes. */
export const escapeAttribute = (text: string) => escapeText(text).replace(/"/g, '&quot;').replace(/\n/g, '&#10;')

/** Lists the types of all parts. `media` and `hasFootnotes` describe what the document refers to. */
export function contentTypes(media: readonly DocxMediaEntry[], hasFootnotes: boolean): string {
  // The map keeps one entry per extension, since a package may declare each extension only once.
  // Three PNG files give a single `Default` element; if content types differ for an extension, the
  // last one wins.
  const pictures = new Map(media.map(({ extension, contentType }) => [extension, contentType]))
  const defaults = [
    ['rels', 'application/vnd.openxmlformats-package.relationships+xml'],
    ['xml', 'application/xml'],
    ...pictures,
  ]
  // An override takes precedence over the default of the extension. Without it, these parts would
  // count as plain `application/xml`. Footnotes are listed only if the document has any.
  const overrides = [
    ['/word/document.xml', `${docxType}.main+xml`],
    ['/word/styles.xml', `${wordContentType}.styles+xml`],
    ['/word/numbering.xml', `${wordContentType}.numbering+xml`],
    ...(hasFootnotes ? [['/word/footnotes.xml', `${wordContentType}.footnotes+xml`]] : []),
    ['/docProps/core.xml', 'application/vnd.openxmlformats-package.core-properties+xml'],
    ['/docProps/app.xml', 'application/vnd.openxmlformats-officedocument.extended-properties+xml'],
  ]
  return [
    `${xmlDeclaration}<Types xmlns="${packageNamespace}/content-types">`,
    ...defaults.map(([extension, type]) => `<Default Extension="${extension}" ContentType="${type}"/>`),
    ...overrides.map(([part, type]) => `<Override PartName="${part}" ContentType="${type}"/>`),
    '</Types>',
  ].join('')
}

interface Relation {
  id: string
  /** The last segment of the relationship type's URI. */
  type: string
  target: string
  /**
   * Set for targets outside of the package, such as web links. Otherwise the target would be
   * looked up as a part of the file.
   */
  external?: boolean
}

export function relationshipsPart(list: readonly Relation[]): string {
  const entries = list.map(({ id, type, target, external }) => {
    // Core properties belong to the package standard and have a different URI prefix than the
    // other types. `officeDocument`, for example, is appended to `relationshipTypes`.
    const name =
      type === 'core-properties' ? `${packageNamespace}/relationships/metadata/${type}` : `${relationshipTypes}/${type}`
    const mode = external ? ' TargetMode="External"' : ''
    return `<Relationship Id="${id}" Type="${name}" Target="${escapeAttribute(target)}"${mode}/>`
  })
  return `${xmlDeclaration}<Relationships xmlns="${packageNamespace}/relationships">${entries.join('')}</Relationships>`
}

/**
 * The targets are relative to the root of the package, so they have no leading `../` or folder of
 * their own.
 */
export function rootRelationships(): string {
  return relationshipsPart([
    { id: 'rId1', type: 'officeDocument', target: 'word/document.xml' },
    { id: 'rId2', type: 'core-properties', target: 'docProps/core.xml' },
    { id: 'rId3', type: 'extended-properties', target: 'docProps/app.xml' },
  ])
}

export function documentPart(body: string): string {
  const { w, r } = namespaces
  return `${xmlDeclaration}<w:document xmlns:w="${w}" xmlns:r="${r}"><w:body>${body}</w:body></w:document>`
}

/** `notes`: the XML paragraphs of each footnote, in order. Word also requires the two separator entries. */
export function footnotesPart(notes: readonly string[]): string {
  const { w, r } = namespaces
  // The separators take the ids -1 and 0, which leaves 1 for the first note. A reference in the
  // body must therefore use the note's index plus one: the third note, at index 2, has id 3.
  const createSeparator = (id: number, type: string) =>
    `<w:footnote w:type="${type}" w:id="${id}"><w:p><w:pPr><w:spacing w:after="0" w:line="240" w:lineRule="auto"/></w:pPr><w:r><w:${type}/></w:r></w:p></w:footnote>`
  return [
    `${xmlDeclaration}<w:footnotes xmlns:w="${w}" xmlns:r="${r}">`,
    createSeparator(-1, 'separator'),
    createSeparator(0, 'continuationSeparator'),
    ...notes.map((paragraphs, index) => `<w:footnote w:id="${index + 1}">${paragraphs}</w:footnote>`),
    '</w:footnotes>',
  ].join('')
}

export function coreProperties(title: string, author: string): string {
  // Drops the milliseconds, so a time ending in `10:20:30.123Z` becomes `10:20:30Z`. Both
  // timestamps use this one value and are equal.
  const now = new Date().toISOString().replace(/\.\d+Z$/, 'Z')
  const time = (name: string) => `<dcterms:${name} xsi:type="dcterms:W3CDTF">${now}</dcterms:${name}>`
  return [
    `${xmlDeclaration}<cp:coreProperties xmlns:cp="${packageNamespace}/metadata/core-properties"`,
    ' xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:dcterms="http://purl.org/dc/terms/"',
    ' xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">',
    `<dc:title>${escapeText(title)}</dc:title><dc:creator>${escapeText(author)}</dc:creator>`,
    `<cp:lastModifiedBy>${escapeText(author)}</cp:lastModifiedBy>${time('created')}${time('modified')}`,
    '</cp:coreProperties>',
  ].join('')
}

export function appProperties(): string {
  return `${xmlDeclaration}<Properties xmlns="${schemas}/officeDocument/2006/extended-properties"><Application>Sorna Note</Application></Properties>`
}

/**
 * The ids, names and bases of `namedStyles` go into the XML unescaped, so they must not contain
 * markup characters. `Quote` isn't marked as custom because Word has a built-in style of that
 * name.
 */
export function stylesPart(namedStyles: readonly NamedStyle[]): string {
  // `w:szCs` sets the size for complex scripts such as Arabic, which ignore `w:sz`.
  const size = (halfPoints: number) => `<w:sz w:val="${halfPoints}"/><w:szCs w:val="${halfPoints}"/>`
  // Outline levels count from 0, so Heading1 has level 0. Word recognizes its built-in headings by
  // the names `heading 1` to `heading 6`. `w:keepNext` keeps a heading on the same page as the
  // paragraph after it.
  const headings = headingSizes.map(
    (halfPoints, index) =>
      `<w:style w:type="paragraph" w:styleId="Heading${index + 1}"><w:name w:val="heading ${index + 1}"/>` +
      '<w:basedOn w:val="Normal"/><w:next w:val="Normal"/><w:qFormat/>' +
      `<w:pPr><w:keepNext/><w:spacing w:before="240" w:after="120"/><w:outlineLvl w:val="${index}"/></w:pPr>` +
      `<w:rPr><w:b/>${size(halfPoints)}</w:rPr></w:style>`,
  )
  // The defaults must precede the styles. Spacing is in twentieths of a point, so 160 is 8 pt, but
  // with the line rule `auto`, `w:line` is in 240ths of a line: 259 is about 1.08 lines. The gap
  // style uses `exact` instead, which makes its paragraphs 120 / 20 = 6 pt high whatever their
  // font size.
  return [
    `${xmlDeclaration}<w:styles xmlns:w="${namespaces.w}"><w:docDefaults><w:rPrDefault><w:rPr>`,
    '<w:rFonts w:ascii="Calibri" w:hAnsi="Calibri" w:eastAsia="SimSun" w:cs="Calibri"/>',
    `${size(22)}</w:rPr></w:rPrDefault><w:pPrDefault><w:pPr>`,
    '<w:spacing w:after="160" w:line="259" w:lineRule="auto"/></w:pPr></w:pPrDefault></w:docDefaults>',
    '<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/><w:qFormat/></w:style>',
    '<w:style w:type="table" w:default="1" w:styleId="TableNormal"><w:name w:val="Normal Table"/><w:tblPr><w:tblCellMar>',
    '<w:left w:w="108" w:type="dxa"/><w:right w:w="108" w:type="dxa"/></w:tblCellMar></w:tblPr></w:style>',
    ...headings,
    ...namedStyles.map(
      ({ id, name, basedOn, type }) =>
        `<w:style w:type="${type}"${id === 'Quote' ? '' : ' w:customStyle="1"'} w:styleId="${id}"><w:name w:val="${name}"/><w:basedOn w:val="${basedOn}"/></w:style>`,
    ),
    `<w:style w:type="paragraph" w:styleId="${footnoteStyles.text}"><w:name w:val="footnote text"/><w:basedOn w:val="Normal"/>`,
    `<w:pPr><w:spacing w:after="40" w:line="240" w:lineRule="auto"/></w:pPr><w:rPr>${size(20)}</w:rPr></w:style>`,
    `<w:style w:type="character" w:styleId="${footnoteStyles.number}"><w:name w:val="footnote reference"/>`,
    '<w:rPr><w:vertAlign w:val="superscript"/></w:rPr></w:style>',
    `<w:style w:type="paragraph" w:customStyle="1" w:styleId="${gapStyle}"><w:name w:val="${gapStyle}"/><w:basedOn w:val="Normal"/>`,
    '<w:pPr><w:spacing w:after="0" w:line="120" w:lineRule="exact"/></w:pPr></w:style>',
    '</w:styles>',
  ].join('')
}

/** Ids of the abstract numbering definitions. */
const taskListDefinition = 1
/**
 * A format's definition has this id plus the format's index: `lowerRoman` at index 3 gets 2 + 3 =
 * 5. Ids 0 and 1 belong to bullets and task lists.
 */
const firstNumberedId = 2
/**
 * `ListInstance.format` is an index in this array, so reordering it changes the format of lists.
 */
export const numberFormats = ['decimal', 'lowerLetter', 'upperLetter', 'lowerRoman', 'upperRoman']

export function numberingPart(numbered: readonly ListInstance[]): string {
  // `extraXml` goes between `w:numFmt` and `w:lvlText` because the schema prescribes the order of
  // these elements. Each level is indented by another 360 twips (18 pt), and the hanging indent of
  // the same size puts the marker to the left of the text: at level 1 the text starts at 720 and
  // the marker at 360.
  function definition(id: number, format: string, getMarkerText: (level: number) => string, extraXml = ''): string {
    const entries = levels.map(
      (level) =>
        `<w:lvl w:ilvl="${level}"><w:start w:val="1"/><w:numFmt w:val="${format}"/>${extraXml}<w:lvlText w:val="${getMarkerText(level)}"/>` +
        `<w:lvlJc w:val="left"/><w:pPr><w:ind w:left="${(level + 1) * 360}" w:hanging="360"/></w:pPr></w:lvl>`,
    )
    return `<w:abstractNum w:abstractNumId="${id}"><w:multiLevelType w:val="hybridMultilevel"/>${entries.join('')}</w:abstractNum>`
  }

  function instance(numId: number, definitionId: number, starts: readonly number[] | null = null): string {
    // The position in `starts` is the level: `[3, 1]` starts the outermost level at 3 and the next
    // one at 1. With null, the instance has no overrides.
    const overrides = (starts ?? []).map(
      (start, level) => `<w:lvlOverride w:ilvl="${level}"><w:startOverride w:val="${start}"/></w:lvlOverride>`,
    )
    return `<w:num w:numId="${numId}"><w:abstractNumId w:val="${definitionId}"/>${overrides.join('')}</w:num>`
  }

  // The schema requires all definitions before the first instance. In a marker, `%1` stands for
  // the number of level 0, hence `level + 1`: the second level has the text `%2.` and shows only
  // its own number.
  return [
    `${xmlDeclaration}<w:numbering xmlns:w="${namespaces.w}">`,
    definition(0, 'bullet', () => '•'),
    definition(taskListDefinition, 'bullet', () => emptyMarker, '<w:suff w:val="nothing"/>'),
    ...numberFormats.map((format, index) => definition(firstNumberedId + index, format, (level) => `%${level + 1}.`)),
    instance(bulletInstance, 0),
    instance(taskListInstance, taskListDefinition),
    ...numbered.map(({ numId, format, starts }) => instance(numId, firstNumberedId + format, starts)),
    '</w:numbering>',
  ].join('')
}

/**
 * Takes sizes in points. The distances of the header and footer are fixed at 720 twips, which is
 * half an inch.
 */
export function sectionSettings(
  page: { w: number; h: number },
  margins: Record<'top' | 'right' | 'bottom' | 'left', number>,
): string {
  const sides = (['top', 'right', 'bottom', 'left'] as const).map((side) => `w:${side}="${twips(margins[side])}"`)
  return (
    `<w:sectPr><w:pgSz w:w="${twips(page.w)}" w:h="${twips(page.h)}"/>` +
    `<w:pgMar ${sides.join(' ')} w:header="720" w:footer="720" w:gutter="0"/></w:sectPr>`
  )
}

/**
 * A twip is a twentieth of a point: 612 points are 12240 twips. Rounded because Word expects whole
 * numbers here, so 595.28 gives 11906 rather than 11905.6.
 */
export const twips = (points: number) => Math.round(points * 20)
