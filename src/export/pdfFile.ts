import type { ExactPicture, IndexedPicture } from './fewColors'

/** All positions are in pixels of the page, whose width is `width`. */
export interface PdfPage {
  width: number
  /** Later images cover earlier ones. */
  pictures: PdfPicture[]
  links: PdfLink[]
}

export interface PdfPicture {
  content: { jpeg: Blob } | IndexedPicture | ExactPicture
  left: number
  top: number
  width: number
  height: number
}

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
/** The printable area of an A4 page, in millimetres. */
export const pdfArea = { width: 210 - 2 * pdfMargin, height: 297 - 2 * pdfMargin }

export function buildPdf(pages: readonly PdfPage[], title: string): Blob {
  const parts: (string | Blob)[] = ['%PDF-1.4\n']
  /** Byte offsets by object number, which start at 1. */
  const offsets = [0]
  let length = 9

  function write(part: string | Blob): void {
    parts.push(part)
    length += typeof part === 'string' ? part.length : part.size
  }

  /** Reserves an object number, so that others can refer to it before it is written. */
  const reserve = () => offsets.push(0) - 1

  function object(body: () => void, id = reserve()): number {
    offsets[id] = length
    write(`${id} 0 obj\n`)
    body()
    write('\nendobj\n')
    return id
  }

  function stream(entries: string, content: string | Blob): void {
    const size = typeof content === 'string' ? content.length : content.size
    write(`<< ${entries} /Length ${size} >>\nstream\n`)
    write(content)
    write('\nendstream')
  }

  const list = reserve()
  const pageIds = pages.map(({ width, pictures, links }) => {
    const scale = (page.width - 2 * margin) / width
    /** Converts to PDF coordinates, whose origin is the lower left corner. */
    const across = (x: number) => margin + x * scale
    const up = (y: number) => page.height - margin - y * scale
    const shown = pictures.map((picture) => {
      const size = `/Width ${picture.width} /Height ${picture.height} /BitsPerComponent 8`
      const { colors, filter, bytes } = encodingOf(picture.content)
      const entries = `/Type /XObject /Subtype /Image ${size} /ColorSpace ${colors} /Filter ${filter}`
      const { left, top } = picture
      const place = [picture.width * scale, 0, 0, picture.height * scale, across(left), up(top + picture.height)]
      return { id: object(() => stream(entries, bytes)), place: place.map((value) => value.toFixed(3)).join(' ') }
    })
    const drawing = shown.map(({ id, place }) => `q ${place} cm /P${id} Do Q`).join('\n')
    const content = object(() => stream('', drawing))
    const annotations = links.map(({ address, left, top, right, bottom }) => {
      const place = [across(left), up(bottom), across(right), up(top)].map((value) => value.toFixed(2)).join(' ')
      const target = `/A << /S /URI /URI (${address.replace(/[\\()]/g, '\\$&')}) >>`
      return object(() => write(`<< /Type /Annot /Subtype /Link /Rect [${place}] /Border [0 0 0] ${target} >>`))
    })
    const named = shown.map(({ id }) => `/P${id} ${id} 0 R`).join(' ')
    return object(() =>
      write(
        `<< /Type /Page /Parent ${list} 0 R /MediaBox [0 0 ${page.width.toFixed(2)} ${page.height.toFixed(2)}] ` +
          `/Resources << /XObject << ${named} >> >> /Contents ${content} 0 R /Annots [${referTo(annotations)}] >>`,
      ),
    )
  })
  object(() => write(`<< /Type /Pages /Count ${pages.length} /Kids [${referTo(pageIds)}] >>`), list)
  const root = object(() => write(`<< /Type /Catalog /Pages ${list} 0 R >>`))
  const about = object(() => write(`<< /Title ${textOf(title)} /Producer (sorna-note) >>`))
  const start = length
  const entries = offsets.slice(1).map((offset) => `${String(offset).padStart(10, '0')} 00000 n \n`)
  write(`xref\n0 ${offsets.length}\n0000000000 65535 f \n${entries.join('')}`)
  write(`trailer\n<< /Size ${offsets.length} /Root ${root} 0 R /Info ${about} 0 R >>\nstartxref\n${start}\n%%EOF\n`)
  return new Blob(parts, { type: 'application/pdf' })
}

const referTo = (ids: readonly number[]) => ids.map((id) => `${id} 0 R`).join(' ')

function encodingOf(content: PdfPicture['content']): { colors: string; filter: string; bytes: Blob } {
  if ('jpeg' in content) return { colors: '/DeviceRGB', filter: '/DCTDecode', bytes: content.jpeg }
  if ('colors' in content) return { colors: '/DeviceRGB', filter: '/FlateDecode', bytes: content.colors }
  return { colors: indexedColors(content.palette), filter: '/FlateDecode', bytes: content.pixels }
}

function indexedColors(palette: Uint8Array): string {
  const hex = [...palette].map((byte) => byte.toString(16).padStart(2, '0')).join('')
  return `[/Indexed /DeviceRGB ${palette.length / 3 - 1} <${hex}>]`
}

/** A PDF string in UTF-16. */
function textOf(text: string): string {
  const units = Array.from({ length: text.length }, (_, index) => text.charCodeAt(index).toString(16).padStart(4, '0'))
  return `<feff${units.join('')}>`
}
