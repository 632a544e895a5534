/*
 * Compares the versions of client, server and latest release, and offers update controls. The
 * server version comes from `useServerVersion` and the release from `useLatestRelease`; one button
 * reloads both and stays busy until both are done. In a desktop app that is portable or can check
 * for updates, `DesktopSection` adds its own check, whose progress arrives through events from the
 * shell.
 */
import { Download, RefreshCw } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { resolvedLanguage } from '@/i18n'
import { APP_VERSION } from '@/lib/appVersion'
import { messageOf } from '@/lib/errors'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import {
  canCheckDesktopUpdates,
  checkDesktopUpdates,
  type DesktopUpdateStatus,
  getDesktopReleaseChannel,
  isDesktopApp,
  isDesktopPortable,
  onDesktopUpdaterStatus,
} from '@/platform/desktopBridge'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { DesktopUpdateSettingsBlock } from '../updates/DesktopUpdateSettingsBlock'
import { SystemUpdatePanel } from '../updates/SystemUpdatePanel'
import { useLatestRelease } from '../useLatestRelease'
import { compareServerVersion, formatDesktopUpdateStatus, isUpgrade } from './versions'
import '../texts'

export function VersionInfoPanel() {
  const { t } = useTranslation()
  const server = useServerVersion()
  // The upgrade badge measures this release against the server's version, not the client's.
  const { release, isLoading, reload } = useLatestRelease()
  // The result is also the end of a text key and picks the badge colour: 'match' gives the success
  // tone, another value the warning tone, and an empty result shows no badge.
  const match = compareServerVersion(server.version)
  const isBusy = server.isLoading || isLoading
  const reloadVersions = () => {
    server.reload()
    void reload()
  }
  return (
    <section className="rounded-card border border-line">
      <header className="flex items-center gap-2 border-line border-b py-1.5 pr-1.5 pl-4">
        <h3 className="flex-1 font-semibold text-md">{t('versionInfo.title')}</h3>
        <Button
          size="sm"
          variant="ghost"
          icon={<RefreshCw />}
          busy={isBusy}
          title={t('versionInfo.reload')}
          onClick={reloadVersions}
        >
          {t(isBusy ? 'versionInfo.checking' : 'versionInfo.check')}
        </Button>
      </header>
      <dl className="divide-y divide-line px-4">
        <VersionRow label={t('versionInfo.client')} badge={<Badge>{isDesktopApp() ? 'Desktop' : 'Web'}</Badge>}>
          v{APP_VERSION}
        </VersionRow>
        <VersionRow
          label={t('versionInfo.server')}
          badge={match && <Badge tone={match === 'match' ? 'success' : 'warning'}>{t(`versionInfo.${match}`)}</Badge>}
        >
          {server.hasFailed ? (
            <span className="text-warning">unknown</span>
          ) : (
            (server.version && `v${server.version}`) || '—'
          )}
        </VersionRow>
        <VersionRow
          label={t('versionInfo.release')}
          badge={
            release && isUpgrade(release, server.version) && <Badge tone="accent">{t('versionInfo.upgrade')}</Badge>
          }
        >
          {!release && '—'}
          {release && !release.available && t('versionInfo.unavailable')}
          {release?.available && (
            <ReleaseLink href={release.htmlUrl} title={release.name || release.tag}>
              v{release.version}
            </ReleaseLink>
          )}
        </VersionRow>
      </dl>
      {(isDesktopPortable() || canCheckDesktopUpdates()) && <DesktopSection downloadPage={release?.htmlUrl} />}
      <SystemUpdatePanel />
    </section>
  )
}

function VersionRow({ label, badge, children }: { label: string; badge?: ReactNode; children: ReactNode }) {
  return (
    <div className="flex min-h-10 items-center gap-3">
      <dt className="w-32 shrink-0 text-tertiary">{label}</dt>
      <dd className="flex min-w-0 flex-1 items-center justify-between gap-3 font-medium tabular-nums">
        <span className="truncate">{children}</span>
        {badge}
      </dd>
    </div>
  )
}

/**
 * A release without a page address is still shown, as plain text with the same title.
 */
