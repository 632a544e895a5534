// The legacy build, since phones often have older browsers.

import { GlobalWorkerOptions, getDocument, type PDFDocumentLoadingTask } from 'pdfjs-dist/legacy/build/pdf.mjs'
import workerUrl from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?url'
import { fetchFile } from '@/api/fetchFile'

/** Character maps (needed for Chinese text), substitutes for standard fonts, and decoders for rare image formats. */
const bundledAssets = import.meta.glob<string>(
  [
    '/node_modules/pdfjs-dist/cmaps/*.bcmap',
    '/node_modules/pdfjs-dist/standard_fonts/*.{pfb,ttf}',
    '/node_modules/pdfjs-dist/wasm/*.wasm',
  ],
  { eager: true, query: '?url&no-inline', import: 'default' },
)

const assetUrlsByName = new Map(Object.entries(bundledAssets).map(([path, url]) => [path.split('/').pop(), url]))

/** Loads the PDF worker into the browser's cache for offline use. */
export const loadPdfWorker = async () => (await fetchFile(workerUrl)).blob()

export function openPdf(data: ArrayBuffer): PDFDocumentLoadingTask {
  GlobalWorkerOptions.workerSrc ||= workerUrl
  return getDocument({
    data,
    isEvalSupported: false,
    useSystemFonts: true,
    useWorkerFetch: false,
    BinaryDataFactory: AssetLoader,
  })
}

class AssetLoader {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    const response = await fetchFile(assetUrlsByName.get(filename) ?? `missing:${filename}`)
    return new Uint8Array(await response.arrayBuffer())
  }
}
