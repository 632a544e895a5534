/*
 * Shows the state of the desktop updater as dialogs, a download card in the corner and a notice
 * about a missing update file. `DesktopUpdateManager` starts the updater and picks the parts to
 * show. Each part that needs the updater's state subscribes to it through `useDesktopUpdater`
 * instead of receiving it as props, and buttons call methods of `desktopUpdater`. Nothing here
 * stores update state, so a click shows an effect only once the updater publishes a new value.
 */
import clsx from 'clsx'
import { CircleAlert, Download, ExternalLink, Minimize2, TriangleAlert, X } from 'lucide-react'
import { type ReactNode, useEffect } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { useObservableValue } from '@/lib/observableValue'
import { type DesktopUpdateStatus, hasDesktopFeatures } from '@/platform/desktopBridge'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { IconButton } from '@/ui/IconButton'
import { ProgressBar } from '@/ui/ProgressBar'
import { Spinner } from '@/ui/Spinner'
import { TooltipProvider } from '@/ui/Tooltip'
import { useCanOpenDialog } from '@/ui/useCanOpenDialog'
import { useLatestRelease } from '../useLatestRelease'
import {
  clampPercent,
  cleanReleaseNotes,
  describeMissingUpdateAsset,
  formatDownloadSize,
  getDesktopUpdatePhase,
} from './desktopStatus'
import { desktopUpdater, type UpdaterState } from './desktopUpdater'
import '../texts'

export function useDesktopUpdater(): UpdaterState {
  return useObservableValue(desktopUpdater)
}

