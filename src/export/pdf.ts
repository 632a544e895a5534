/*
 * Turns one note into a PDF and reports how that went. The note becomes a standalone HTML page,
 * which goes to the desktop bridge first; if that gives no result or fails, the page is laid out
 * in a hidden frame, cut into slices, painted on canvases and handed to `buildPdf` as images with
 * link areas. The arrays for failures and warnings are filled along the way and returned with a
 * successful result. Positions within a slice are in CSS pixels until they are multiplied by the
 * scale factor.
 */
import { api } from '@/api'
import { saveBlob } from '@/files/download'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { exportDesktopPdf } from '@/platform/desktopBridge'
import { sanitizeFileName } from './archiveNames'
import { compressRgb, compressTextImage, isGraphic } from './compressImage'
import { openHiddenFrame, waitForFonts, waitForPictures } from './frame'
import { collectUnbrokenRanges, cutPageSlices, type PageSlice } from './pageSlices'
import { encodeExportCanvas, paintPreviewSlice } from './paint'
import { buildPdf, type PdfLink, type PdfPage, type PdfPicture, pdfArea } from './pdfFile'
import { type FailedResource, inlinePreviewPictures } from './pictures'
import type { PrintableNote } from './printableNote'
import { buildExportHtmlDocument } from './printPage'
import { findShrunkParts } from './wideParts'

/**
 * `path` is set only by the desktop export, `error` only with mode `error`. Canceling gives `ok:
 * false` without an error text.
 */
interface SinglePdfExportResult {
  ok: boolean
  /** Whether the desktop application or the browser has created the file. */
  mode: 'desktop' | 'web' | 'canceled' | 'error'
  path?: string
  error?: string
  /** Images that were replaced by a placeholder. */
  failedResources?: FailedResource[]
  warnings?: string[]
}

/**
 * A page of 760 CSS pixels becomes 1520 pixels wide with factor 2 and 1140 with 1.5. Both print at
 * the same size, since `buildPdf` scales by the width of the canvas.
 */
const scale = { fine: 2, text: 1.5 } // canvas pixels per CSS pixel
const jpegQuality = 0.92

/** Exports a note as PDF: by the desktop application if available, otherwise in the browser. */
export async function exportSingleNoteAsPDF(noteOrId: PrintableNote | string): Promise<SinglePdfExportResult> {
  try {
    const note = typeof noteOrId === 'string' ? await api.getNote(noteOrId) : noteOrId
    const failedResources: FailedResource[] = []
    const warnings: string[] = []
    const html = await buildExportHtmlDocument(note, failedResources, warnings)
    const name = sanitizeFileName(note.title, t('common.untitledNote'))
    const saved = await exportDesktopPdf(html, name)
    // Without a result from the desktop, none of these branches applies and the browser takes
    // over. Cancellation has to return here, or the browser would still export the file.
    if (saved?.canceled) return { ok: false, mode: 'canceled' }
    if (saved?.ok) return { ok: true, mode: 'desktop', path: saved.path, failedResources, warnings }
    if (saved) console.warn('[exportSingleNoteAsPDF] desktop export failed, fallback to web:', saved.error)
    const isSaved = await saveBlob(await renderHtmlToPdf(html, failedResources), `${name}.pdf`)
    return isSaved ? { ok: true, mode: 'web', failedResources, warnings } : { ok: false, mode: 'canceled' }
  } catch (error) {
    console.error('导出 PDF 失败:', error)
    return { ok: false, mode: 'error', error: messageOf(error) }
  }
}

/** Embedded images that the browser can't decode. SVG images may have no size, so they aren't checked. */
function findBrokenPictures(article: HTMLElement): FailedResource[] {
  return [...article.querySelectorAll('img')]
    .filter(({ src, naturalWidth }) => naturalWidth === 0 && /^data:(?!image\/svg)/i.test(src))
    .map(({ alt, src }) => ({ src: alt || src.slice(0, src.indexOf(',')), reason: 'image decode failed' }))
}

/** Paints each A4 page separately, since the size of a canvas is limited. */
async function renderHtmlToPdf(html: string, failures: FailedResource[]): Promise<Blob> {
  const frame = await openHiddenFrame(html, { width: 820, height: 100 })
  try {
    const page = frame.contentDocument
    if (!page) throw new Error('IFRAME_NO_DOCUMENT')
    const article = page.querySelector<HTMLElement>('.page')
    if (!article) throw new Error('PAGE_ELEMENT_NOT_FOUND')
    // The order matters: embedding changes the sources, the decode check needs loaded pictures,
    // and both pictures and fonts affect the height measured below. `failures` already holds those
    // from rendering the note, which aren't requested again.
    await inlinePreviewPictures(article, failures)
    await waitForPictures(article)
    failures.push(...findBrokenPictures(article))
    await waitForFonts(article)
    // Excludes the bottom padding, which could otherwise cause an empty last page.
    const height = article.scrollHeight - Number.parseFloat(getComputedStyle(article).paddingBottom)
    frame.style.height = `${height + 40}px`
    const width = article.offsetWidth
    const styleText = [...page.querySelectorAll('style')].map(({ textContent }) => textContent).join('\n')
    // Gives a slice the proportions of the printable area: a width of 760 pixels and an area of
    // 190 x 277 mm give 277 * 760 / 190 = 1108 pixels.
    const sliceHeight = Math.floor((pdfArea.height * width) / pdfArea.width)
    const pages: PdfPage[] = []
    for (const slice of cutPageSlices(height, sliceHeight, [], collectUnbrokenRanges(article))) {
      const boxes = findBoxes(article, article.querySelectorAll('img'), slice)
      // A single picture or shrunk part in the slice raises the scale of its whole page.
      const needsFineScale = boxes.length > 0 || findBoxes(article, findShrunkParts(article), slice).length > 0
      const factor = needsFineScale ? scale.fine : scale.text
      const canvas = await paintPreviewSlice({ article, styleText, background: '#fff', width }, slice, factor)
      const pictures = await encodePage(canvas, boxes, factor)
      // Link positions use the same factor as the canvas, because `buildPdf` expects both in
      // pixels of the page.
      pages.push({ width: canvas.width, pictures, links: findLinks(article, slice, factor) })
      // Frees the memory of the canvas at once, which matters on phones.
      canvas.width = 0
    }
    return buildPdf(pages, page.title)
  } finally {
    // Runs after errors too, so a failed export leaves no hidden frame behind.
    frame.remove()
  }
}

