/*
 * Downloads a PDF, opens it with PDF.js and draws one page at a time on a canvas. The first effect
 * turns `url` into `pdf`, the second draws whenever `pdf` or `page` changes, and each cancels its
 * own work on cleanup. An error in either sets `failure`, which replaces the viewer with a notice,
 * or with the one for a missing file if that applies. The page number and the failure are not
 * reset for a new `url`, so the caller has to remount the component with a key.
 */
import clsx from 'clsx'
import { ChevronLeft, ChevronRight, FileX } from 'lucide-react'
import type { PDFDocumentProxy } from 'pdfjs-dist'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { fetchFile } from '@/api/fetchFile'
import { IconButton } from '@/ui/IconButton'
import { Spinner } from '@/ui/Spinner'
import { withInlineParam } from '../links'
import { MissingFile, PreviewNotice, type PreviewProps, PreviewWaiting, useIsMissing } from './PreviewNotice'
import '../texts'

type Failure = 'files.pdfFailed' | 'files.pdfPageFailed'

/**
 * Size on screen relative to the page's own units: a page 600 units wide becomes 750 CSS pixels.
 */
const pageScale = 1.25
/**
 * Limits the size of the canvas bitmap: a screen with a ratio of 3 is drawn at 2.
 */
const maxPixelRatio = 2

export function AttachmentPdfPreview(file: PreviewProps) {
  const { url, filename, heightClass = 'min-h-[60dvh]' } = file
  const { t } = useTranslation()
  const canvas = useRef<HTMLCanvasElement>(null)
  const [pdf, setPdf] = useState<PDFDocumentProxy | null>(null)
  const [page, setPage] = useState(1)
  // Starts as true, so the page buttons are disabled until the first page is drawn.
  const [isRendering, setRendering] = useState(true)
  const [failure, setFailure] = useState<Failure | null>(null)
  const isMissing = useIsMissing(url, failure !== null)

  useEffect(() => {
    const controller = new AbortController()
    // Replaced once there is a loading task; before that, cleanup has nothing to destroy.
    let close = () => {}
    const open = async () => {
      const response = await fetchFile(withInlineParam(url), { signal: controller.signal })
      // The viewer code is imported while the body is still being read. Only the type is imported
      // at the top, so PDF.js is not loaded until a PDF is opened.
      const [data, { openPdf }] = await Promise.all([response.arrayBuffer(), import('./pdfRenderer')])
      if (controller.signal.aborted) return
      const task = openPdf(data)
      // Set before waiting for the document, so that leaving while it is being parsed also
      // destroys the task.
      close = () => void task.destroy()
      const opened = await task.promise
      if (!controller.signal.aborted) setPdf(opened)
    }
    open().catch((error) => {
      // Leaving the preview aborts the request, and the resulting rejection is not a failure to
      // show.
      if (controller.signal.aborted) return
      console.error('[AttachmentPdfPreview] load failed:', error)
      setFailure('files.pdfFailed')
    })
    return () => {
      controller.abort()
      close()
    }
  }, [url])

  useEffect(() => {
    if (!pdf) return
    let cancel = () => {}
    let isCurrent = true
    setRendering(true)
    const renderPage = async () => {
      const pdfPage = await pdf.getPage(page)
      const canvasElement = canvas.current
      // `getPage` can't be cancelled, so the user may have turned the page or left by now.
      if (!isCurrent || !canvasElement) return
      const viewport = pdfPage.getViewport({ scale: pageScale })
      const density = Math.min(window.devicePixelRatio || 1, maxPixelRatio)
      // The bitmap has more pixels than the canvas takes up on screen. A viewport 750.4 wide at
      // density 2 gives a bitmap of 1501 pixels shown 751 CSS pixels wide.
      canvasElement.width = Math.ceil(viewport.width * density)
      canvasElement.height = Math.ceil(viewport.height * density)
      canvasElement.style.width = `${Math.ceil(viewport.width)}px`
      // Scales the drawing up to the larger bitmap; without it the page would fill only a part of
      // the canvas.
      const transform = density === 1 ? undefined : [density, 0, 0, density, 0, 0]
      const task = pdfPage.render({ canvas: canvasElement, viewport, transform })
      cancel = () => task.cancel()
      await task.promise
      if (isCurrent) setRendering(false)
    }
    renderPage().catch((error) => {
      if (!isCurrent) return
      console.error('[AttachmentPdfPreview] render failed:', error)
      setFailure('files.pdfPageFailed')
    })
    return () => {
      // Cancelling rejects the render promise, and this flag makes the catch above ignore it. The
      // cancellation matters because PDF.js doesn't allow two renderings on one canvas at the same
      // time.
      isCurrent = false
      cancel()
    }
  }, [pdf, page])

  if (isMissing) return <MissingFile />
  if (failure) return <PreviewNotice icon={<FileX />} title={t(failure)} file={file} />
  // The canvas is mounted only once `pdf` is set. The drawing effect runs after that commit, so it
  // finds the canvas.
  if (!pdf) return <PreviewWaiting>{t('files.loadingPdf')}</PreviewWaiting>
  return (
    <section
      aria-label={filename || t('files.pdfName')}
      className={clsx('flex flex-col overflow-hidden rounded-card border border-line bg-surface', heightClass)}
    >
      <div className="flex h-9 shrink-0 items-center justify-center gap-1 border-line border-b text-sm tabular-nums">
        <IconButton label={t('files.previous')} disabled={isRendering || page <= 1} onClick={() => setPage(page - 1)}>
          <ChevronLeft />
        </IconButton>
        {page} / {pdf.numPages}
        <IconButton
          label={t('files.next')}
          disabled={isRendering || page >= pdf.numPages}
          onClick={() => setPage(page + 1)}
        >
          <ChevronRight />
        </IconButton>
      </div>
      <div className="relative flex-1 overflow-auto p-3">
        <canvas ref={canvas} className="mx-auto h-auto max-w-full bg-white shadow-sm" />
        {isRendering && (
          <span className="absolute inset-0 grid place-items-center text-tertiary">
            <Spinner className="size-5" />
          </span>
        )}
      </div>
    </section>
  )
}
