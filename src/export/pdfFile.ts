/*
 * Assembles a PDF file from finished page images and link areas, without reading the image bytes.
 * `buildPdf` appends strings and blobs to one list, counts their bytes and notes where each
 * numbered object starts, because the table at the end must give exact offsets. A page writes its
 * images first, then the drawing commands, the links and the page object that refers to them. The
 * list of pages, the catalog and the title follow, then the table and the trailer.
 */
import type { IndexedPicture, RgbPicture } from './compressImage'

/** All positions are in pixels of the page, whose width is `width`. */
export interface PdfPage {
  width: number
  /** Later images cover earlier ones. */
  pictures: PdfPicture[]
  links: PdfLink[]
}

export interface PdfPicture {
  /**
   * `encodingOf` tells these apart by the properties `jpeg` and `colors`; content with neither is
   * taken as indexed.
   */
  content: { jpeg: Blob } | IndexedPicture | RgbPicture
  left: number
  top: number
  width: number
  height: number
}

export interface PdfLink {
  url: string
  left: number
  top: number
  right: number
  bottom: number
}

const pointsPerMillimetre = 72 / 25.4
/**
 * In points, of which an inch has 72: 595.28 x 841.89.
 */
const pageSize = { width: 210 * pointsPerMillimetre, height: 297 * pointsPerMillimetre }
const pdfMargin = 10
const margin = pdfMargin * pointsPerMillimetre
/** The printable area of an A4 page, in millimetres. */
export const pdfArea = { width: 210 - 2 * pdfMargin, height: 297 - 2 * pdfMargin }