/** Cuts images out of the page and stores them separately: photos as JPEG, drawings and text without loss. */
async function encodePage(canvas: HTMLCanvasElement, boxes: readonly Box[], factor: number): Promise<PdfPicture[]> {
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (!context) throw new Error('SLICE_CANVAS_CTX_NULL')
  const pictures: PdfPicture[] = []
  for (const box of boxes) {
    // Rounds outwards and adds one pixel, so that soft edges are cut out too. With factor 2, a box
    // from 56 to 156.25 gets left 111 and a right edge of 314, so a width of 203. A picture that
    // began on an earlier slice has a negative top, which becomes 0.
    const [left, top] = [Math.max(0, Math.floor(box.left * factor) - 1), Math.max(0, Math.floor(box.top * factor) - 1)]
    const width = Math.min(canvas.width, Math.ceil(box.right * factor) + 1) - left
    const height = Math.min(canvas.height, Math.ceil(box.bottom * factor) + 1) - top
    if (width <= 0 || height <= 0) continue
    const pixels = context.getImageData(left, top, width, height)
    const content = isGraphic(pixels.data) ? await compressRgb(pixels.data) : { jpeg: await encodePhoto(pixels) }
    pictures.push({ content, left, top, width, height })
  }
  // Needs a loop of its own: filling areas while pictures are still being read would damage those
  // that overlap. Each area takes the color of its top left pixel, and such a flat area compresses
  // well.
  for (const { left, top, width, height } of pictures) {
    const [red, green, blue] = context.getImageData(left, top, 1, 1).data
    context.fillStyle = `rgb(${red} ${green} ${blue})`
    context.fillRect(left, top, width, height)
  }
  const { width, height } = canvas
  const text = await compressTextImage(context.getImageData(0, 0, width, height).data)
  // The page comes first, because images are drawn in this order and the cutouts must cover their
  // filled areas.
  return [{ content: text, left: 0, top: 0, width, height }, ...pictures]
}

/**
 * Copies the pixels to a canvas of their size, since `encodeExportCanvas` takes a canvas.
 */
function encodePhoto(pixels: ImageData): Promise<Blob> {
  const canvas = document.createElement('canvas')
  canvas.width = pixels.width
  canvas.height = pixels.height
  canvas.getContext('2d')?.putImageData(pixels, 0, 0)
  return encodeExportCanvas(canvas, 'image/jpeg', jpegQuality)
}

/** Web and mail links of the slice, with their positions. A link on two lines has two. */
function findLinks(article: Element, { offset, height }: PageSlice, factor: number): PdfLink[] {
  const page = article.getBoundingClientRect()
  const start = page.top + offset
  return [...article.querySelectorAll<HTMLAnchorElement>('a[href]')].flatMap((link) => {
    // Tests the `href` as written, so relative addresses and `note:` links are left out. The PDF
    // gets the resolved `link.href`.
    const isWebOrMailLink = /^(?:https?|mailto):/i.test(link.getAttribute('href') ?? '') && URL.canParse(link.href)
    if (!isWebOrMailLink) return []
    // The boxes of an inline link are only as high as its text, so pictures inside it add their
    // own.
    const boxes = [link, ...link.querySelectorAll('img')].flatMap((part) => [...part.getClientRects()])
    return boxes
      .filter(({ top, bottom }) => top >= start - 1 && bottom <= start + height + 1)
      .map(({ left, top, right, bottom }) => ({
        url: link.href,
        left: (left - page.left) * factor,
        top: (top - start) * factor,
        right: (right - page.left) * factor,
        bottom: (bottom - start) * factor,
      }))
  })
}

type Box = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>

/**
 * Boxes of the elements that overlap the slice, relative to its top left corner. An element across
 * a cut is found twice: with slices of 1108 pixels, one from 1000 to 1200 reaches beyond the first
 * slice, and has top -108 and bottom 92 in the second. `encodePage` limits such boxes to the
 * canvas.
 */
function findBoxes(article: Element, elements: Iterable<Element>, { offset, height }: PageSlice): Box[] {
  const page = article.getBoundingClientRect()
  const start = page.top + offset
  return [...elements]
    .map((element) => element.getBoundingClientRect())
    .filter(({ top, bottom }) => bottom > start && top < start + height)
    .map(({ left, top, right, bottom }) => ({
      left: left - page.left,
      top: top - start,
      right: right - page.left,
      bottom: bottom - start,
    }))
}
