import { CircleAlert, Download, ExternalLink, Minimize2, TriangleAlert, X } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { createPortal } from 'react-dom'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { canDesktop, type DesktopUpdateStatus } from '@/platform/desktopBridge'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { Spinner } from '@/ui/Spinner'
import { TooltipProvider } from '@/ui/Tooltip'
import { useLatestRelease } from '../useLatestRelease'
import {
  clampPercent,
  cleanReleaseNotes,
  describeMissingUpdateAsset,
  formatDownloadSize,
  getDesktopUpdatePhase,
} from './desktopStatus'
import { desktopUpdater, type UpdaterState } from './desktopUpdater'

const texts = {
  found: ['发现新版本 v', 'New version '],
  current: ['当前 v', 'You have '],
  defaultNotes: ['本次更新包含功能优化和问题修复。', 'This update brings improvements and fixes.'],
  size: ['安装包大小', 'Size of the installer'],
  check: ['安全校验', 'Verified by'],
  checkedBy: ['官方源 + SHA-512', 'Official source + SHA-512'],
  later: ['稍后提醒', 'Remind me later'],
  update: ['立即更新', 'Update now'],
  downloaded: ['已下载完成', 'is downloaded'],
  whenToInstall: [
    '可以立即安装并重启，也可以继续工作，在退出应用时安装。',
    'Install it now and restart, or go on working and have it installed when you quit.',
  ],
  savedFirst: [
    '安装前会触发编辑器立即保存、等待同步队列落盘，并创建 SQLite 升级前快照。',
    'Before that, everything you typed is saved, and a copy of the database is made.',
  ],
  onQuit: ['退出时安装', 'Install when I quit'],
  now: ['立即安装并重启', 'Install and restart now'],
  failed: ['更新未完成', 'The update did not finish'],
  whyFailed: [
    '网络连接、磁盘空间或安装包校验出现问题。当前版本仍可继续使用。',
    'The network, the space on the disk or the check of the installer failed. You can go on using this version.',
  ],
  close: ['关闭', 'Close'],
  retry: ['重试', 'Try again'],
  preparing: ['正在准备安装', 'Preparing to install'],
  saving: [
    '正在保存笔记、同步队列并准备安全重启，请稍候…',
    'Saving your notes and what waits to be sent, then restarting. One moment…',
  ],
  downloading: ['正在下载 v', 'Downloading version '],
  goOn: ['下载期间可以继续编辑笔记', 'You can go on writing meanwhile'],
  minimise: ['最小化下载进度', 'Make the progress smaller'],
  pill: ['更新下载中', 'Downloading the update,'],
  missing: ['更新文件未正确发布', 'The update was not published properly'],
  toRelease: ['前往 Release 页面手动下载', 'Download it from the release page'],
  closeMissing: ['关闭手动下载提示', 'Close this message'],
} as const

const useTexts = () => useInlineTexts(texts).text
export const useDesktopUpdater = (): UpdaterState =>
  useSyncExternalStore(desktopUpdater.subscribe, desktopUpdater.getState)

/** Only in the desktop program, and there also before anybody signs in. */
export function DesktopUpdateManager() {
  const { status, missingAsset, ...updater } = useDesktopUpdater()
  const dialog = useAfterTyping(updater.dialog)
  useEffect(() => desktopUpdater.start(), [])
  return (
    <TooltipProvider>
      {getDesktopUpdatePhase(status) === 'downloading' && <DownloadCard />}
      {dialog === 'available' && <AvailableDialog />}
      {dialog === 'downloaded' && <DownloadedDialog />}
      {dialog === 'error' && <ErrorDialog />}
      {dialog === 'installing' && <InstallingDialog />}
      {missingAsset && <MissingUpdateAssetNotice status={missingAsset} />}
    </TooltipProvider>
  )
}

const pause = 1500

/** News come at any time, and a dialog would take the letters of whoever is writing. */
function useAfterTyping(news: UpdaterState['dialog']) {
  const [shown, setShown] = useState(news)
  const lastKey = useRef(Number.NEGATIVE_INFINITY)
  useEffect(() => {
    const note = () => {
      lastKey.current = performance.now()
    }
    window.addEventListener('keydown', note, true)
    return () => window.removeEventListener('keydown', note, true)
  }, [])
  useEffect(() => {
    let timer: number | undefined
    const show = () => {
      const rest = lastKey.current + pause - performance.now()
      const mayWait = news === 'available' || news === 'downloaded'
      if (mayWait && rest > 0) timer = window.setTimeout(show, rest)
      else setShown(news)
    }
    show()
    return () => window.clearTimeout(timer)
  }, [news])
  return shown
}

function AvailableDialog() {
  const text = useTexts()
  const { status, runningVersion, isBusy } = useDesktopUpdater()
  const {
    version,
    currentVersion,
    platform = 'desktop',
    arch = 'current',
    releaseNotes,
    fileSize,
    total,
  } = status ?? {}
  return (
    <Dialog
      open
      onOpenChange={desktopUpdater.remindLater}
      icon={<Download />}
      title={text('found') + version}
      description={`${text('current')}${currentVersion || runningVersion || '?'} · ${platform}/${arch}`}
      footer={
        <>
          <Button variant="ghost" onClick={desktopUpdater.remindLater}>
            {text('later')}
          </Button>
          <Button busy={isBusy} onClick={desktopUpdater.checkNow}>
            {text('update')}
          </Button>
        </>
      }
    >
      <p className="max-h-60 overflow-y-auto whitespace-pre-wrap break-words rounded-card border border-line bg-surface px-3.5 py-3 text-secondary">
        {cleanReleaseNotes(releaseNotes) || text('defaultNotes')}
      </p>
      <dl className="mt-3 grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 text-sm text-tertiary">
        <dt>{text('size')}</dt>
        <dd className="text-right text-secondary tabular-nums">{formatDownloadSize(fileSize ?? total)}</dd>
        <dt>{text('check')}</dt>
        <dd className="text-right text-secondary">{text('checkedBy')}</dd>
      </dl>
    </Dialog>
  )
}

