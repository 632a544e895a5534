import { api } from '@/api'
import { saveBlob } from '@/files/download'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { exportDesktopPdf } from '@/platform/desktopBridge'
import { sanitizeFileName } from './archiveNames'
import { collectLines, cutPageSlices, type PageSlice } from './cuts'
import { packFewColors } from './fewColors'
import { openHiddenFrame, waitForPictures } from './frame'
import { buildExportHtmlDocument } from './page'
import { encodeExportCanvas, paintPreviewSlice } from './paint'
import { buildPdf, type PdfLink, type PdfPicture, pdfArea } from './pdfFile'
import { inlinePreviewPictures } from './pictures'
import type { ReadingNote } from './reading'

interface SinglePdfExportResult {
  ok: boolean
  /** Who has written it, if anybody. */
  mode: 'desktop' | 'web' | 'canceled' | 'error'
  path?: string
  error?: string
}

const scale = { pictures: 2, text: 1.5 }
const jpegQuality = 0.92

/** One note as a PDF: by the desktop application where there is one, else by this page. Takes the note, or its id. */
export async function exportSingleNoteAsPDF(noteOrId: ReadingNote | string): Promise<SinglePdfExportResult> {
  try {
    const note = typeof noteOrId === 'string' ? await api.getNote(noteOrId) : noteOrId
    const html = await buildExportHtmlDocument(note)
    const name = sanitizeFileName(note.title, t('common.untitledNote'))
    const written = await exportDesktopPdf(html, name)
    if (written?.canceled) return { ok: false, mode: 'canceled' }
    if (written?.ok) return { ok: true, mode: 'desktop', path: written.path }
    if (written) console.warn('[exportSingleNoteAsPDF] desktop export failed, fallback to web:', written.error)
    const isSaved = await saveBlob(await renderHtmlToPdf(html), `${name}.pdf`)
    return isSaved ? { ok: true, mode: 'web' } : { ok: false, mode: 'canceled' }
  } catch (error) {
    console.error('导出 PDF 失败:', error)
    return { ok: false, mode: 'error', error: messageOf(error) }
  }
}

/** Each A4 page is painted by itself: one picture of the whole note would be blank beyond what browsers can hold. */
async function renderHtmlToPdf(html: string): Promise<Blob> {
  const frame = await openHiddenFrame(html, { width: 820, height: 100 })
  try {
    const page = frame.contentDocument
    if (!page) throw new Error('IFRAME_NO_DOCUMENT')
    const article = page.querySelector<HTMLElement>('.page')
    if (!article) throw new Error('PAGE_ELEMENT_NOT_FOUND')
    await inlinePreviewPictures(article, [])
    await waitForPictures(article)
    await page.fonts.ready
    // Without the page's lower edge, for which alone a sheet might begin.
    const height = article.scrollHeight - Number.parseFloat(getComputedStyle(article).paddingBottom)
    frame.style.height = `${height + 40}px`
    const width = article.offsetWidth
    const styleText = [...page.querySelectorAll('style')].map(({ textContent }) => textContent).join('\n')
    const sliceHeight = Math.floor((pdfArea.height * width) / pdfArea.width)
    const pages = []
    for (const slice of cutPageSlices(height, sliceHeight, [], collectLines(article))) {
      const times = hasPictures(article, slice) ? scale.pictures : scale.text
      const canvas = await paintPreviewSlice({ article, styleText, background: '#fff', width }, slice, times)
      const { width: across, height: down } = canvas
      pages.push({
        content: await encodePage(canvas),
        width: across,
        height: down,
        links: linksIn(article, slice, times),
      })
      // Phones have little memory for pictures, and no hurry to give it back.
      canvas.width = 0
    }
    return buildPdf(pages, page.title)
  } finally {
    frame.remove()
  }
}

async function encodePage(canvas: HTMLCanvasElement): Promise<PdfPicture['content']> {
  const pixels = canvas.getContext('2d')?.getImageData(0, 0, canvas.width, canvas.height).data
  const packed = pixels && (await packFewColors(pixels))
  return packed || { jpeg: await encodeExportCanvas(canvas, 'image/jpeg', jpegQuality) }
}

/** Only links that lead somewhere from wherever the file is read. A link over two lines has two places. */
function linksIn(article: Element, { offset, height }: PageSlice, times: number): PdfLink[] {
  const page = article.getBoundingClientRect()
  const start = page.top + offset
  return [...article.querySelectorAll<HTMLAnchorElement>('a[href]')].flatMap((link) => {
    const isForAll = /^(?:https?|mailto):/i.test(link.getAttribute('href') ?? '') && URL.canParse(link.href)
    if (!isForAll) return []
    const boxes = [link, ...link.querySelectorAll('img')].flatMap((part) => [...part.getClientRects()])
    return boxes
      .filter(({ top, bottom }) => top >= start - 1 && bottom <= start + height + 1)
      .map(({ left, top, right, bottom }) => ({
        address: link.href,
        left: (left - page.left) * times,
        top: (top - start) * times,
        right: (right - page.left) * times,
        bottom: (bottom - start) * times,
      }))
  })
}

function hasPictures(article: Element, { offset, height }: PageSlice): boolean {
  const start = article.getBoundingClientRect().top + offset
  return [...article.querySelectorAll('img')].some((picture) => {
    const { top, bottom } = picture.getBoundingClientRect()
    return bottom > start && top < start + height
  })
}
