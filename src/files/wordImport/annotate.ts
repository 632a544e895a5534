import { bookmark, columnsMark, formulaMark, heightMark, lineMark, lookMark, placeMark, ruleMark } from './marks'
import { attribute, markNumbers, numberOf, valIn } from './numbers'

/*
 * Prepares the XML of a Word document for the converter, which ignores some properties. Image sizes are passed in the
 * alt text, others as bookmarks. Fields, such as the number in "Figure 3", are replaced by their text.
 */

const sizeMark = /^\[\[sorna-size:(\d+)x(\d+)(?::(\d+)(m?))?\]\]/
/** Word's units per degree of rotation. */
const turnUnits = 60_000
const emuPerPixel = 9525
/** The default line height in 240ths of a line. Some programs write it in every paragraph. */
const usualLine = '259'
const pixels: Record<string, number> = { pt: 4 / 3, in: 96, cm: 96 / 2.54, mm: 96 / 25.4, px: 1 }

/**
 * `isOurs`: the document was exported by this application, so all formatting was set by the user. In other documents,
 * font sizes, line heights and backgrounds are ignored, since they are set everywhere.
 */
export function annotateDocument(document: string, isOurs: boolean, numberingXml = '', stylesXml = ''): string {
  const marked = markLooks(markLines(markSizes(openFields(document))), isOurs)
  return markNumbers(isOurs ? markHeights(markColumns(markLineHeights(marked))) : marked, numberingXml, stylesXml)
}

const formula = /<m:oMathPara\b[^>]*>.*?<\/m:oMathPara>|<m:oMath\b[^>]*>.*?<\/m:oMath>/gs
/** Fonts and colours, which are set for each symbol of a formula. */
const looksOfSigns =
  /<w:rPr\b[^>]*\/>|<w:rPr\b[^>]*>.*?<\/w:rPr>|<m:ctrlPr\b[^>]*\/>|<m:ctrlPr\b[^>]*>.*?<\/m:ctrlPr>/gs

/** Replaces formulas with bookmarks that `readFormulas` converts. */
export const markFormulas = (document: string): string =>
  document.replace(formula, (xml) => bookmark(formulaMark + xml.replace(looksOfSigns, '')))

/** Returns an image's original alt text, its size in pixels, and its rotation. */
export function readSize(description: string | undefined): { alt?: string } & Record<string, string> {
  const [mark = '', width, height, turn, mirrored] = sizeMark.exec(description ?? '') ?? []
  const alt = (description ?? '').slice(mark.length)
  return {
    ...(mark && { alt }),
    ...(width && height && { width, height }),
    ...(Number(turn) > 0 && { 'data-image-rotation': String(turn) }),
    ...(mirrored && { 'data-image-flip-x': 'true' }),
  }
}

/** Returns the rotation. A vertical flip equals a horizontal flip rotated by 180°. */
function turnIn(drawing: string): string {
  const place = /<a:xfrm\b[^>]*>/.exec(drawing)?.[0] ?? ''
  const isOn = (name: string) => /^(?:1|true)$/.test(attribute(place, name) ?? '')
  const [isFlippedX, isFlippedY] = [isOn('flipH'), isOn('flipV')]
  const degrees = Math.round((Number(attribute(place, 'rot')) || 0) / turnUnits) + (isFlippedY ? 180 : 0)
  const turn = ((degrees % 360) + 360) % 360
  const isMirrored = isFlippedX !== isFlippedY
  return turn || isMirrored ? `:${turn}${isMirrored ? 'm' : ''}` : ''
}

/** The comma between the numbers of two adjacent footnotes. */
const comma =
  /<w:r\b[^>]*>\s*<w:rPr>\s*<w:rStyle w:val="Footnote(?:Reference|Characters)"\/>\s*<\/w:rPr>\s*<w:t[^>]*>,<\/w:t>\s*<\/w:r>/g

/** Replaces cross-references to footnotes with footnote references, and other fields with their text. */
function openFields(document: string): string {
  const named =
    /<w:bookmarkStart\b[^>]*\bw:name="([^"]+)"[^>]*>(?:<w:bookmarkEnd\b[^>]*>|\s)*<w:r\b[^>]*>(?:(?!<\/w:r>).)*(<w:footnoteReference\b[^>]*>)/gs
  const notes = new Map([...document.matchAll(named)].map(([, name = '', reference]) => [name, reference]))
  const numberOf = (name: string, shown: string) => (notes.has(name) ? `<w:r>${notes.get(name)}</w:r>` : shown)
  return document
    .replace(/<w:fldSimple\b[^>]*\bNOTEREF (\w+)[^>]*>(.*?)<\/w:fldSimple>/gs, (_, name, shown) =>
      numberOf(name, shown),
    )
    .replace(
      /(\bNOTEREF (\w+)[^<]*<\/w:instrText>(?:(?!"end").)*?"separate"(?:(?!<\/w:r>).)*<\/w:r>)(.*?)(?=<w:r\b[^>]*>(?:(?!<\/w:r>).)*"end")/gs,
      (_, field, name, shown) => field + numberOf(name, shown),
    )
    .replace(/<\/?w:fldSimple\b[^>]*>/g, '')
    .replace(comma, '')
}

