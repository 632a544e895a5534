import { type Zippable, zipSync } from 'fflate'
import mammoth from 'mammoth'
import { type DocxArchiveStats, openDocxArchive } from '../word/docxArchive'
import { readPictureSource } from '../word/pictureSources'
import { defaultAuthor } from '../word/wordIr'
import { annotateDocument, markFormulas, parseAltText, unwrapText } from './annotate'
import { annotateCode, footnotesOf, type MammothElement, removePlaceholders } from './code'
import { assignParagraphStyles } from './paragraphNesting'
import { placeholderScheme } from './placeholder'

export interface DocxExtractedImage {
  id: string
  contentType: string
  buffer: ArrayBuffer
}

export interface ConvertedDocx {
  /** Image URLs consist of `placeholderScheme` and the image's id. */
  html: string
  images: DocxExtractedImage[]
  /** The XML part with the title and the author. */
  properties: string
  archiveStats: DocxArchiveStats
  converterWarnings: string[]
  /** Number of items that were not imported, by kind. */
  omittedContent: OmittedContentCounts
}

/** `unshownPictures`: images that browsers can't display, imported as files. */
export type OmittedContentCounts = Partial<Record<keyof typeof omittedContentPatterns | 'unshownPictures', number>>

const maxWarnings = 20
const mainPart = 'word/document.xml'
const noteParts = ['word/footnotes.xml', 'word/endnotes.xml']
/** Table rows that are explicitly no header. The converter only checks whether the element exists. */
const disabledHeaderRow = /<w:tblHeader\s[^<>]*?\bw:val=["'](?:0|off|false)["'][^<>]*>(?:\s*<\/w:tblHeader>)?/g
/**
 * Charts, diagrams, comments and readings (pinyin, furigana) are missing. Images lose their cropping, and rotations that
 * aren't multiples of 90°.
 */
const omittedContentPatterns = {
  charts: /<c(?:x|x\d)?:chart\b/g,
  diagrams: /<dgm:relIds\b/g,
  comments: /<w:commentReference\b/g,
  readings: /<w:ruby\b/g,
  croppedPictures: /<a:srcRect\b[^>]*\s[ltrb]="[1-9]|<v:imagedata\b[^>]*\scrop(?:left|top|right|bottom)="[1-9.]/g,
  tiltedPictures: /<pic:spPr\b[^>]*>\s*<a:xfrm\b[^>]*\srot="(?!-?(?:0|5400000|10800000|16200000|21600000)")/g,
}

/** Converts a Word file to HTML and separate images. `onOpened` is called once the file has passed all limits. */
export async function convertDocx(
  bytes: Uint8Array,
  onOpened: (archiveStats: DocxArchiveStats) => void = () => {},
): Promise<ConvertedDocx> {
  const { entries, stats } = openDocxArchive(bytes)
  onOpened(stats)
  const images: DocxExtractedImage[] = []
  const convertImage = mammoth.images.imgElement(async (image) => {
    const { altText } = image as { altText?: string }
    const { alt, ...size } = parseAltText(altText)
    const pictureSource = readPictureSource(alt ?? altText)
    if (pictureSource) return { src: '', alt: '', 'data-source': pictureSource.source, 'data-kind': pictureSource.kind }
    const path = new TextDecoder().decode(await image.readAsArrayBuffer())
    const id = `docx-image-${images.length + 1}`
    const picture = entries.get(path)?.read() ?? new Uint8Array()
    // Copied, since buffers are transferred and the same image may appear again.
    const buffer = picture.slice().buffer as ArrayBuffer
    images.push({ id, contentType: image.contentType || 'application/octet-stream', buffer })
    return { ...size, ...(alt !== undefined && { alt }), src: placeholderScheme + id, 'data-docx-image-id': id }
  })
  // The converter doesn't check the archive, so it gets a new one: the checked XML, and paths in place of other files.
  const parts: Zippable = {}
  for (const { path, read } of entries.values()) {
    parts[path] = /\.(?:xml|rels)$/i.test(path) ? read() : new TextEncoder().encode(path)
  }
  const readXml = (path: string) => new TextDecoder().decode(entries.get(path)?.read()).replace(disabledHeaderRow, '')
  const document = readXml(mainPart)
  const properties = readXml('docProps/core.xml')
  const isOwnExport = properties.includes(`<dc:creator>${defaultAuthor}</dc:creator>`)
  // Documents with another encoding or other namespace prefixes are converted without annotations.
  if (document.includes('<w:body')) {
    const formulas = markFormulas(unwrapText(document))
    const annotated = annotateDocument(formulas, isOwnExport, readXml('word/numbering.xml'), readXml('word/styles.xml'))
    parts[mainPart] = new TextEncoder().encode(annotated)
  }
  for (const path of noteParts) {
    if (parts[path]) parts[path] = new TextEncoder().encode(markFormulas(unwrapText(readXml(path))))
  }
  const archive = zipSync(parts, { level: 0 })
  // The converter reads `arrayBuffer` in browsers and `buffer` in Node.js.
  const input = { arrayBuffer: archive as unknown as ArrayBuffer, buffer: archive }
  const styleMap = ['u => u', 'highlight => mark']
  const { value, messages } = await mammoth.convertToHtml(input, {
    convertImage,
    styleMap,
    transformDocument(document: MammothElement) {
      for (const part of [document, ...footnotesOf(document)]) replaceCheckboxes(part)
      annotateCode(document)
      // The converter reads the style map after this callback.
      styleMap.push(...assignParagraphStyles(document, isOwnExport))
      return document
    },
  })
  const warnings = messages.filter(({ type }) => type === 'warning').map(({ message }) => message)
  return {
    html: removePlaceholders(value),
    images,
    properties,
    archiveStats: stats,
    converterWarnings: warnings.slice(0, maxWarnings),
    omittedContent: Object.fromEntries(
      Object.entries(omittedContentPatterns).flatMap(([kind, pattern]) => {
        const count = document.match(pattern)?.length ?? 0
        return count > 0 ? [[kind, count]] : []
      }),
    ),
  }
}

function replaceCheckboxes(part: MammothElement): void {
  if (part.type === 'checkbox') Object.assign(part, { type: 'text', value: part.checked ? '☒' : '☐' })
  part.children?.forEach(replaceCheckboxes)
}
