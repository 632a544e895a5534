/*
 * Extracts the text of a PDF as HTML by rebuilding lines from positioned pieces of text. Pieces of
 * about the same height form a line, lines are sorted from top to bottom and their pieces from
 * left to right. Files that are too large, unreadable or without text end in a `PdfImportError`;
 * the size is checked before the file is loaded into memory.
 */
import { escapeHtmlText } from '@/content/escapeHtml'
import { MAX_PDF_SIZE, PDF_NO_TEXT_LAYER_FLAG, PDF_TOO_LARGE_FLAG, PdfImportError } from '../records'

/** Returns the text as HTML paragraphs. Throws a `PdfImportError`. */
export async function readPdfText(file: Blob, name: string): Promise<string> {
  if (file.size > MAX_PDF_SIZE) throw new PdfImportError(name, PDF_TOO_LARGE_FLAG)
  let text: string
  try {
    text = await pdfToParagraphHtml(await file.arrayBuffer())
  } catch (error) {
    console.error('PDF 解析失败:', name, error)
    throw new PdfImportError(name)
  }
  if (!text.trim()) throw new PdfImportError(name, PDF_NO_TEXT_LAYER_FLAG)
  return text
}

interface Line {
  y: number
  items: { x: number; text: string }[]
}

/** One paragraph for each line, and an empty one between pages. */
async function pdfToParagraphHtml(bytes: ArrayBuffer): Promise<string> {
  const { openPdf } = await import('@/files/preview/pdfRenderer')
  const task = openPdf(bytes)
  const paragraphs: string[] = []
  try {
    const pdf = await task.promise
    for (let number = 1; number <= pdf.numPages; number += 1) {
      const { items } = await (await pdf.getPage(number)).getTextContent()
      const lines: Line[] = []
      for (const item of items) {
        if (!('str' in item) || !item.str) continue
        const [x = 0, y = 0] = (item.transform as number[] | undefined)?.slice(4) ?? []
        // Compares with the line's first piece: after one at 700, a piece at 701.5 joins the line,
        // while one at 698 is exactly 2 away and starts another.
        const line = lines.find((known) => Math.abs(known.y - y) < 2) ?? { y, items: [] }
        if (line.items.length === 0) lines.push(line)
        line.items.push({ x, text: item.str })
      }
      // In PDF coordinates y grows upwards, so the largest y is the top line.
      lines.sort((a, b) => b.y - a.y)
      for (const { items: parts } of lines) {
        const text = parts
          .sort((a, b) => a.x - b.x)
          .map(({ text }) => text)
          .join('')
          .trimEnd()
        // biome-ignore lint/suspicious/noControlCharactersInRegex: such lines show nothing
        if (text.replace(/[\u0000-\u001f\u007f\u200b-\u200d\u2060\ufeff]/g, '').trim()) {
          paragraphs.push(`<p>${escapeHtmlText(text)}</p>`)
        }
      }
      // Not added before the first text, so leading blank pages leave no empty paragraphs.
      if (number < pdf.numPages && paragraphs.length > 0) paragraphs.push('<p></p>')
    }
  } finally {
    await task.destroy().catch(() => {}) // the text is complete
  }
  return paragraphs.some((paragraph) => paragraph !== '<p></p>') ? paragraphs.join('\n') : ''
}
