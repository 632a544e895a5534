import {
  columnWidthsPrefix,
  createBookmark,
  formulaPrefix,
  indentPrefix,
  lineHeightPrefix,
  rowHeightPrefix,
  ruleName,
  runStylePrefix,
} from './bookmarks'
import { attribute, markListNumbers, parseInteger, readVal } from './listNumbers'

/*
 * Prepares the XML of a Word document for the converter, which ignores some properties. Image sizes are passed in the
 * alt text, others as bookmarks. Fields, such as the number in "Figure 3", are replaced by their text.
 */

const sizePrefixPattern = /^\[\[sorna-size:(\d+)x(\d+)(?::(\d+)(m?))?\]\]/
/** Word's units per degree of rotation. */
const unitsPerDegree = 60_000
const emuPerPixel = 9525
/** The default line height in 240ths of a line. Some programs write it in every paragraph. */
const defaultLineHeight = '259'
const pixelsPerUnit: Record<string, number> = { pt: 4 / 3, in: 96, cm: 96 / 2.54, mm: 96 / 25.4, px: 1 }

/** `isOwnExport`: keeps font sizes, line heights and backgrounds. Other programs write them everywhere. */
export function annotateDocument(documentXml: string, isOwnExport: boolean, numberingXml = '', stylesXml = ''): string {
  const annotated = markRunStyles(markRulesAndTableIndents(markImageSizes(resolveFields(documentXml))), isOwnExport)
  return markListNumbers(
    isOwnExport ? markRowHeights(markColumnWidths(markLineHeights(annotated))) : annotated,
    numberingXml,
    stylesXml,
  )
}

/**
 * Removes elements that the converter would drop with the text inside them: text directions, and pinyin or furigana above
 * the text, of which only the text remains.
 */
export function unwrapText(documentXml: string): string {
  return documentXml
    .replace(/<\/?w:(?:bdo|dir)\b[^>]*>/g, '')
    .replace(/<w:ruby(?:\s[^>]*)?>(.*?)<\/w:ruby>/gs, (_, content: string) => {
      const text = /<w:rubyBase(?:\s[^>]*)?>(.*)<\/w:rubyBase>/s.exec(content)?.[1] ?? ''
      // The text has runs of its own, which can't be inside of another run.
      return `</w:r>${text}<w:r>`
    })
}

const formulaPattern = /<m:oMathPara\b[^>]*>.*?<\/m:oMathPara>|<m:oMath\b[^>]*>.*?<\/m:oMath>/gs
/** Fonts and colours, which are set for each symbol of a formula. */
const symbolFormattingPattern =
  /<w:rPr\b[^>]*\/>|<w:rPr\b[^>]*>.*?<\/w:rPr>|<m:ctrlPr\b[^>]*\/>|<m:ctrlPr\b[^>]*>.*?<\/m:ctrlPr>/gs

/** Replaces formulas with bookmarks that `restoreFormulas` converts. */
export const markFormulas = (documentXml: string): string =>
  documentXml.replace(formulaPattern, (xml) => createBookmark(formulaPrefix + xml.replace(symbolFormattingPattern, '')))

/** Returns an image's original alt text, its size in pixels, and its rotation. */
export function parseAltText(description: string | undefined): { alt?: string } & Record<string, string> {
  const [sizePrefix = '', width, height, rotation, mirrored] = sizePrefixPattern.exec(description ?? '') ?? []
  const alt = (description ?? '').slice(sizePrefix.length)
  return {
    ...(sizePrefix && { alt }),
    ...(width && height && { width, height }),
    ...(Number(rotation) > 0 && { 'data-image-rotation': String(rotation) }),
    ...(mirrored && { 'data-image-flip-x': 'true' }),
  }
}

/** Returns the rotation, with `m` if mirrored, as in ":90m". A vertical flip is a horizontal one rotated by 180°. */
function readRotation(drawing: string): string {
  const transform = /<a:xfrm\b[^>]*>/.exec(drawing)?.[0] ?? ''
  const isSet = (name: string) => /^(?:1|true)$/.test(attribute(transform, name) ?? '')
  const [isFlippedX, isFlippedY] = [isSet('flipH'), isSet('flipV')]
  const degrees = Math.round((Number(attribute(transform, 'rot')) || 0) / unitsPerDegree) + (isFlippedY ? 180 : 0)
  const rotation = ((degrees % 360) + 360) % 360
  const isMirrored = isFlippedX !== isFlippedY
  return rotation || isMirrored ? `:${rotation}${isMirrored ? 'm' : ''}` : ''
}

