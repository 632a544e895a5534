// The other thread of documentText.ts. Each reader is loaded with the first document of its kind.
import { parentPort } from 'node:worker_threads'

const readers = {
  async docx(bytes) {
    const { default: mammoth } = await import('mammoth')
    const { value } = await mammoth.convertToHtml({ buffer: bytes })
    return value
  },

  async doc(bytes) {
    const { default: WordExtractor } = await import('word-extractor')
    return (await new WordExtractor().extract(bytes)).getBody()
  },

  async pdf(bytes) {
    const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs')
    // pdf.js wants a plain Uint8Array, not a Buffer, so the bytes are copied into one.
    const loading = getDocument({
      data: new Uint8Array(bytes),
      useSystemFonts: true,
      disableFontFace: true,
      isEvalSupported: false,
      verbosity: 0,
    })
    const document = await loading.promise
    const pages = []
    for (let number = 1; number <= document.numPages; number += 1) {
      const page = await document.getPage(number)
      const { items } = await page.getTextContent()
      // Line ends come as a flag beside the text: "a" with `hasEOL`, then "b", give two lines.
      pages.push(items.map(({ str, hasEOL }) => str + (hasEOL ? '\n' : '')).join(''))
      page.cleanup()
    }
    await loading.destroy()
    return pages.join('\n\n')
  },
}

// The handler is asynchronous, so a second job may start while the first waits. Answers can then
// come in another order, and the `id` tells which job each belongs to.
parentPort.on('message', async ({ id, job }) => {
  try {
    parentPort.postMessage({ id, result: await readers[job.kind](Buffer.from(job.bytes)) })
  } catch (error) {
    // Sent as text, since not everything that can be thrown can be cloned between threads.
    parentPort.postMessage({ id, error: String(error?.message ?? error) })
  }
})