/** Marks horizontal rules, which are paragraph borders or flat shapes, and the indentation of tables. */
function markLines(document: string): string {
  return document
    .replace(/<w:pict\b[^>]*>(?:(?!<\/w:pict>).)*\bo:hr="t".*?<\/w:pict>/gs, bookmark(ruleMark))
    .replace(/<w:pBdr>.*?<\/w:pBdr>.*?<\/w:pPr>/gs, (settings) =>
      /<w:(?:top|bottom)\b(?![^>]*w:val="(?:nil|none)")/.test(settings) ? settings + bookmark(ruleMark) : settings,
    )
    .replace(/<w:tbl>\s*<w:tblPr>(?:(?!<\/w:tblPr>).)*?<w:tblInd\b([^>]*)>/gs, (table, indent: string) => {
      const left = Number(attribute(indent, 'w:w'))
      return left > 0 ? bookmark(placeMark + left) + table : table
    })
}

function markLooks(document: string, isOurs: boolean): string {
  let usualSize: string | undefined
  return document.replace(
    /<w:p(?:\s[^>]*)?>(?:\s*<w:pPr>.*?<\/w:pPr>)?|<w:r(?:\s[^>]*)?>\s*<w:rPr>.*?<\/w:rPr>/gs,
    (start) => {
      const size = valIn(start, 'sz')
      if (start.startsWith('<w:p')) {
        usualSize = size
        return start
      }
      const color = colorIn(valIn(start, 'color'))
      const fill = isOurs && colorIn(attribute(/<w:shd\b[^>]*>/.exec(start)?.[0] ?? '', 'w:fill'))
      const pixels = isOurs && size !== usualSize && pixelsOf(Number(size) * 10)
      const look = [color && (isOurs || !isPaper(color)) && color, fill, pixels].map((value) => value || '').join(':')
      return look === '::' ? start : start + bookmark(lookMark + look)
    },
  )
}

const colorIn = (text: string | undefined) => /^[\da-f]{6}$/i.exec(text ?? '')?.[0].toLowerCase()

/** Detects colours close to black or white. They are ignored, since they would be unreadable in some themes. */
function isPaper(color: string): boolean {
  const channels = [0, 2, 4].map((at) => Number.parseInt(color.slice(at, at + 2), 16))
  const [least, most] = [Math.min(...channels), Math.max(...channels)]
  return least > 215 || (most < 100 && most - least < 12)
}

const pixelsOf = (twips: number) => Math.round(twips / 15)

function markLineHeights(document: string): string {
  return document.replace(
    /<w:pPr>(?:(?!<\/w:pPr>).)*?(<w:spacing\b[^>]*>).*?<\/w:pPr>/gs,
    (settings, spacing: string) => {
      const line = attribute(spacing, 'w:line')
      const isChosen = attribute(spacing, 'w:lineRule') === 'auto' && line !== usualLine
      return isChosen ? settings + bookmark(lineMark + Number(line) / 240) : settings
    },
  )
}

/** Marks column widths set by the user. Other programs also fix widths, but don't write borders for the whole table. */
function markColumns(document: string): string {
  return document.replace(
    /<\/w:tblBorders>\s*<w:tblLayout w:type="fixed"\/>(?:(?!<w:tr\b).)*<w:tblGrid>(.*?)<\/w:tblGrid>.*?<w:p(?:\s[^>]*)?>(?:\s*<w:pPr>.*?<\/w:pPr>)?/gs,
    (start, columns: string) => {
      const widths = [...columns.matchAll(/<w:gridCol\b[^>]*>/g)].map(([column]) => Number(attribute(column, 'w:w')))
      return start + bookmark(columnsMark + widths.map(pixelsOf))
    },
  )
}

function markHeights(document: string): string {
  return document.replace(
    /<w:trPr>(?:(?!<\/w:trPr>).)*(<w:trHeight\b[^>]*>).*?<w:p(?:\s[^>]*)?>(?:\s*<w:pPr>.*?<\/w:pPr>)?/gs,
    (start, height: string) => start + bookmark(heightMark + pixelsOf(numberOf(attribute(height, 'w:val')) ?? 0)),
  )
}

function markSizes(document: string): string {
  function describe(tag: string, names: readonly string[], width: number, height: number, turn = ''): string {
    if (!(width >= 1 && height >= 1)) return tag
    const mark = `[[sorna-size:${Math.round(width)}x${Math.round(height)}${turn}]]`
    const name = names.find((known) => attribute(tag, known)?.trim()) ?? names[0]
    const start = new RegExp(`\\s${name}=["']`)
    return start.test(tag)
      ? tag.replace(start, (found) => found + mark)
      : tag.replace(/\s*\/?>$/, (end) => ` ${name}="${mark}"${end}`)
  }
  return document
    .replace(
      /(<wp:extent\b([^>]*)>(?:(?!<wp:docPr|<\/w:drawing>)[\s\S])*)(<wp:docPr\b[^>]*>)/g,
      (whole, before: string, extent: string, tag: string, at: number) => {
        const [width, height] = [attribute(extent, 'cx'), attribute(extent, 'cy')]
        // The size was set neither in the note nor in Word.
        if (attribute(tag, 'name')?.endsWith(` ${width}x${height}`)) return before + tag
        const rest = at + whole.length
        const turn = turnIn(document.slice(rest, document.indexOf('</w:drawing>', rest)))
        const [wide, high] = [Number(width) / emuPerPixel, Number(height) / emuPerPixel]
        return before + describe(tag, ['descr', 'title'], wide, high, turn)
      },
    )
    .replace(/(<v:shape\b([^>]*)>\s*)(<v:imagedata\b[^>]*>)/g, (_, before: string, shape: string, tag: string) => {
      function side(name: string): number {
        const [, size, unit = ''] =
          new RegExp(`(?:^|;)\\s*${name}:([\\d.]+)(\\w+)`).exec(attribute(shape, 'style') ?? '') ?? []
        return Number(size) * (pixels[unit] ?? Number.NaN)
      }
      return before + describe(tag, ['o:title'], side('width'), side('height'))
    })
}