/** The comma between the numbers of two adjacent footnotes. */
const footnoteComma =
  /<w:r\b[^>]*>\s*<w:rPr>\s*<w:rStyle w:val="Footnote(?:Reference|Characters)"\/>\s*<\/w:rPr>\s*<w:t[^>]*>,<\/w:t>\s*<\/w:r>/g

/** Replaces cross-references to footnotes with footnote references, and other fields with their text. */
function resolveFields(documentXml: string): string {
  const bookmarkedFootnotePattern =
    /<w:bookmarkStart\b[^>]*\bw:name="([^"]+)"[^>]*>(?:<w:bookmarkEnd\b[^>]*>|\s)*<w:r\b[^>]*>(?:(?!<\/w:r>).)*(<w:footnoteReference\b[^>]*>)/gs
  const footnoteReferences = new Map(
    [...documentXml.matchAll(bookmarkedFootnotePattern)].map(([, name = '', reference]) => [name, reference]),
  )
  const resolveReference = (name: string, displayedText: string) =>
    footnoteReferences.has(name) ? `<w:r>${footnoteReferences.get(name)}</w:r>` : displayedText
  return documentXml
    .replace(/<w:fldSimple\b[^>]*\bNOTEREF (\w+)[^>]*>(.*?)<\/w:fldSimple>/gs, (_, name, displayedText) =>
      resolveReference(name, displayedText),
    )
    .replace(
      /(\bNOTEREF (\w+)[^<]*<\/w:instrText>(?:(?!"end").)*?"separate"(?:(?!<\/w:r>).)*<\/w:r>)(.*?)(?=<w:r\b[^>]*>(?:(?!<\/w:r>).)*"end")/gs,
      (_, field, name, displayedText) => field + resolveReference(name, displayedText),
    )
    .replace(/<\/?w:fldSimple\b[^>]*>/g, '')
    .replace(footnoteComma, '')
}

/** Marks horizontal rules, which are paragraph borders or flat shapes, and the indentation of tables. */
function markRulesAndTableIndents(documentXml: string): string {
  return documentXml
    .replace(/<w:pict\b[^>]*>(?:(?!<\/w:pict>).)*\bo:hr="t".*?<\/w:pict>/gs, createBookmark(ruleName))
    .replace(/<w:pBdr>.*?<\/w:pBdr>.*?<\/w:pPr>/gs, (settings) =>
      /<w:(?:top|bottom)\b(?![^>]*w:val="(?:nil|none)")/.test(settings)
        ? settings + createBookmark(ruleName)
        : settings,
    )
    .replace(/<w:tbl>\s*<w:tblPr>(?:(?!<\/w:tblPr>).)*?<w:tblInd\b([^>]*)>/gs, (table, indent: string) => {
      const indentation = Number(attribute(indent, 'w:w'))
      return indentation > 0 ? createBookmark(indentPrefix + indentation) + table : table
    })
}

function markRunStyles(documentXml: string, isOwnExport: boolean): string {
  let paragraphFontSize: string | undefined
  return documentXml.replace(
    /<w:p(?:\s[^>]*)?>(?:\s*<w:pPr>.*?<\/w:pPr>)?|<w:r(?:\s[^>]*)?>\s*<w:rPr>.*?<\/w:rPr>/gs,
    (opening) => {
      const size = readVal(opening, 'sz')
      if (opening.startsWith('<w:p')) {
        paragraphFontSize = size
        return opening
      }
      const color = parseColor(readVal(opening, 'color'))
      const background = isOwnExport && parseColor(attribute(/<w:shd\b[^>]*>/.exec(opening)?.[0] ?? '', 'w:fill'))
      const fontSize = isOwnExport && size !== paragraphFontSize && twipsToPixels(Number(size) * 10)
      const runStyle = [color && (isOwnExport || !isNearBlackOrWhite(color)) && color, background, fontSize]
        .map((value) => value || '')
        .join(':')
      return runStyle === '::' ? opening : opening + createBookmark(runStylePrefix + runStyle)
    },
  )
}

const parseColor = (text: string | undefined) => /^[\da-f]{6}$/i.exec(text ?? '')?.[0].toLowerCase()