function DownloadedDialog() {
  const text = useTexts()
  const { status, isBusy } = useDesktopUpdater()
  return (
    <Dialog
      open
      onOpenChange={desktopUpdater.closeDialog}
      icon={<Download />}
      title={`v${status?.version ?? '?'} ${text('downloaded')}`}
      description={text('whenToInstall')}
      footer={
        <>
          <Button variant="outline" disabled={isBusy} onClick={desktopUpdater.installOnQuit}>
            {text('onQuit')}
          </Button>
          {canDesktop('quitAndInstall') && (
            <Button busy={isBusy} onClick={desktopUpdater.installNow}>
              {text('now')}
            </Button>
          )}
        </>
      }
    >
      <p className="text-sm text-tertiary">{text('savedFirst')}</p>
    </Dialog>
  )
}

function ErrorDialog() {
  const text = useTexts()
  const { status, isBusy } = useDesktopUpdater()
  return (
    <Dialog
      open
      onOpenChange={desktopUpdater.closeDialog}
      icon={<CircleAlert className="text-danger" />}
      title={text('failed')}
      footer={
        <>
          <Button variant="ghost" onClick={desktopUpdater.closeDialog}>
            {text('close')}
          </Button>
          <Button busy={isBusy} onClick={desktopUpdater.checkNow}>
            {text('retry')}
          </Button>
        </>
      }
    >
      <p className="break-words text-secondary">{status?.message || text('whyFailed')}</p>
    </Dialog>
  )
}

function InstallingDialog() {
  const text = useTexts()
  const { status } = useDesktopUpdater()
  return (
    <Dialog open dismissible={false} onOpenChange={() => {}} icon={<Spinner />} title={text('preparing')}>
      <p role="status" className="text-secondary">
        {status?.message || text('saving')}
      </p>
    </Dialog>
  )
}

function DownloadCard() {
  const text = useTexts()
  const { status, isMinimised } = useDesktopUpdater()
  const { version = '?', transferred, total, fileSize, bytesPerSecond } = status ?? {}
  const percent = clampPercent(status?.percent)
  if (isMinimised) {
    return (
      <Corner className="rounded-full">
        <button
          type="button"
          onClick={() => desktopUpdater.minimise(false)}
          className="flex h-9 items-center gap-2 rounded-full px-3.5 text-secondary tabular-nums hover:bg-hover"
        >
          <Spinner className="size-3.5" />
          {text('pill')} {percent.toFixed(0)}%
        </button>
      </Corner>
    )
  }
  return (
    <Corner className="w-80 p-4">
      <header className="flex items-start gap-2">
        <div className="min-w-0 flex-1">
          <h2 className="truncate font-medium text-primary">{text('downloading') + version}</h2>
          <p className="text-sm text-tertiary">{text('goOn')}</p>
        </div>
        <button
          type="button"
          aria-label={text('minimise')}
          title={text('minimise')}
          onClick={() => desktopUpdater.minimise(true)}
          className="ui-icon-button size-7"
        >
          <Minimize2 className="size-4" />
        </button>
      </header>
      <progress
        max={100}
        value={percent}
        aria-label={text('downloading') + version}
        className="my-3 block h-1.5 w-full"
      />
      <p className="flex justify-between text-sm text-tertiary tabular-nums">
        <span>
          {formatDownloadSize(transferred)} / {formatDownloadSize(total ?? fileSize)}
        </span>
        <span>
          {formatDownloadSize(bytesPerSecond)}/s · {percent.toFixed(1)}%
        </span>
      </p>
    </Corner>
  )
}

/** Below every dialog, above the page. */
function Corner({ className, children }: { className: string; children: ReactNode }) {
  return (
    <section className={`ui-panel fixed right-4 bottom-4 z-drawer animate-rise-in ${className}`}>{children}</section>
  )
}

/** Above the dialogs: the one about the failed download offers to try again, which can't help. */
function MissingUpdateAssetNotice({ status }: { status: DesktopUpdateStatus }) {
  const text = useTexts()
  const { lastFound } = useLatestRelease()
  return createPortal(
    <div
      data-toasts
      className="pointer-events-none fixed inset-x-4 bottom-6 z-toast flex justify-center"
      aria-live="assertive"
    >
      <section
        role="alert"
        data-sorna-update-asset-fallback=""
        className="ui-panel pointer-events-auto flex max-w-[520px] animate-rise-in items-start gap-3 py-3 pr-2.5 pl-4"
      >
        <TriangleAlert className="mt-0.5 size-4 shrink-0 text-warning" />
        <div className="min-w-0">
          <h2 className="font-medium text-primary">{text('missing')}</h2>
          <p className="mt-0.5 text-secondary">{describeMissingUpdateAsset(status)}</p>
          {lastFound?.htmlUrl && (
            <a
              href={lastFound.htmlUrl}
              target="_blank"
              rel="noopener noreferrer"
              className="mt-2 inline-flex items-center gap-1.5 text-accent-strong hover:underline"
            >
              <ExternalLink className="size-3.5" />
              {text('toRelease')}
            </a>
          )}
        </div>
        <button
          type="button"
          aria-label={text('closeMissing')}
          title={text('closeMissing')}
          onClick={desktopUpdater.closeNotice}
          className="ui-icon-button size-7 shrink-0"
        >
          <X className="size-4" />
        </button>
      </section>
    </div>,
    document.body,
  )
}
