import { type Zippable, zipSync } from 'fflate'
import mammoth from 'mammoth'
import { type DocxArchiveStats, openDocxArchive } from '../word/docxArchive'
import { readPictureSource } from '../word/pictureSources'
import { usualAuthor } from '../word/wordIr'
import { annotateDocument, markFormulas, readSize } from './annotate'
import { annotateCode, footnotesOf, type MammothElement, withBlankLines } from './code'
import { placeholderScheme } from './placeholder'
import { placeParagraphs } from './places'

export interface DocxExtractedImage {
  id: string
  contentType: string
  buffer: ArrayBuffer
}

export interface ConvertedDocx {
  /** Its pictures have `placeholderScheme` and their id for an address. */
  html: string
  images: DocxExtractedImage[]
  /** The part that names title and author, as the file has it. */
  properties: string
  archiveStats: DocxArchiveStats
  converterWarnings: string[]
  /** How many things of each kind the text lacks. */
  leftOut: LeftOutOfWord
}

/** `unshownPictures`: they stand there as files. */
export type LeftOutOfWord = Partial<Record<keyof typeof foreignParts | 'unshownPictures', number>>

const maxWarnings = 20
const mainPart = 'word/document.xml'
const noteParts = ['word/footnotes.xml', 'word/endnotes.xml']
/**
 * What no converter reads: drawn anew by Word each time, from data that notes have no place for. Pictures arrive, but whole and
 * upright.
 */
const foreignParts = {
  charts: /<c(?:x|x\d)?:chart\b/g,
  diagrams: /<dgm:relIds\b/g,
  croppedPictures: /<a:srcRect\b[^>]*\s[ltrb]="[1-9]|<v:imagedata\b[^>]*\scrop(?:left|top|right|bottom)="[1-9.]/g,
  // By anything but quarters of a turn, in parts of a degree.
  tiltedPictures: /<pic:spPr\b[^>]*>\s*<a:xfrm\b[^>]*\srot="(?!-?(?:0|5400000|10800000|16200000|21600000)")/g,
}

/** The text of a Word file as HTML, and its pictures beside it. `onOpened`: the file keeps all limits. */
export async function convertDocx(
  bytes: Uint8Array,
  onOpened: (archiveStats: DocxArchiveStats) => void = () => {},
): Promise<ConvertedDocx> {
  const { entries, stats } = openDocxArchive(bytes)
  onOpened(stats)
  const images: DocxExtractedImage[] = []
  const convertImage = mammoth.images.imgElement(async (image) => {
    const { altText } = image as { altText?: string }
    const { alt, ...size } = readSize(altText)
    const drawn = readPictureSource(alt ?? altText)
    if (drawn) return { src: '', alt: '', 'data-source': drawn.source, 'data-kind': drawn.kind }
    const path = new TextDecoder().decode(await image.readAsArrayBuffer())
    const id = `docx-image-${images.length + 1}`
    const picture = entries.get(path)?.read() ?? new Uint8Array()
    // A copy: the same picture may stand in the text again, and each is handed over whole.
    const buffer = picture.slice().buffer as ArrayBuffer
    images.push({ id, contentType: image.contentType || 'application/octet-stream', buffer })
    return { ...size, ...(alt !== undefined && { alt }), src: placeholderScheme + id, 'data-docx-image-id': id }
  })
  // The converter's own reader trusts the archive. It gets one that holds what was checked, and in place of each picture
  // only its path.
  const parts: Zippable = {}
  for (const { path, read } of entries.values()) {
    parts[path] = /\.(?:xml|rels)$/i.test(path) ? read() : new TextEncoder().encode(path)
  }
  const textOf = (path: string) => new TextDecoder().decode(entries.get(path)?.read())
  const document = textOf(mainPart)
  const properties = textOf('docProps/core.xml')
  const isOurs = properties.includes(`<dc:creator>${usualAuthor}</dc:creator>`)
  // In another encoding, or with other prefixes, it stays as it is.
  if (document.includes('<w:body')) {
    const formulas = markFormulas(document)
    const annotated = annotateDocument(formulas, isOurs, textOf('word/numbering.xml'), textOf('word/styles.xml'))
    parts[mainPart] = new TextEncoder().encode(annotated)
  }
  for (const path of noteParts) if (parts[path]) parts[path] = new TextEncoder().encode(markFormulas(textOf(path)))
  const archive = zipSync(parts, { level: 0 })
  // In a browser it reads the first, elsewhere the second.
  const input = { arrayBuffer: archive as unknown as ArrayBuffer, buffer: archive }
  const styleMap = ['u => u', 'highlight => mark']
  const { value, messages } = await mammoth.convertToHtml(input, {
    convertImage,
    styleMap,
    transformDocument(document: MammothElement) {
      for (const part of [document, ...footnotesOf(document)]) writeBoxes(part)
      annotateCode(document)
      // The converter reads its rules after this.
      styleMap.push(...placeParagraphs(document, isOurs))
      return document
    },
  })
  const warnings = messages.filter(({ type }) => type === 'warning').map(({ message }) => message)
  return {
    html: withBlankLines(value),
    images,
    properties,
    archiveStats: stats,
    converterWarnings: warnings.slice(0, maxWarnings),
    leftOut: Object.fromEntries(
      Object.entries(foreignParts).flatMap(([kind, pattern]) => {
        const count = document.match(pattern)?.length ?? 0
        return count > 0 ? [[kind, count]] : []
      }),
    ),
  }
}

/** Notes have no fields in their text, only signs. */
function writeBoxes(part: MammothElement): void {
  if (part.type === 'checkbox') Object.assign(part, { type: 'text', value: part.checked ? '☒' : '☐' })
  part.children?.forEach(writeBoxes)
}
