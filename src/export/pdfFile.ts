import type { IndexedPicture } from './fewColors'

export interface PdfPicture {
  content: { jpeg: Blob } | IndexedPicture
  /** Pixels. */
  width: number
  height: number
  links: PdfLink[]
}

/** Where a link lies on its picture, in the picture's pixels. */
export interface PdfLink {
  address: string
  left: number
  top: number
  right: number
  bottom: number
}

const millimetre = 72 / 25.4
const page = { width: 210 * millimetre, height: 297 * millimetre }
const pdfMargin = 10
const margin = pdfMargin * millimetre
/** Of the picture on a page, in millimetres. */
export const pdfArea = { width: 210 - 2 * pdfMargin, height: 297 - 2 * pdfMargin }

/** A PDF of A4 pages, each with one picture at the top of its margins, and links that lead somewhere. */
export function buildPdf(pictures: readonly PdfPicture[], title: string): Blob {
  const parts: (string | Blob)[] = ['%PDF-1.4\n']
  const offsets: number[] = []
  let length = 9

  function write(part: string | Blob): void {
    parts.push(part)
    length += typeof part === 'string' ? part.length : part.size
  }

  function object(body: () => void): void {
    offsets.push(length)
    write(`${offsets.length} 0 obj\n`)
    body()
    write('\nendobj\n')
  }

  function stream(entries: string, content: string | Blob): void {
    const size = typeof content === 'string' ? content.length : content.size
    write(`<< ${entries} /Length ${size} >>\nstream\n`)
    write(content)
    write('\nendstream')
  }

  const firstPage = 4
  const ids = pictures.map((_, index) => `${firstPage + index * 3} 0 R`)
  object(() => write('<< /Type /Catalog /Pages 2 0 R >>'))
  object(() => write(`<< /Type /Pages /Count ${pictures.length} /Kids [${ids.join(' ')}] >>`))
  object(() => write(`<< /Title ${textOf(title)} /Producer (sorna-note) >>`))
  let nextLink = firstPage + pictures.length * 3
  for (const [index, { content, width, height, links }] of pictures.entries()) {
    const id = firstPage + index * 3
    const shown = { width: page.width - 2 * margin, height: ((page.width - 2 * margin) * height) / width }
    const place = [shown.width, 0, 0, shown.height, margin, page.height - margin - shown.height]
    const annotations = links.map(() => `${nextLink++} 0 R`).join(' ')
    object(() =>
      write(
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${page.width.toFixed(2)} ${page.height.toFixed(2)}] ` +
          `/Resources << /XObject << /P ${id + 2} 0 R >> >> /Contents ${id + 1} 0 R /Annots [${annotations}] >>`,
      ),
    )
    object(() => stream('', `q ${place.map((value) => value.toFixed(3)).join(' ')} cm /P Do Q`))
    const [colors, filter, bytes] =
      'jpeg' in content
        ? ['/DeviceRGB', '/DCTDecode', content.jpeg]
        : [indexedColors(content.palette), '/FlateDecode', content.pixels]
    const size = `/Width ${width} /Height ${height} /BitsPerComponent 8`
    object(() =>
      stream(`/Type /XObject /Subtype /Image ${size} /ColorSpace ${colors} /Filter ${filter}`, bytes as Blob),
    )
  }
  for (const { width, links } of pictures) {
    const scale = (page.width - 2 * margin) / width
    for (const { address, left, top, right, bottom } of links) {
      const [from, to] = [margin + left * scale, margin + right * scale]
      const place = [from, page.height - margin - bottom * scale, to, page.height - margin - top * scale]
      object(() =>
        write(
          `<< /Type /Annot /Subtype /Link /Rect [${place.map((value) => value.toFixed(2)).join(' ')}] /Border [0 0 0] ` +
            `/A << /S /URI /URI (${address.replace(/[\\()]/g, '\\$&')}) >> >>`,
        ),
      )
    }
  }
  const start = length
  const entries = offsets.map((offset) => `${String(offset).padStart(10, '0')} 00000 n \n`)
  write(`xref\n0 ${offsets.length + 1}\n0000000000 65535 f \n${entries.join('')}`)
  write(`trailer\n<< /Size ${offsets.length + 1} /Root 1 0 R /Info 3 0 R >>\nstartxref\n${start}\n%%EOF\n`)
  return new Blob(parts, { type: 'application/pdf' })
}

function indexedColors(palette: Uint8Array): string {
  const hex = [...palette].map((byte) => byte.toString(16).padStart(2, '0')).join('')
  return `[/Indexed /DeviceRGB ${palette.length / 3 - 1} <${hex}>]`
}

/** Text of any language, as UTF-16. */
function textOf(text: string): string {
  const units = Array.from({ length: text.length }, (_, index) => text.charCodeAt(index).toString(16).padStart(4, '0'))
  return `<feff${units.join('')}>`
}