function ReleaseLink({ href, title, children }: { href?: string; title?: string; children: ReactNode }) {
  if (!href) return <span title={title}>{children}</span>
  return (
    <a
      href={href}
      title={title}
      target="_blank"
      rel="noopener noreferrer"
      className="text-accent-strong hover:underline"
    >
      {children}
    </a>
  )
}

/**
 * A portable app gets a link to the download page, if the release has one, in place of the update
 * button and update settings. `downloadPage` is undefined until the release has loaded.
 */
function DesktopSection({ downloadPage }: { downloadPage?: string }) {
  const { t } = useTranslation()
  const isChinese = resolvedLanguage() === 'zh-CN'
  // Written by both the shell's events and `check`, and the latest write wins. While it is null,
  // no status line is shown.
  const [status, setStatus] = useState<DesktopUpdateStatus | null>(null)
  const isPortable = isDesktopPortable()
  const channel = getDesktopReleaseChannel()
  // The subscription's return value becomes the effect's cleanup, so it has to be the function
  // that unsubscribes.
  useEffect(() => onDesktopUpdaterStatus(setStatus), [])

  const check = async () => {
    // Set before the call, so the button is busy at once and later events from the shell can
    // replace this status.
    setStatus({ status: 'checking' })
    try {
      const { ok, reason } = await checkDesktopUpdates()
      // Progress comes as events of the shell.
      if (!ok && reason) setStatus({ status: 'error', message: reason })
    } catch (error) {
      // Without this, a rejected call would leave the status at 'checking' and the button busy.
      setStatus({ status: 'error', message: messageOf(error) })
    }
  }
  return (
    <div className="flex flex-col items-start gap-2.5 border-line border-t px-4 py-3">
      {channel && (
        <p className="text-tertiary">
          {t('versionInfo.channel')} <span className="font-medium text-primary">{channel}</span>
          {isPortable && ' · portable'}
        </p>
      )}
      {isPortable ? (
        <>
          {downloadPage && (
            <a
              href={downloadPage}
              target="_blank"
              rel="noopener noreferrer"
              data-variant="outline"
              data-size="md"
              className="ui-button"
            >
              <Download />
              {t('versionInfo.toDownloads')}
            </a>
          )}
          <p className="text-sm text-tertiary">{t('versionInfo.portable')}</p>
        </>
      ) : (
        <>
          <Button
            variant="outline"
            icon={<RefreshCw />}
            busy={status?.status === 'checking' || status?.status === 'downloading'}
            onClick={check}
          >
            {t('versionInfo.checkDesktop')}
          </Button>
          {status && (
            <p role="status" className="text-sm text-tertiary">
              {formatDesktopUpdateStatus(status, isChinese)}
            </p>
          )}
          <DesktopUpdateSettingsBlock />
        </>
      )}
    </div>
  )
}

/**
 * Loads the server version on mounting and on each `reload`. An answer counts just if no newer
 * request has started: after two quick reloads, the first answer is dropped even if it arrives
 * last.
 */
function useServerVersion() {
  // The function is passed without being called, so React calls it once and keeps the resulting
  // `startRequest` for the life of the component. A new tracker on each render would know nothing
  // of earlier requests.
  const [startRequest] = useState(trackLatestRequest)
  const [state, setState] = useState({ version: '', hasFailed: false, isLoading: true })
  const reload = useCallback(() => {
    const isLatest = startRequest()
    // Keeps the old version on display during a reload, but clears an earlier failure.
    setState((before) => ({ ...before, isLoading: true, hasFailed: false }))
    // A reply without `appVersion` becomes '' and shows as a dash, while a failed request shows as
    // unknown.
    api.getVersion().then(
      ({ appVersion }) => isLatest() && setState({ version: appVersion ?? '', hasFailed: false, isLoading: false }),
      () => isLatest() && setState({ version: '', hasFailed: true, isLoading: false }),
    )
  }, [startRequest])

  useEffect(() => {
    reload()
    // Starts a request number without sending anything, so that a pending answer no longer counts
    // as the latest after unmounting. `void` keeps the returned function from reaching React.
    return () => void startRequest()
  }, [startRequest, reload])

  return { ...state, reload }
}