export function buildPdf(pages: readonly PdfPage[], title: string): Blob {
  const parts: (string | Blob)[] = ['%PDF-1.4\n']
  /** Byte offsets by object number, which start at 1. */
  const offsets = [0]
  // The header above has 9 bytes, including its line break.
  let length = 9

  function write(chunk: string | Blob): void {
    parts.push(chunk)
    // Counts the characters of a string as bytes, which holds only for ASCII. Other text, such as
    // the title, must be encoded before it gets here.
    length += typeof chunk === 'string' ? chunk.length : chunk.size
  }

  /** Reserves an object number, so that others can refer to it before it is written. */
  const reserve = () => offsets.push(0) - 1

  // `body` must not add another object, whose bytes would land inside this one. A number reserved
  // earlier has to be passed as `id`, or its entry in the table stays 0.
  function addObject(body: () => void, id = reserve()): number {
    offsets[id] = length
    write(`${id} 0 obj\n`)
    body()
    write('\nendobj\n')
    return id
  }

  function writeStream(entries: string, content: string | Blob): void {
    const size = typeof content === 'string' ? content.length : content.size
    write(`<< ${entries} /Length ${size} >>\nstream\n`)
    write(content)
    write('\nendstream')
  }

  const pageListId = reserve()
  const pageIds = pages.map(({ width, pictures, links }) => {
    // Points per pixel, so that the page fills the width between the margins: 538.58 / 1520 =
    // 0.354 for a canvas of 1520 pixels.
    const scale = (pageSize.width - 2 * margin) / width
    /** Converts to PDF coordinates, whose origin is the lower left corner. */
    const toPdfX = (x: number) => margin + x * scale
    const toPdfY = (y: number) => pageSize.height - margin - y * scale
    const images = pictures.map((picture) => {
      const size = `/Width ${picture.width} /Height ${picture.height} /BitsPerComponent 8`
      const { colorSpace, filter, bytes } = encodingOf(picture.content)
      const entries = `/Type /XObject /Subtype /Image ${size} /ColorSpace ${colorSpace} /Filter ${filter}`
      const { left, top } = picture
      // PDF draws an image as a unit square, which this matrix stretches and moves. The square
      // starts at its lower left corner, hence `top + picture.height`.
      const matrix = [picture.width * scale, 0, 0, picture.height * scale, toPdfX(left), toPdfY(top + picture.height)]
      return {
        id: addObject(() => writeStream(entries, bytes)),
        matrix: matrix.map((value) => value.toFixed(3)).join(' '),
      }
    })
    // `q` and `Q` save and restore the state. Without them, each matrix would be multiplied with
    // the one before.
    const drawing = images.map(({ id, matrix }) => `q ${matrix} cm /P${id} Do Q`).join('\n')
    const content = addObject(() => writeStream('', drawing))
    const annotations = links.map(({ url, left, top, right, bottom }) => {
      const rect = [toPdfX(left), toPdfY(bottom), toPdfX(right), toPdfY(top)].map((value) => value.toFixed(2)).join(' ')
      // Parentheses delimit a PDF string, so those in the address need a backslash, as do
      // backslashes themselves.
      const target = `/A << /S /URI /URI (${url.replace(/[\\()]/g, '\\$&')}) >>`
      return addObject(() => write(`<< /Type /Annot /Subtype /Link /Rect [${rect}] /Border [0 0 0] ${target} >>`))
    })
    const imageResources = images.map(({ id }) => `/P${id} ${id} 0 R`).join(' ')
    return addObject(() =>
      write(
        `<< /Type /Page /Parent ${pageListId} 0 R /MediaBox [0 0 ${pageSize.width.toFixed(2)} ${pageSize.height.toFixed(2)}] ` +
          `/Resources << /XObject << ${imageResources} >> >> /Contents ${content} 0 R /Annots [${listReferences(annotations)}] >>`,
      ),
    )
  })
  addObject(() => write(`<< /Type /Pages /Count ${pages.length} /Kids [${listReferences(pageIds)}] >>`), pageListId)
  const catalogId = addObject(() => write(`<< /Type /Catalog /Pages ${pageListId} 0 R >>`))
  const infoId = addObject(() => write(`<< /Title ${encodeText(title)} /Producer (sorna-note) >>`))
  // Taken before the table is written, since `startxref` must point to its start.
  const xrefOffset = length
  // An entry must have exactly 20 bytes, so the space before the line break is needed.
  const entries = offsets.slice(1).map((offset) => `${String(offset).padStart(10, '0')} 00000 n \n`)
  write(`xref\n0 ${offsets.length}\n0000000000 65535 f \n${entries.join('')}`)
  write(
    `trailer\n<< /Size ${offsets.length} /Root ${catalogId} 0 R /Info ${infoId} 0 R >>\nstartxref\n${xrefOffset}\n%%EOF\n`,
  )
  return new Blob(parts, { type: 'application/pdf' })
}

const listReferences = (ids: readonly number[]) => ids.map((id) => `${id} 0 R`).join(' ')

function encodingOf(content: PdfPicture['content']): { colorSpace: string; filter: string; bytes: Blob } {
  if ('jpeg' in content) return { colorSpace: '/DeviceRGB', filter: '/DCTDecode', bytes: content.jpeg }
  if ('colors' in content) return { colorSpace: '/DeviceRGB', filter: '/FlateDecode', bytes: content.colors }
  return { colorSpace: indexedColors(content.palette), filter: '/FlateDecode', bytes: content.pixels }
}

function indexedColors(palette: Uint8Array): string {
  const hex = [...palette].map((byte) => byte.toString(16).padStart(2, '0')).join('')
  // PDF wants the highest index, not the count: a palette of 6 bytes has two colors and gives 1.
  return `[/Indexed /DeviceRGB ${palette.length / 3 - 1} <${hex}>]`
}

/** A PDF string in UTF-16. */
function encodeText(text: string): string {
  // Goes by UTF-16 units, so an emoji outside the basic plane gives two. "Plan" becomes
  // `<feff0050006c0061006e>`, which is ASCII and keeps the byte count right.
  const units = Array.from({ length: text.length }, (_, index) => text.charCodeAt(index).toString(16).padStart(4, '0'))
  return `<feff${units.join('')}>`
}
