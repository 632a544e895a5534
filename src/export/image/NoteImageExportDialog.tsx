/*
 * Lets the user choose how one note becomes an image, runs the export and then shows where the
 * result went. The request supplies the note and the starting choices, which become state, and
 * `exportImage` hands them to `renderNoteImageFiles`. While `result` is null, the dialog shows the
 * form; once either export has set it, the same dialog shows `ResultView` instead. The requester
 * waits for an answer, which `settle` gives after an export or at the latest when the dialog
 * closes.
 */
import { Download, FileText, FolderOpen, Image as ImageIcon, Images, Share2 } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '@/lib/errors'
import type { TransferProgress } from '@/lib/transferProgress'
import { copyTextToClipboard } from '@/platform/clipboard'
import { openAndroidUri } from '@/platform/mediaStore'
import { hasMediaStore, isNativeApp } from '@/platform/nativeApp'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { ChoiceCards } from '@/ui/ChoiceCards'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine } from '@/ui/Field'
import { ProgressBar } from '@/ui/ProgressBar'
import { Spinner } from '@/ui/Spinner'
import { exportSingleNoteAsPDF } from '../pdf'
import { defaultDestination, type NoteImageExportResult, renderNoteImageFiles } from './render'
import { type NoteImageExportOptions, type NoteImageExportRequest, settleNoteImageExportRequest } from './request'
import '../texts'

export interface NoteImageExportDialogProps {
  request: NoteImageExportRequest
  onClose(): void
}

/**
 * Images and PDF are both reduced to this shape, so `ResultView` needn't know which was made.
 * `count` stands in for the list of files. The PDF export sets no `openUri`, so its result has no
 * button for opening.
 */
type Result = Pick<NoteImageExportResult, 'warnings' | 'failedResources' | 'displayPath' | 'openUri' | 'openType'> & {
  count: number
}

/**
 * Needs a new instance for each request: the options are read only as initial state, so a changed
 * `request` prop would reset neither the choices nor an old result. The host ensures this with
 * `key`.
 */
