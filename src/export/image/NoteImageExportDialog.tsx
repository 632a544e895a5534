import clsx from 'clsx'
import { Download, FileText, FolderOpen, Image as ImageIcon, Images, Share2 } from 'lucide-react'
import { type ReactNode, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import '../texts'
import { inlineText, useInlineTexts } from '@/i18n/inlineTexts'
import type { TransferProgress } from '@/lib/transferProgress'
import { copyTextToClipboard } from '@/platform/clipboard'
import { openAndroidUri } from '@/platform/mediaStore'
import { hasMediaStore, isNativeApp } from '@/platform/nativeApp'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { Spinner } from '@/ui/Spinner'
import { exportSingleNoteAsPDF } from '../pdf'
import { defaultDestination, type NoteImageExportResult, renderNoteImageFiles } from './render'
import { type NoteImageExportOptions, type NoteImageExportRequest, settleNoteImageExportRequest } from './request'

const imageExportTexts = {
  title: ['导出笔记图片', 'Export note as image'],
  subtitle: [
    '基于最终阅读预览生成，保留 Markdown、代码块、表格和图片样式。',
    'Rendered from the final reading preview with Markdown, code, tables and image styling preserved.',
  ],
  format: ['图片格式', 'Format'],
  destination: ['保存方式', 'Destination'],
  layout: ['超长内容', 'Long content'],
  theme: ['导出主题', 'Theme'],
  png: ['PNG', 'PNG'],
  pngHint: ['默认推荐，清晰无损', 'Recommended, lossless'],
  jpg: ['JPEG', 'JPEG'],
  jpgHint: ['体积更小，可调质量', 'Smaller file with quality control'],
  svg: ['SVG', 'SVG'],
  svgHint: ['高级矢量格式', 'Advanced vector format'],
  gallery: ['保存到相册', 'Save to gallery'],
  galleryHint: ['Pictures/Sorna Note', 'Pictures/Sorna Note'],
  files: ['保存到系统文件', 'Save to Files'],
  filesHint: ['打开 Android 文件选择器', 'Open Android file picker'],
  share: ['分享到其他 App', 'Share to another app'],
  shareHint: ['微信、QQ、邮件等', 'Messages, mail and more'],
  download: ['下载文件', 'Download'],
  downloadHint: ['保存到浏览器下载目录', 'Use the browser download folder'],
  auto: ['自动', 'Auto'],
  autoHint: ['长内容自动分页，避免空白图', 'Paginate when needed to avoid blank canvases'],
  long: ['长图', 'Long image'],
  longHint: ['安全范围内生成一张长图', 'One image when within safe limits'],
  pages: ['分页图片', 'Paged images'],
  pagesHint: ['按内容块拆成多张图片', 'Split on nearby content blocks'],
  current: ['跟随当前', 'Current'],
  light: ['浅色', 'Light'],
  dark: ['深色', 'Dark'],
  quality: ['JPEG 质量', 'JPEG quality'],
  export: ['开始导出', 'Export'],
  exportAgain: ['重新导出', 'Export again'],
  cancel: ['取消', 'Cancel'],
  close: ['关闭', 'Close'],
  open: ['打开结果', 'Open result'],
  copyPath: ['复制位置', 'Copy location'],
  pdf: ['改为导出 PDF', 'Export PDF instead'],
  pdfHint: ['超长文档也可以使用分页 PDF。', 'Paged PDF is also available for very long notes.'],
  resultTitle: ['导出完成', 'Export complete'],
  savedAt: ['保存位置', 'Saved to'],
  pagesCount: ['生成文件', 'Files'],
  warnings: ['导出提示', 'Export notes'],
  failedAssets: ['加载失败的图片/资源', 'Images/resources that failed to load'],
  canceled: ['已取消保存', 'Save canceled'],
  failed: ['导出失败', 'Export failed'],
  preparing: ['正在准备…', 'Preparing…'],
  unknownError: ['未知错误', 'Unknown error'],
  copyFailed: ['复制失败', 'Not copied'],
  pdfSaved: ['已保存 PDF', 'The PDF was saved'],
  downloads: ['浏览器下载目录', "The browser's download folder"],
} as const

export interface NoteImageExportDialogProps {
  request: NoteImageExportRequest
  onClose(): void
}

type Result = Pick<NoteImageExportResult, 'warnings' | 'failedResources' | 'displayPath' | 'openUri' | 'openType'> & {
  count: number
}

export function NoteImageExportDialog({ request, onClose }: NoteImageExportDialogProps) {
  const { t } = useTranslation()
  const { text } = useInlineTexts(imageExportTexts)
  const { requestId, note, options } = request
  const [format, setFormat] = useState(options.format ?? 'png')
  const [destination, setDestination] = useState(options.destination ?? defaultDestination())
  const [layout, setLayout] = useState(options.layout ?? 'auto')
  const [theme, setTheme] = useState(options.theme ?? 'current')
  const [percent, setPercent] = useState(Math.round((options.quality ?? 0.9) * 100))
  const [isBusy, setBusy] = useState(false)
  const [progress, setProgress] = useState<TransferProgress | null>(null)
  const [result, setResult] = useState<Result | null>(null)
  const [error, setError] = useState('')
  const title = note.title || t('common.untitledNote')

  const settle = (isDone: boolean) => settleNoteImageExportRequest(requestId, isDone)
  const close = () => {
    if (isBusy) return
    settle(result !== null)
    onClose()
  }
  const draw = async () => {
    setBusy(true)
    setError('')
    setProgress({ phase: 'prepare', current: 0, total: 1, message: text('preparing') })
    const choices: NoteImageExportOptions = { format, destination, layout, theme, quality: percent / 100 }
    const { pixelRatio } = options
    const drawn = await renderNoteImageFiles(note, { ...choices, pixelRatio, onProgress: setProgress })
    setBusy(false)
    setProgress(null)
    if (drawn.canceled) {
      toast.info(text('canceled'))
      return
    }
    settle(drawn.ok)
    if (drawn.ok) setResult({ ...drawn, count: drawn.files.length })
    else setError(drawn.error || text('unknownError'))
  }
  const makePdf = async () => {
    setBusy(true)
    const { ok, mode, path, error: reason } = await exportSingleNoteAsPDF(note)
    setBusy(false)
    if (ok) {
      settle(true)
      const displayPath = mode === 'desktop' ? path || text('pdfSaved') : text('downloads')
      setResult({ warnings: [], failedResources: [], displayPath, count: 1 })
    } else if (mode !== 'canceled') toast.error(reason || text('failed'))
  }
  const copyPath = async () => {
    if (await copyTextToClipboard(result?.displayPath ?? '')) toast.success(text('copyPath'))
    else toast.error(text('copyFailed'))
  }

  const openResult = async ({ openUri = '', openType }: Result) => {
    try {
      await openAndroidUri(openUri, openType)
    } catch (failure) {
      toast.error(failure instanceof Error ? failure.message : String(failure))
    }
  }

  const frame = {
    open: true,
    onOpenChange: (open: boolean) => !open && close(),
    dismissible: !isBusy,
    icon: <ImageIcon />,
    closeLabel: text('close'),
  }
  if (result) {
    return (
      <Dialog
        {...frame}
        title={text('resultTitle')}
        description={<span className="block truncate">{title}</span>}
        footer={
          <>
            {result.displayPath && (
              <Button variant="ghost" onClick={() => void copyPath()}>
                {text('copyPath')}
              </Button>
            )}
            {result.openUri && (
              <Button variant="outline" onClick={() => void openResult(result)}>
                {text('open')}
              </Button>
            )}
            <Button variant="outline" onClick={() => setResult(null)}>
              {text('exportAgain')}
            </Button>
            <Button onClick={close}>{text('close')}</Button>
          </>
        }
      >
        <ResultView result={result} text={text} />
      </Dialog>
    )
  }

  const isPhone = hasMediaStore()
  const canShare = isPhone || (typeof navigator.share === 'function' && !isNativeApp())
  const phoneOnly = [
    { value: 'gallery', icon: <Images />, disabled: format === 'svg' },
    { value: 'files', icon: <FolderOpen /> },
  ] as const
  const destinations = [
    ...(isPhone ? phoneOnly : []),
    ...(canShare ? [{ value: 'share', icon: <Share2 /> } as const] : []),
    ...(isPhone ? [] : [{ value: 'download', icon: <Download /> } as const]),
  ].map((card) => ({ ...card, label: text(card.value), hint: text(`${card.value}Hint`) }))
  return (
    <Dialog
      {...frame}
      title={text('title')}
      description={
        <>
          {text('subtitle')}
          <span className="mt-1 block truncate font-medium text-secondary">{title}</span>
        </>
      }
      footer={
        <>
          <Button variant="outline" disabled={isBusy} onClick={close}>
            {text('cancel')}
          </Button>
          <Button busy={isBusy} icon={<Download />} onClick={() => void draw()}>
            {text('export')}
          </Button>
        </>
      }
    >
      <fieldset disabled={isBusy} className="space-y-4">
        <Cards
          label={text('format')}
          value={format}
          onChange={(next) => {
            setFormat(next)
            if (next === 'svg' && destination === 'gallery') setDestination('files')
          }}
          cards={[
            { value: 'png', label: text('png'), hint: text('pngHint') },
            { value: 'jpg', label: text('jpg'), hint: text('jpgHint') },
            { value: 'svg', label: text('svg'), hint: text('svgHint') },
          ]}
        />
        {format === 'jpg' && (
          <label className="block">
            <span className="flex justify-between pb-1.5 font-medium text-sm">
              {text('quality')}
              <span className="text-tertiary tabular-nums">{percent}%</span>
            </span>
            <input
              type="range"
              min={55}
              max={98}
              value={percent}
              onChange={(event) => setPercent(Number(event.target.value))}
              className="w-full accent-accent"
            />
          </label>
        )}
        <Cards label={text('destination')} value={destination} onChange={setDestination} cards={destinations} />
        {format !== 'svg' && (
          <Cards
            label={text('layout')}
            value={layout}
            onChange={setLayout}
            cards={[
              { value: 'auto', label: text('auto'), hint: text('autoHint') },
              { value: 'long', label: text('long'), hint: text('longHint') },
              { value: 'pages', label: text('pages'), hint: text('pagesHint') },
            ]}
          />
        )}
        <Cards
          label={text('theme')}
          value={theme}
          onChange={setTheme}
          cards={[
            { value: 'current', label: text('current') },
            { value: 'light', label: text('light') },
            { value: 'dark', label: text('dark') },
          ]}
        />
        <button
          type="button"
          disabled={isBusy}
          onClick={() => void makePdf()}
          className="flex w-full items-center gap-3 rounded-card border border-line px-3.5 py-2.5 text-left hover:bg-hover disabled:opacity-50"
        >
          <FileText className="size-4 shrink-0 text-tertiary" />
          <span>
            <span className="block font-medium">{text('pdf')}</span>
            <span className="block text-sm text-tertiary">{text('pdfHint')}</span>
          </span>
        </button>
      </fieldset>
      {progress && <ProgressBar progress={progress} />}
      {error && (
        <p role="alert" className="mt-4 rounded-card bg-danger-muted px-3 py-2 text-danger">
          <strong className="block">{text('failed')}</strong>
          {error}
        </p>
      )}
    </Dialog>
  )
}

interface CardsProps<Value extends string> {
  label: string
  value: Value
  onChange(value: NoInfer<Value>): void
  cards: readonly { value: NoInfer<Value>; label: string; hint?: string; icon?: ReactNode; disabled?: boolean }[]
}

/** One choice of a few, as cards in a row. The arrow keys change it. */
function Cards<Value extends string>({ label, value, onChange, cards }: CardsProps<Value>) {
  const name = useId()
  return (
    <fieldset>
      <legend className="pb-1.5 font-medium text-sm">{label}</legend>
      <div className={clsx('grid gap-2', cards.length === 3 ? 'grid-cols-3' : 'grid-cols-2')}>
        {cards.map((card) => (
          <label
            key={card.value}
            className={clsx(
              'relative flex cursor-pointer flex-col rounded-card border px-3 py-2 has-disabled:cursor-default has-disabled:opacity-60',
              'has-focus-visible:outline-2 has-focus-visible:outline-accent',
              card.value === value ? 'border-accent bg-active' : 'border-line hover:bg-hover',
            )}
          >
            <input
              type="radio"
              name={name}
              checked={card.value === value}
              disabled={card.disabled}
              onChange={() => onChange(card.value)}
              className="pointer-events-none absolute opacity-0"
            />
            <span className="flex items-center gap-2 font-medium [&_svg]:size-4 [&_svg]:text-tertiary">
              {card.icon}
              {card.label}
            </span>
            {card.hint && <span className="text-sm text-tertiary">{card.hint}</span>}
          </label>
        ))}
      </div>
    </fieldset>
  )
}

function ProgressBar({ progress: { current, total, message } }: { progress: TransferProgress }) {
  const width = total > 0 ? Math.max(8, (current / total) * 100) : 12
  return (
    <div role="status" className="mt-4">
      <p className="flex items-center gap-2 text-sm text-tertiary">
        <Spinner className="size-3.5" />
        {message}
      </p>
      <span aria-hidden className="mt-1.5 block h-1.5 overflow-hidden rounded-full bg-hover">
        <span className="block h-full rounded-full bg-accent transition-[width]" style={{ width: `${width}%` }} />
      </span>
    </div>
  )
}

interface ResultViewProps {
  result: Result
  text(key: keyof typeof imageExportTexts): string
}

function ResultView({ result, text }: ResultViewProps) {
  const { count, displayPath, warnings, failedResources } = result
  const figures = [
    [text('pagesCount'), String(Math.max(1, count))],
    [text('savedAt'), displayPath || inlineText(['已交给系统处理', 'Handed to the system'])],
  ]
  return (
    <div className="space-y-4">
      <dl className="space-y-1.5">
        {figures.map(([label, value]) => (
          <div key={label} className="flex gap-3">
            <dt className="w-20 shrink-0 text-tertiary">{label}</dt>
            <dd className="min-w-0 break-words">{value}</dd>
          </div>
        ))}
      </dl>
      {(warnings.length > 0 || failedResources.length > 0) && (
        <section className="rounded-card bg-surface px-3.5 py-2.5">
          <h3 className="font-medium">{text('warnings')}</h3>
          <ul className="text-sm text-secondary">
            {warnings.map((warning) => (
              <li key={warning}>{`• ${warning}`}</li>
            ))}
          </ul>
          {failedResources.length > 0 && (
            <details className="pt-1 text-sm">
              <summary className="cursor-pointer">{`${text('failedAssets')}（${failedResources.length}）`}</summary>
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