/** Only in the desktop program, even before sign-in. */
export function DesktopUpdateManager() {
  const { status, missingAsset, ...updater } = useDesktopUpdater()
  // These two dialogs can turn up without the user having asked for them, so they depend on
  // `useCanOpenDialog`. The error and installing dialogs don't wait for it.
  const isUnsolicited = updater.dialog === 'available' || updater.dialog === 'downloaded'
  const canOpen = useCanOpenDialog(isUnsolicited)
  // Holds the dialog back without telling the updater. Its state stays the same, so the dialog
  // appears as soon as `canOpen` becomes true.
  const dialog = isUnsolicited && !canOpen ? null : updater.dialog
  // Runs once per mount. The arrow function passes on what `start` returns, so React uses it as
  // the cleanup if it is a function.
  useEffect(() => desktopUpdater.start(), [])
  // The card follows the phase of the status, and the notice follows `missingAsset`. Neither looks
  // at `dialog`, so both can be visible together with a dialog.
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

function AvailableDialog() {
  const { t } = useTranslation()
  const { status, runningVersion, isBusy } = useDesktopUpdater()
  // The status can be missing, hence the empty object. The defaults for platform and architecture
  // fill in for undefined fields, so the description never shows the word undefined in their
  // place.
  const {
    version,
    currentVersion,
    platform = 'desktop',
    arch = 'current',
    releaseNotes,
    fileSize,
    total,
  } = status ?? {}
  // Closing the dialog in any way counts as asking for a later reminder, just like the button. The
  // update button calls `checkNow`, the same method as the retry in the error dialog. For the
  // installed version, an empty `currentVersion` also falls through to `runningVersion` and then
  // to a question mark.
  return (
    <Dialog
      open
      onOpenChange={desktopUpdater.remindLater}
      icon={<Download />}
      title={t('desktopUpdates.found', { version })}
      description={`${t('desktopUpdates.current')}${currentVersion || runningVersion || '?'} · ${platform}/${arch}`}
      footer={
        <>
          <Button variant="ghost" onClick={desktopUpdater.remindLater}>
            {t('desktopUpdates.later')}
          </Button>
          <Button busy={isBusy} onClick={desktopUpdater.checkNow}>
            {t('desktopUpdates.update')}
          </Button>
        </>
      }
    >
      <p className="max-h-60 overflow-y-auto whitespace-pre-wrap break-words rounded-card border border-line bg-surface px-3.5 py-3 text-secondary">
        {cleanReleaseNotes(releaseNotes) || t('desktopUpdates.defaultNotes')}
      </p>
      <dl className="mt-3 grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 text-sm text-tertiary">
        <dt>{t('desktopUpdates.size')}</dt>
        <dd className="text-right text-secondary tabular-nums">{formatDownloadSize(fileSize ?? total)}</dd>
        <dt>{t('desktopUpdates.check')}</dt>
        <dd className="text-right text-secondary">{t('desktopUpdates.checkedBy')}</dd>
      </dl>
    </Dialog>
  )
}

function DownloadedDialog() {
  const { t } = useTranslation()
  const { status, isBusy } = useDesktopUpdater()
  // Closing calls `closeDialog`, which is a different choice from the button that installs on
  // quit. The button for installing now exists only if the desktop bridge offers `quitAndInstall`;
  // without it, installing on quit is the one action left. While the updater is busy, neither
  // button is meant to start a second action.
  return (
    <Dialog
      open
      onOpenChange={desktopUpdater.closeDialog}
      icon={<Download />}
      title={`v${status?.version ?? '?'} ${t('desktopUpdates.downloaded')}`}
      description={t('desktopUpdates.whenToInstall')}
      footer={
        <>
          <Button variant="outline" disabled={isBusy} onClick={desktopUpdater.installOnQuit}>
            {t('desktopUpdates.onQuit')}
          </Button>
          {hasDesktopFeatures('quitAndInstall') && (
            <Button busy={isBusy} onClick={desktopUpdater.installNow}>
              {t('desktopUpdates.now')}
            </Button>
          )}
        </>
      }
    >
      <p className="text-sm text-tertiary">{t('desktopUpdates.savedFirst')}</p>
    </Dialog>
  )
}

function ErrorDialog() {
  const { t } = useTranslation()
  const { status, isBusy } = useDesktopUpdater()
  // Shows the updater's own message if there is one, else a general text. Retrying goes through
  // `checkNow`, and the busy state comes from the updater, so the button reflects work that was
  // started elsewhere too.
  return (
    <Dialog
      open
      onOpenChange={desktopUpdater.closeDialog}
      icon={<CircleAlert className="text-danger" />}
      title={t('desktopUpdates.failed')}
      footer={
        <>
          <Button variant="ghost" onClick={desktopUpdater.closeDialog}>
            {t('common.close')}
          </Button>
          <Button busy={isBusy} onClick={desktopUpdater.checkNow}>
            {t('desktopUpdates.retry')}
          </Button>
        </>
      }
    >
      <p className="break-words text-secondary">{status?.message || t('desktopUpdates.whyFailed')}</p>
    </Dialog>
  )
}

function InstallingDialog() {
  const { t } = useTranslation()
  const { status } = useDesktopUpdater()
  // Offers no way out on purpose: it has no buttons, can't be dismissed, and ignores requests to
  // close. It goes away when the updater moves to another dialog state. The text has the status
  // role so that screen readers announce changes of the message.
  return (
    <Dialog open dismissible={false} onOpenChange={() => {}} icon={<Spinner />} title={t('desktopUpdates.preparing')}>
      <p role="status" className="text-secondary">
        {status?.message || t('desktopUpdates.saving')}
      </p>
    </Dialog>
  )
}

function DownloadCard() {
  const { t } = useTranslation()
  // `isMinimized` lives in the updater and not in the card, so removing and mounting the card
  // again doesn't reset the choice by itself.
  const { status, isMinimized } = useDesktopUpdater()
  const { version = '?', transferred, total, fileSize, bytesPerSecond } = status ?? {}
  // Gives a number even when the status has no percent yet, which the `toFixed` calls below rely
  // on. A value of 42.37 reads 42% in the small pill and 42.4% in the full card.
  const percent = clampPercent(status?.percent)
  if (isMinimized) {
    return (
      <CornerPanel className="rounded-full">
        <button
          type="button"
          onClick={() => desktopUpdater.minimize(false)}
          className="flex h-9 items-center gap-2 rounded-full px-3.5 text-secondary tabular-nums hover:bg-hover"
        >
          <Spinner className="size-3.5" />
          {t('desktopUpdates.pill')} {percent.toFixed(0)}%
        </button>
      </CornerPanel>
    )
  }
  // For the size, the card prefers `total` from the running download and falls back to `fileSize`;
  // the dialog for an available update uses the opposite order. `??` keeps a real 0, so that only
  // a missing value leads to the fallback.
  return (
    <CornerPanel className="w-80 p-4">
      <header className="flex items-start gap-2">
        <div className="min-w-0 flex-1">
          <h2 className="truncate font-medium text-primary">{t('desktopUpdates.downloading', { version })}</h2>
          <p className="text-sm text-tertiary">{t('desktopUpdates.goOn')}</p>
        </div>
        <IconButton
          label={t('desktopUpdates.minimize')}
          onClick={() => desktopUpdater.minimize(true)}
          className="size-7"
        >
          <Minimize2 className="size-4" />
        </IconButton>
      </header>
      <ProgressBar label={t('desktopUpdates.downloading', { version })} value={percent} className="my-3" />
      <p className="flex justify-between text-sm text-tertiary tabular-nums">
        <span>
          {formatDownloadSize(transferred)} / {formatDownloadSize(total ?? fileSize)}
        </span>
        <span>
          {formatDownloadSize(bytesPerSecond)}/s · {percent.toFixed(1)}%
        </span>
      </p>
    </CornerPanel>
  )
}

/** Below every dialog, above the page. */
function CornerPanel({ className, children }: { className: string; children: ReactNode }) {
  // The position, layer and animation are fixed here, and callers add just shape and size. The
  // pill and the full card therefore stay in the same corner when the user switches between them.
  return (
    <section className={clsx('ui-panel fixed right-4 bottom-4 z-drawer animate-rise-in', className)}>
      {children}
    </section>
  )
}

/** Shown above the dialog of the failed download, whose retry can't help. */
function MissingUpdateAssetNotice({ status }: { status: DesktopUpdateStatus }) {
  const { t } = useTranslation()
  // Used for the link to the release page. Without a known release address the link is left out,
  // and the explanation stands alone.
  const { lastAvailableRelease } = useLatestRelease()
  // Rendered into the body so that no container around the manager can clip it or confine its
  // layer. The outer strip spans the window but lets clicks through; the panel alone takes them,
  // which keeps the page beside it usable. The text is built from the status passed in, which is
  // kept apart from the updater's current status.
  return createPortal(
    <div
      data-toasts
      aria-live="assertive"
      className="pointer-events-none fixed inset-x-4 bottom-6 z-toast flex justify-center"
    >
      <section
        role="alert"
        data-sorna-update-asset-fallback
        className="ui-panel pointer-events-auto flex max-w-[520px] animate-rise-in items-start gap-3 py-3 pr-2.5 pl-4"
      >
        <TriangleAlert className="mt-0.5 size-4 shrink-0 text-warning" />
        <div className="min-w-0">
          <h2 className="font-medium text-primary">{t('desktopUpdates.missing')}</h2>
          <p className="mt-0.5 text-secondary">{describeMissingUpdateAsset(status)}</p>
          {lastAvailableRelease?.htmlUrl && (
            <a
              href={lastAvailableRelease.htmlUrl}
              target="_blank"
              rel="noopener noreferrer"
              className="mt-2 inline-flex items-center gap-1.5 text-accent-strong hover:underline"
            >
              <ExternalLink className="size-3.5" />
              {t('desktopUpdates.toRelease')}
            </a>
          )}
        </div>
        <IconButton
          label={t('desktopUpdates.closeMissing')}
          onClick={desktopUpdater.closeMissingAssetNotice}
          className="size-7 shrink-0"
        >
          <X className="size-4" />
        </IconButton>
      </section>
    </div>,
    document.body,
  )
}
