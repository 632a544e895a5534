import { useCallback, useEffect } from 'react'
import { api, getServerUrl } from '@/api'
import type { LatestReleaseInfo } from '@/api/records'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'

interface Known {
  /** null until loaded. */
  release: LatestReleaseInfo | null
  /** The last successful response. */
  lastFound: LatestReleaseInfo | null
  /** The server knows where releases are published. */
  hasReleases: boolean
  isLoading: boolean
  serverUrl: string
  askedAt: number
}

/** Milliseconds until a response is loaded again. */
const maxAge = 60_000

const nothing: Known = {
  release: null,
  lastFound: null,
  hasReleases: false,
  isLoading: false,
  serverUrl: '',
  askedAt: 0,
}

const known = createObservableValue(nothing)

/** The latest release. All components share one response. */
export function useLatestRelease() {
  const { release, lastFound, hasReleases, isLoading } = useObservableValue(known)
  useEffect(() => void ask(), [])
  return { release, lastFound, hasReleases, isLoading, reload: useCallback(() => ask(true), []) }
}

async function ask(isForced = false): Promise<void> {
  const serverUrl = getServerUrl()
  const before = known.get()
  const isOtherServer = serverUrl !== before.serverUrl
  if (!isOtherServer && (before.isLoading || (!isForced && Date.now() - before.askedAt < maxAge))) return
  known.set({ ...(isOtherServer ? nothing : before), serverUrl, isLoading: true, askedAt: Date.now() })
  const release = withSafeLinks(await api.getLatestRelease())
  const { serverUrl: serverNow, lastFound, hasReleases } = known.get()
  if (serverNow !== serverUrl) return
  known.change({
    isLoading: false,
    release,
    lastFound: release.available ? release : lastFound,
    hasReleases: saysWhetherThereAreReleases(release) ?? hasReleases,
  })
}

/** undefined: the server is unreachable. false: no releases are configured, or the server is too old. */
export function saysWhetherThereAreReleases({ available, reason = '' }: LatestReleaseInfo): boolean | undefined {
  if (available || /^(?:timeout|unreachable|unreadable|HTTP 5\d\d)$/.test(reason)) return true
  return reason === 'not_configured' || reason.startsWith('HTTP ') ? false : undefined
}

/** Removes links that aren't web addresses, since the data comes from another server. */
export function withSafeLinks(release: LatestReleaseInfo): LatestReleaseInfo {
  return {
    ...release,
    htmlUrl: isWebAddress(release.htmlUrl) ? release.htmlUrl : undefined,
    assets: release.assets?.filter(({ browserDownloadUrl }) => isWebAddress(browserDownloadUrl)),
  }
}

function isWebAddress(address: unknown): address is string {
  return typeof address === 'string' && /^https?:\/\//i.test(address) && URL.canParse(address)
}