export function NoteImageExportDialog({ request, onClose }: NoteImageExportDialogProps) {
  const { t } = useTranslation()
  const { requestId, note, options } = request
  const [format, setFormat] = useState(options.format ?? 'png')
  const [destination, setDestination] = useState(options.destination ?? defaultDestination())
  const [layout, setLayout] = useState(options.layout ?? 'auto')
  const [theme, setTheme] = useState(options.theme ?? 'current')
  // A whole percentage for the slider, while the request and the renderer use a fraction: 0.9
  // becomes 90 here and 90 / 100 on export. Rounding is needed because 0.29 * 100, for example,
  // gives 28.999999999999996.
  const [qualityPercent, setQualityPercent] = useState(Math.round((options.quality ?? 0.9) * 100))
  const [isBusy, setBusy] = useState(false)
  const [progress, setProgress] = useState<TransferProgress | null>(null)
  const [result, setResult] = useState<Result | null>(null)
  const [error, setError] = useState('')
  const title = note.title || t('common.untitledNote')

  // Only the first call for a request counts, so closing the dialog after a successful export
  // doesn't change the answer that the requester already has.
  const settle = (isDone: boolean) => settleNoteImageExportRequest(requestId, isDone)
  const close = () => {
    // Closing during an export would answer the requester with false although the export is still
    // running.
    if (isBusy) return
    // From the form this reports false, which also happens after "export again" has cleared the
    // result. The success reported earlier still stands then.
    settle(result !== null)
    onClose()
  }

  const exportImage = async () => {
    setBusy(true)
    setError('')
    // Fills the time until the renderer first calls `onProgress`; 0 of 1 shows an empty bar.
    setProgress({ phase: 'prepare', current: 0, total: 1, message: t('noteImage.preparing') })
    const choices: NoteImageExportOptions = { format, destination, layout, theme, quality: qualityPercent / 100 }
    // The form has no control for `pixelRatio`, so the value of the request is passed on
    // unchanged.
    const { pixelRatio } = options
    const exported = await renderNoteImageFiles(note, { ...choices, pixelRatio, onProgress: setProgress })
    setBusy(false)
    setProgress(null)
    // Comes before `settle`, so that the request stays open: the form keeps its choices, the user
    // can try again, and the requester waits until an export or closing brings an answer.
    if (exported.canceled) {
      toast.info(t('noteImage.canceled'))
      return
    }
    settle(exported.ok)
    // Setting the result replaces the form. A failure leaves the form in place with the choices
    // intact and the reason below it.
    if (exported.ok) setResult({ ...exported, count: exported.files.length })
    else setError(exported.error || t('noteImage.unknownError'))
  }

  // Takes nothing from the form but the note, so format, theme and the other choices have no
  // effect here. A failure appears as a toast and a cancelled export returns silently to the form;
  // neither settles the request, so another attempt can still answer it.
  const exportPdf = async () => {
    setBusy(true)
    // Both lists can be absent here, but `ResultView` reads their lengths, hence the empty
    // defaults.
    const { ok, mode, path, error: reason, failedResources = [], warnings = [] } = await exportSingleNoteAsPDF(note)
    setBusy(false)
    if (ok) {
      settle(true)
      // `path` counts only in `desktop` mode, with a general text if it is empty. After success in
      // another mode, the text for downloads is shown.
      const displayPath = mode === 'desktop' ? path || t('noteImage.pdfSaved') : t('noteImage.downloads')
      setResult({ warnings, failedResources, displayPath, count: 1 })
    } else if (mode !== 'canceled') toast.error(reason || t('noteImage.failed'))
  }

  const copyPath = async () => {
    // The button for this appears only with a `displayPath`, so the empty fallback above merely
    // covers the type, in which `result` can be null.
    if (await copyTextToClipboard(result?.displayPath ?? '')) toast.success(t('noteImage.copyPath'))
    else toast.error(t('noteImage.copyFailed'))
  }

  // Gets the result as an argument, where it can't be null. A failure to open becomes a toast, so
  // the result stays on screen and its other buttons remain usable.
  const openResult = async ({ openUri = '', openType }: Result) => {
    try {
      await openAndroidUri(openUri, openType)
    } catch (error) {
      toast.error(messageOf(error))
    }
  }

  // Shared by the form and the result, so both close by the same rules. `open` stays true because
  // the dialog disappears only when `onClose` makes the host stop rendering it.
  const dialogProps = {
    open: true,
    onOpenChange: close,
    dismissible: !isBusy,
    icon: <ImageIcon />,
    closeLabel: t('common.close'),
  }
  if (result) {
    return (
      <Dialog
        {...dialogProps}
        title={t('noteImage.resultTitle')}
        description={<span className="block truncate">{title}</span>}
        footer={
          <>
            {result.displayPath && (
              <Button variant="ghost" onClick={() => void copyPath()}>
                {t('noteImage.copyPath')}
              </Button>
            )}
            {result.openUri && (
              <Button variant="outline" onClick={() => void openResult(result)}>
                {t('noteImage.open')}
              </Button>
            )}
            <Button variant="outline" onClick={() => setResult(null)}>
              {t('noteImage.exportAgain')}
            </Button>
            <Button onClick={close}>{t('common.close')}</Button>
          </>
        }
      >
        <ResultView result={result} />
      </Dialog>
    )
  }

  const isPhone = hasMediaStore()
  // A native app without a media store gets no card for sharing, even if its web view has
  // `navigator.share`.
  const canShare = isPhone || (typeof navigator.share === 'function' && !isNativeApp())
  const phoneOnly = [
    { value: 'gallery', icon: <Images />, disabled: format === 'svg' },
    { value: 'files', icon: <FolderOpen /> },
  ] as const
  // With a media store the cards are gallery, files and share. A browser that can share offers
  // share and download, and elsewhere download is the only card. Each value also selects its
  // texts: `share` leads to `noteImage.share` and `noteImage.shareHint`, so a new value needs
  // both.
  const destinations = [
    ...(isPhone ? phoneOnly : []),
    ...(canShare ? [{ value: 'share', icon: <Share2 /> } as const] : []),
    ...(isPhone ? [] : [{ value: 'download', icon: <Download /> } as const]),
  ].map((card) => ({ ...card, label: t(`noteImage.${card.value}`), hint: t(`noteImage.${card.value}Hint`) }))
  return (
    <Dialog
      {...dialogProps}
      title={t('noteImage.title')}
      description={
        <>
          {t('noteImage.subtitle')}
          <span className="mt-1 block truncate font-medium text-secondary">{title}</span>
        </>
      }
      footer={
        <DialogActions onCancel={close} busy={isBusy} icon={<Download />} onClick={() => void exportImage()}>
          {t('noteImage.export')}
        </DialogActions>
      }
    >
      <fieldset disabled={isBusy} className="space-y-4">
        <ChoiceCards
          label={t('noteImage.format')}
          value={format}
          onChange={(next) => {
            setFormat(next)
            // Disabling the gallery card doesn't deselect it, so a gallery chosen before the
            // switch to SVG has to be replaced here. `files` is offered wherever the gallery card
            // is.
            if (next === 'svg' && destination === 'gallery') setDestination('files')
          }}
          cards={[
            { value: 'png', label: t('noteImage.png'), hint: t('noteImage.pngHint') },
            { value: 'jpg', label: t('noteImage.jpg'), hint: t('noteImage.jpgHint') },
            { value: 'svg', label: t('noteImage.svg'), hint: t('noteImage.svgHint') },
          ]}
        />
        {format === 'jpg' && (
          <label className="block">
            <span className="flex justify-between pb-1.5 font-medium text-sm">
              {t('noteImage.quality')}
              <span className="text-tertiary tabular-nums">{qualityPercent}%</span>
            </span>
            <input
              type="range"
              min={55}
              max={98}
              value={qualityPercent}
              onChange={(event) => setQualityPercent(Number(event.target.value))}
              className="w-full accent-accent"
            />
          </label>
        )}
        <ChoiceCards
          label={t('noteImage.destination')}
          value={destination}
          onChange={setDestination}
          cards={destinations}
        />
        {format !== 'svg' && (
          <ChoiceCards
            label={t('noteImage.layout')}
            value={layout}
            onChange={setLayout}
            cards={[
              { value: 'auto', label: t('noteImage.auto'), hint: t('noteImage.autoHint') },
              { value: 'long', label: t('noteImage.long'), hint: t('noteImage.longHint') },
              { value: 'pages', label: t('noteImage.pages'), hint: t('noteImage.pagesHint') },
            ]}
          />
        )}
        <ChoiceCards
          label={t('noteImage.theme')}
          value={theme}
          onChange={setTheme}
          cards={[
            { value: 'current', label: t('noteImage.current') },
            { value: 'light', label: t('noteImage.light') },
            { value: 'dark', label: t('noteImage.dark') },
          ]}
        />
        <button
          type="button"
          disabled={isBusy}
          onClick={() => void exportPdf()}
          className="flex w-full items-center gap-3 rounded-card border border-line px-3.5 py-2.5 text-left hover:bg-hover disabled:opacity-50"
        >
          <FileText className="size-4 shrink-0 text-tertiary" />
          <span>
            <span className="block font-medium">{t('noteImage.pdf')}</span>
            <span className="block text-sm text-tertiary">{t('noteImage.pdfHint')}</span>
          </span>
        </button>
      </fieldset>
      {progress && <ProgressLine progress={progress} />}
      {error && (
        <ErrorLine
          text={
            <>
              <strong className="block">{t('noteImage.failed')}</strong>
              {error}
            </>
          }
          className="mt-4"
        />
      )}
    </Dialog>
  )
}

