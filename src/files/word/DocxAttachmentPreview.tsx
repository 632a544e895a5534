/*
 * Fetches a Word file, parses it in the browser and shows it as zoomable pages. `useDocx` moves
 * from an empty state to either a document or a failure text, and the preview picks the waiting
 * panel, an error notice or `DocumentView` accordingly. The blob URLs of a document belong to the
 * effect that read it, which revokes them when the URL changes or the component unmounts. The zoom
 * level is saved on each change and read back on mount.
 */
import clsx from 'clsx'
import { FileWarning, RotateCcw, Upload, ZoomIn, ZoomOut } from 'lucide-react'
import { type CSSProperties, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { fetchFile } from '@/api/fetchFile'
import { pickFile } from '@/platform/pickFile'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { MissingFile, PreviewNotice, PreviewWaiting, useIsMissing } from '../preview/PreviewNotice'
import { DocxPages } from './DocxPages'
import { getDocxErrorText } from './docxErrorText'
import { docxAccept } from './docxFile'
import { readDocxToIr } from './readDocx'
import type { WordIr } from './wordIr'
import { loadZoom, maxZoom, minZoom, saveZoom, stepZoom } from './zoom'
import './texts'

interface DocxAttachmentPreviewProps {
  url: string
  filename: string
  heightClass?: string
  /** Uploads an edited version of the file and reports its own errors. Without this, the button is hidden. */
  onReplace?(file: File): Promise<void>
}

/** Pixels per point at 100% zoom. */
const pixelsPerPoint = 96 / 72

/** Shows a Word document as pages. It is parsed in the browser. */
export function DocxAttachmentPreview({
  url,
  filename,
  heightClass = 'min-h-[500px]',
  onReplace,
}: DocxAttachmentPreviewProps) {
  const { t } = useTranslation()
  const { document, failure } = useDocx(url)
  // Compares with undefined because an empty error text is still a failure.
  const isMissing = useIsMissing(url, failure !== undefined)
  // Comes before the general notice, which may be visible until the server has answered.
  if (isMissing) return <MissingFile />
  if (failure !== undefined) {
    return (
      <PreviewNotice icon={<FileWarning />} title={t('word.previewFailed')} file={{ url, filename }}>
        <span className="break-all">{failure}</span>
      </PreviewNotice>
    )
  }
  if (!document) return <PreviewWaiting>{t('word.parsing', { name: filename })}</PreviewWaiting>
  return (
    <div className={clsx('relative overflow-hidden rounded-card border border-line', heightClass)}>
      <DocumentView document={document} />
      {onReplace && <ReplaceButton onReplace={onReplace} />}
    </div>
  )
}

function useDocx(url: string): { document?: WordIr; failure?: string } {
  const [state, setState] = useState<{ document?: WordIr; failure?: string }>({})
  useEffect(() => {
    const controller = new AbortController()
    // Kept outside the state so that the cleanup can reach the document of this very run.
    let document: WordIr | undefined
    const release = () => {
      for (const blobUrl of document?.resources?.blobUrls ?? []) URL.revokeObjectURL(blobUrl)
    }
    // Drops the previous document, whose blob URLs the cleanup has just revoked, and brings back
    // the waiting panel.
    setState({})
    const read = async () => {
      const response = await fetchFile(url, { signal: controller.signal })
      document = await readDocxToIr(new Uint8Array(await response.arrayBuffer()))
      // Parsing doesn't receive the signal and runs on after an abort. The cleanup has then
      // already run without a document to release, so the blob URLs must be revoked here.
      if (controller.signal.aborted) release()
      else setState({ document })
    }
    read().catch((error) => {
      // An abort also rejects the fetch, but that is no failure to show, and the state may already
      // belong to the next URL.
      if (!controller.signal.aborted) setState({ failure: getDocxErrorText(error) })
    })
    return () => {
      controller.abort()
      release()
    }
  }, [url])

  return state
}

function DocumentView({ document }: { document: WordIr }) {
  const { t } = useTranslation()
  // Passed as a function, so the saved zoom is read only for the first render.
  const [zoom, setZoom] = useState(loadZoom)
  const scroller = useRef<HTMLDivElement>(null)
  const changeZoom = (next: number) => {
    saveZoom(next)
    setZoom(next)
  }

  useEffect(() => {
    const element = scroller.current
    const onWheel = (event: WheelEvent) => {
      // Without a modifier key the wheel scrolls as usual. Browsers also report a pinch on a
      // trackpad as a wheel event with `ctrlKey`.
      if (!event.ctrlKey && !event.metaKey) return
      event.preventDefault()
      // The listener is attached once and would keep seeing the zoom of the first render, so the
      // current value has to come from the updater.
      setZoom((before) => {
        const next = stepZoom(before, event.deltaY < 0 ? 'in' : 'out')
        saveZoom(next)
        return next
      })
    }
    // React's wheel listeners are passive and can't prevent the browser from zooming.
    element?.addEventListener('wheel', onWheel, { passive: false })
    return () => element?.removeEventListener('wheel', onWheel)
  }, [])
  // Zooming changes only `--pt` on the scroller: at 150% a point is 96 / 72 * 1.5 = 2 pixels.
  // `DocxPages` receives the same document and doesn't render again. The controls sit outside the
  // scroller, so they neither scroll nor scale with the pages.
  return (
    <>
      <div
        ref={scroller}
        style={{ '--pt': `${pixelsPerPoint * zoom}px` } as CSSProperties}
        className="absolute inset-0 touch-auto overflow-auto bg-line p-4 max-md:p-2"
      >
        <div className="grid w-max min-w-full gap-4">
          <DocxPages document={document} />
        </div>
      </div>
      <div className="ui-panel absolute right-3 bottom-3 flex touch-manipulation items-center gap-0.5 p-1">
        <IconButton
          label={t('word.zoomOut')}
          title={t('word.zoomOutHint')}
          disabled={zoom <= minZoom}
          onClick={() => changeZoom(stepZoom(zoom, 'out'))}
        >
          <ZoomOut />
        </IconButton>
        <Button
          size="sm"
          variant="ghost"
          title={t('word.zoomFull')}
          onClick={() => changeZoom(1)}
          className="min-w-12 justify-center tabular-nums"
        >
          {Math.round(zoom * 100)}%
        </Button>
        <IconButton
          label={t('word.zoomIn')}
          title={t('word.zoomInHint')}
          disabled={zoom >= maxZoom}
          onClick={() => changeZoom(stepZoom(zoom, 'in'))}
        >
          <ZoomIn />
        </IconButton>
        {zoom !== 1 && (
          <IconButton label={t('word.zoomReset')} onClick={() => changeZoom(1)}>
            <RotateCcw />
          </IconButton>
        )}
      </div>
    </>
  )
}

function ReplaceButton({ onReplace }: { onReplace(file: File): Promise<void> }) {
  const { t } = useTranslation()
  const [isUploading, setUploading] = useState(false)
  const replace = async () => {
    const file = await pickFile(docxAccept)
    // The user chose no file, so the button never becomes busy.
    if (!file) return
    setUploading(true)
    try {
      await onReplace(file)
    } catch (error) {
      // Catching the error lets the code go on to end the busy state, so the button can be used
      // again.
      console.error('Replace docx failed:', error)
    }
    setUploading(false)
  }
  return (
    <Button
      size="sm"
      variant="outline"
      icon={<Upload />}
      busy={isUploading}
      title={t('word.uploadVersionHint')}
      onClick={replace}
      className="absolute top-3 right-3 bg-elevated-solid!"
    >
      {t(isUploading ? 'word.uploading' : 'word.uploadVersion')}
    </Button>
  )
}