/** Detects colours close to black or white. They are ignored, since they would be unreadable in some themes. */
function isNearBlackOrWhite(color: string): boolean {
  const channels = [0, 2, 4].map((at) => Number.parseInt(color.slice(at, at + 2), 16))
  const [least, most] = [Math.min(...channels), Math.max(...channels)]
  return least > 215 || (most < 100 && most - least < 12)
}

const twipsToPixels = (twips: number) => Math.round(twips / 15)

function markLineHeights(documentXml: string): string {
  return documentXml.replace(
    /<w:pPr>(?:(?!<\/w:pPr>).)*?(<w:spacing\b[^>]*>).*?<\/w:pPr>/gs,
    (settings, spacing: string) => {
      const line = attribute(spacing, 'w:line')
      const isSetByUser = attribute(spacing, 'w:lineRule') === 'auto' && line !== defaultLineHeight
      return isSetByUser ? settings + createBookmark(lineHeightPrefix + Number(line) / 240) : settings
    },
  )
}

/** Marks column widths set by the user. Other programs also fix widths, but don't write borders for the whole table. */
function markColumnWidths(documentXml: string): string {
  return documentXml.replace(
    /<\/w:tblBorders>\s*<w:tblLayout w:type="fixed"\/>(?:(?!<w:tr\b).)*<w:tblGrid>(.*?)<\/w:tblGrid>.*?<w:p(?:\s[^>]*)?>(?:\s*<w:pPr>.*?<\/w:pPr>)?/gs,
    (start, columns: string) => {
      const widths = [...columns.matchAll(/<w:gridCol\b[^>]*>/g)].map(([column]) => Number(attribute(column, 'w:w')))
      return start + createBookmark(columnWidthsPrefix + widths.map(twipsToPixels))
    },
  )
}

function markRowHeights(documentXml: string): string {
  return documentXml.replace(
    /<w:trPr>(?:(?!<\/w:trPr>).)*(<w:trHeight\b[^>]*>).*?<w:p(?:\s[^>]*)?>(?:\s*<w:pPr>.*?<\/w:pPr>)?/gs,
    (start, height: string) =>
      start + createBookmark(rowHeightPrefix + twipsToPixels(parseInteger(attribute(height, 'w:val')) ?? 0)),
  )
}

function markImageSizes(documentXml: string): string {
  function prependSize(tag: string, names: readonly string[], width: number, height: number, rotation = ''): string {
    if (!(width >= 1 && height >= 1)) return tag
    const sizePrefix = `[[sorna-size:${Math.round(width)}x${Math.round(height)}${rotation}]]`
    const attributeName = names.find((known) => attribute(tag, known)?.trim()) ?? names[0]
    const attributeStart = new RegExp(`\\s${attributeName}=["']`)
    return attributeStart.test(tag)
      ? tag.replace(attributeStart, (found) => found + sizePrefix)
      : tag.replace(/\s*\/?>$/, (end) => ` ${attributeName}="${sizePrefix}"${end}`)
  }
  return documentXml
    .replace(
      /(<wp:extent\b([^>]*)>(?:(?!<wp:docPr|<\/w:drawing>)[\s\S])*)(<wp:docPr\b[^>]*>)/g,
      (match, before: string, extent: string, tag: string, offset: number) => {
        const [width, height] = [attribute(extent, 'cx'), attribute(extent, 'cy')]
        // The size was set neither in the note nor in Word.
        if (attribute(tag, 'name')?.endsWith(` ${width}x${height}`)) return before + tag
        const endOffset = offset + match.length
        const rotation = readRotation(documentXml.slice(endOffset, documentXml.indexOf('</w:drawing>', endOffset)))
        const [pixelWidth, pixelHeight] = [Number(width) / emuPerPixel, Number(height) / emuPerPixel]
        return before + prependSize(tag, ['descr', 'title'], pixelWidth, pixelHeight, rotation)
      },
    )
    .replace(/(<v:shape\b([^>]*)>\s*)(<v:imagedata\b[^>]*>)/g, (_, before: string, shape: string, tag: string) => {
      function readLength(name: string): number {
        const [, size, unit = ''] =
          new RegExp(`(?:^|;)\\s*${name}:([\\d.]+)(\\w+)`).exec(attribute(shape, 'style') ?? '') ?? []
        return Number(size) * (pixelsPerUnit[unit] ?? Number.NaN)
      }
      return before + prependSize(tag, ['o:title'], readLength('width'), readLength('height'))
    })
}