/**
 * The status role lets screen readers announce new messages without moving the focus.
 */
function ProgressLine({ progress: { current, total, message } }: { progress: TransferProgress }) {
  return (
    <div role="status" className="mt-4">
      <p className="flex items-center gap-2 text-sm text-tertiary">
        <Spinner className="size-3.5" />
        {message}
      </p>
      <ProgressBar label={message} value={current} max={total} className="mt-1.5" />
    </div>
  )
}

function ResultView({ result }: { result: Result }) {
  const { t } = useTranslation()
  const { count, displayPath, warnings, failedResources } = result
  // Shows at least one page, even if the export listed no files. Without a path, as can happen
  // after sharing, the text says that the system has taken over.
  const properties = [
    [t('noteImage.pagesCount'), String(Math.max(1, count))],
    [t('noteImage.savedAt'), displayPath || t('noteImage.handedToSystem')],
  ]
  return (
    <div className="space-y-4">
      <dl className="space-y-1.5">
        {properties.map(([label, value]) => (
          <div key={label} className="flex gap-3">
            <dt className="w-20 shrink-0 text-tertiary">{label}</dt>
            <dd className="min-w-0 break-words">{value}</dd>
          </div>
        ))}
      </dl>
      {(warnings.length > 0 || failedResources.length > 0) && (
        <section className="rounded-card bg-surface px-3.5 py-2.5">
          <h3 className="font-medium">{t('noteImage.warnings')}</h3>
          <ul className="text-sm text-secondary">
            {warnings.map((warning) => (
              <li key={warning}>{`• ${warning}`}</li>
            ))}
          </ul>
          {failedResources.length > 0 && (
            <details className="pt-1 text-sm">
              <summary className="cursor-pointer">{`${t('noteImage.failedAssets')}（${failedResources.length}）`}</summary>
              <ul className="space-y-1 pt-1">
                {failedResources.map(({ src, reason }, index) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
                  <li key={index} className="break-all">
                    {src}
                    <span className="block text-tertiary">{reason}</span>
                  </li>
                ))}
              </ul>
            </details>
          )}
        </section>
      )}
    </div>
  )
}
