// The worker thread of documentText.ts. Each reader is loaded with the first document of its kind.
import { readFile } from 'node:fs/promises'
import { parentPort } from 'node:worker_threads'
import { tsImport } from 'tsx/esm/api'

/**
 * Needed for documents of any kind, so they are loaded before the first job. Node can't be relied
 * on to load TypeScript in this plain module, hence `tsImport`.
 */
const [{ paragraphs, readPlain }, { inflatesBeyondLimit }] = await Promise.all([
  tsImport('./plainDocuments.ts', import.meta.url),
  tsImport('./unpackedDocuments.ts', import.meta.url),
])

const readers = {
  async docx(bytes) {
    const [{ default: mammoth }, { default: archives }, { JSDOM }, { markListNumbers, restoreListNumbers }] =
      await Promise.all([
        import('mammoth'),
        import('mammoth/lib/zipfile.js'),
        import('jsdom'),
        tsImport('../../src/files/wordImport/listNumbers.ts', import.meta.url),
      ])
    // Mammoth's own archive module, because the opened archive is changed in memory and then
    // handed to `convertToHtml` in place of a path.
    const file = await archives.openArrayBuffer(bytes)
    // A document without lists or styles may lack these parts, and then counts as having empty
    // ones.
    const textOf = (path) => (file.exists(path) ? file.read(path, 'utf-8') : '')
    const [document, numbering, styles] = await Promise.all(
      ['document', 'numbering', 'styles'].map((part) => textOf(`word/${part}.xml`)),
    )
    // Documents with another encoding or namespace prefix are converted without their list numbers.
    if (document.includes('<w:body')) file.write('word/document.xml', markListNumbers(document, numbering, styles))
    const { value } = await mammoth.convertToHtml({ file })
    // The second half of `markListNumbers`: the marks went through the conversion, and have to be
    // resolved in the HTML before it leaves the worker.
    const { body } = new JSDOM(value).window.document
    restoreListNumbers(body)
    return body.innerHTML
  },

  async doc(bytes) {
    const { default: WordExtractor } = await import('word-extractor')
    return paragraphs((await new WordExtractor().extract(bytes)).getBody())
  },

  async pdf(bytes) {
    const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs')
    // pdf.js refuses a Node `Buffer`, so the bytes are copied to a plain `Uint8Array`.
    const loading = getDocument({
      data: new Uint8Array(bytes),
      useSystemFonts: true,
      disableFontFace: true,
      isEvalSupported: false,
      verbosity: 0,
    })
    const document = await loading.promise
    const pages = []
    // pdf.js counts pages from 1. Each page is cleaned up once its text is taken, which limits the
    // memory that long documents need.
    for (let number = 1; number <= document.numPages; number += 1) {
      const page = await document.getPage(number)
      const { items } = await page.getTextContent()
      pages.push(items.map(({ str, hasEOL }) => str + (hasEOL ? '\n' : '')).join(''))
      page.cleanup()
    }
    await loading.destroy()
    return paragraphs(pages.join('\n\n'))
  },
}

// The size check has to come before any reader unpacks the bytes. `readPlain` goes first; only
// null or undefined leads on to `readers`, so an empty text file still gives an empty result. The
// `id` goes back with the answer to match it to its job.
parentPort.on('message', async ({ id, job }) => {
  try {
    const bytes = await readFile(job.path)
    if (await inflatesBeyondLimit(job.kind, bytes)) throw new Error('This document unpacks to too much.')
    parentPort.postMessage({ id, result: readPlain(job.kind, bytes) ?? (await readers[job.kind](bytes)) })
  } catch (error) {
    parentPort.postMessage({ id, error: String(error?.message ?? error) })
  }
})
// Sent last, when the shared modules are loaded and the listener is in place.
parentPort.postMessage({ ready: true })
