/*
 * Tells the user when the server and the loaded page no longer match. `useServerVersion` keeps
 * asking the server, and `findVersionNotice` gets its answer together with the page's version data
 * and the last dismissed key. The result is nothing, a notice that offers a reload, or a dialog
 * that can't be closed. A dismissal goes into state for this page and into browser storage for
 * later starts.
 */
import { Info, TriangleAlert, X } from 'lucide-react'
import { Dialog as Radix } from 'radix-ui'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { ServerVersionInfo } from '@/api/records'
import { APP_VERSION } from '@/lib/appVersion'
import { useLatestRelease } from '@/settings/useLatestRelease'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { findVersionNotice, getDismissalKey, type PageVersion } from './serverVersion'
import './texts'

const checkInterval = 5 * 60_000
const dismissedKey = 'sorna-update-dismissed-version'

export function VersionBanner() {
  const server = useServerVersion()
  // Passed as a function, like `readPageVersion` below, so storage and document are read once and
  // not on each render.
  const [dismissed, setDismissed] = useState(readDismissedUpdateVersion)
  const [page] = useState(readPageVersion)
  const notice = server && findVersionNotice(server, page, dismissed)
  if (!notice) return null
  if (notice.kind === 'too-old') return <UnsupportedVersionDialog minVersion={notice.version} />

  const rememberDismissal = () => rememberDismissedUpdateVersion(getDismissalKey(server, page))
  return (
    <NewVersionNotice
      version={notice.version}
      onRefresh={async () => {
        // A false result stops the reload and nothing is remembered, so the notice stays.
        // Otherwise the key has to be stored first, because the reload ends this page.
        if (!(await saveBeforeLeaving())) return
        rememberDismissal()
        location.reload()
      }}
      onLater={() => {
        rememberDismissal()
        // Writing to storage doesn't render anything, so the state is what hides the notice now.
        setDismissed(getDismissalKey(server, page))
      }}
    />
  )
}

interface NewVersionNoticeProps {
  version: string
  onRefresh(): Promise<void>
  onLater(): void
}

function NewVersionNotice({ version, onRefresh, onLater }: NewVersionNoticeProps) {
  const { t } = useTranslation()
  const [isReloading, setReloading] = useState(false)
  const refresh = async () => {
    setReloading(true)
    // Also runs if saving was refused or failed, so that the button can be pressed again.
    await onRefresh().finally(() => setReloading(false))
  }
  return (
    <div className="pointer-events-none fixed inset-x-0 top-[calc(var(--safe-area-top,0px)+8px)] z-question flex justify-center">
      <div
        role="status"
        className="ui-panel pointer-events-auto flex max-w-[min(28rem,92vw)] animate-rise-in items-center gap-2 py-1.5 pr-1.5 pl-3"
      >
        <Info className="size-4 shrink-0 text-accent-strong" />
        <span className="min-w-0 flex-1">
          {t('versionBanner.newVersion')} <code className="text-sm">v{version}</code>
          {t('versionBanner.current')} <code className="text-sm">v{APP_VERSION}</code>
        </span>
        <Button size="sm" busy={isReloading} onClick={refresh}>
          {t('versionBanner.refresh')}
        </Button>
        <IconButton label={t('versionBanner.later')} onClick={onLater}>
          <X />
        </IconButton>
      </div>
    </div>
  )
}

/** Blocks an app that the server no longer supports. Can't be closed, since its requests could damage data. */
function UnsupportedVersionDialog({ minVersion }: { minVersion: string }) {
  const { t } = useTranslation()
  // While no release page is known, the dialog tells the user to ask the admin instead of showing
  // a link.
  const releaseUrl = useLatestRelease().lastAvailableRelease?.htmlUrl
  // Registers a layer whose close function is empty, so a request to close it changes nothing.
  // `open` below is fixed for the same reason.
  useLayer(true, () => {})
  return (
    <Radix.Root open>
      <Radix.Portal>
        <Radix.Overlay className="fixed inset-0 z-[10001] flex items-center justify-center bg-backdrop p-4 pt-[calc(var(--safe-area-top,0px)+16px)] backdrop-blur-sm">
          <Radix.Content role="alertdialog" aria-modal="true" className="ui-panel w-full max-w-md p-5 outline-none">
            <TriangleAlert className="mb-3 size-6 text-warning" />
            <Radix.Title className="font-semibold text-lg tracking-tight">{t('versionBanner.tooOld')}</Radix.Title>
            <Radix.Description className="mt-1.5 text-secondary leading-normal">
              {t('versionBanner.tooOldText', { current: APP_VERSION, needed: minVersion })}
            </Radix.Description>
            {releaseUrl ? (
              <>
                <a
                  href={releaseUrl}
                  target="_blank"
                  rel="noopener noreferrer"
                  data-variant="default"
                  className="ui-button mt-4 w-full"
                >
                  {t('versionBanner.toDownloads')}
                </a>
                <p className="mt-2 text-center text-quaternary text-sm">{t('versionBanner.releasePage')}</p>
              </>
            ) : (
              <p className="mt-3 font-medium">{t('versionBanner.askAdmin')}</p>
            )}
          </Radix.Content>
        </Radix.Overlay>
      </Radix.Portal>
    </Radix.Root>
  )
}

/**
 * Gives null before the first answer. A failed request leaves the last answer in place, so a
 * notice doesn't vanish while the server can't be reached.
 */
function useServerVersion(): ServerVersionInfo | null {
  const [server, setServer] = useState<ServerVersionInfo | null>(null)
  useEffect(() => {
    const check = () => {
      api.getVersion().then(setServer, () => {}) // repeated soon
    }
    // The event also fires when the page is hidden, hence the check. Browsers slow down timers in
    // hidden tabs, so the last answer may be old on return.
    const checkOnReturn = () => {
      if (document.visibilityState === 'visible') check()
    }
    check()
    const timer = setInterval(check, checkInterval)
    document.addEventListener('visibilitychange', checkOnReturn)
    return () => {
      clearInterval(timer)
      document.removeEventListener('visibilitychange', checkOnReturn)
    }
  }, [])

  return server
}

function readPageVersion(): PageVersion {
  // The last module script is the main one, as in `readBuildId` on the server.
  const script = [...document.querySelectorAll<HTMLScriptElement>('script[type="module"][src]')].at(-1)
  // `pathname` leaves out query and hash: a script at `/assets/main-1a.js?x=1` gives `main-1a.js`.
  // Without a module script the id is undefined.
  return {
    version: APP_VERSION,
    bundleId: (script && new URL(script.src, location.href).pathname.split('/').at(-1)) || undefined,
    isAndroidApp: document.documentElement.dataset.native === 'android',
  }
}

/**
 * A key in the lasting storage wins. The session's is read if the first has none or can't be read.
 */
const readDismissedUpdateVersion = () => readDismissed(() => localStorage) || readDismissed(() => sessionStorage)

/**
 * Each storage has its own try, so one that is full or blocked doesn't keep the key out of the
 * other.
 */
function rememberDismissedUpdateVersion(key: string): void {
  for (const getStorage of [() => sessionStorage, () => localStorage]) {
    try {
      getStorage().setItem(dismissedKey, key)
    } catch {
      // Storage is blocked: the notice appears again after the next start.
    }
  }
}

/**
 * Takes a function, because with blocked storage the mere access to `localStorage` can throw, and
 * that has to happen inside the try.
 */
function readDismissed(getStorage: () => Storage): string {
  try {
    return getStorage().getItem(dismissedKey) ?? ''
  } catch {
    return '' // as above
  }
}
