// The older build: phones rarely have the newest browser.

import { GlobalWorkerOptions, getDocument, type PDFDocumentLoadingTask } from 'pdfjs-dist/legacy/build/pdf.mjs'
import workerUrl from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?url'
import { fetchFile } from '@/api/fetchFile'

/** Character maps, without which Chinese files stay blank, stand-ins for common fonts, and decoders of rare pictures. */
const helpers = import.meta.glob<string>(
  [
    '/node_modules/pdfjs-dist/cmaps/*.bcmap',
    '/node_modules/pdfjs-dist/standard_fonts/*.{pfb,ttf}',
    '/node_modules/pdfjs-dist/wasm/*.wasm',
  ],
  { eager: true, query: '?url&no-inline', import: 'default' },
)

const helperUrls = new Map(Object.entries(helpers).map(([path, url]) => [path.split('/').pop(), url]))

/** Into the browser's own store, where the first document finds it. */
export const loadPdfWorker = async () => (await fetchFile(workerUrl)).blob()

export function openPdf(data: ArrayBuffer): PDFDocumentLoadingTask {
  GlobalWorkerOptions.workerSrc ||= workerUrl
  return getDocument({
    data,
    isEvalSupported: false,
    useSystemFonts: true,
    useWorkerFetch: false,
    BinaryDataFactory: PackedHelpers,
  })
}

class PackedHelpers {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    const response = await fetchFile(helperUrls.get(filename) ?? `missing:${filename}`)
    return new Uint8Array(await response.arrayBuffer())
  }
}
