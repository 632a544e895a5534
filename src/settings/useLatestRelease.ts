import { useCallback, useEffect } from 'react'
import { api, getServerUrl } from '@/api'
import type { LatestReleaseInfo } from '@/api/records'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'

interface ReleaseState {
  /** null until loaded. */
  release: LatestReleaseInfo | null
  /** The last successful response. */
  lastAvailableRelease: LatestReleaseInfo | null
  /** The server knows where releases are published. */
  hasReleases: boolean
  isLoading: boolean
  serverUrl: string
  requestedAt: number
}

/** Milliseconds until a response is loaded again. */
const maxAge = 60_000

const emptyState: ReleaseState = {
  release: null,
  lastAvailableRelease: null,
  hasReleases: false,
  isLoading: false,
  serverUrl: '',
  requestedAt: 0,
}

const releaseState = createObservableValue(emptyState)

/** The latest release. All components share one response. */
export function useLatestRelease() {
  const { release, lastAvailableRelease, hasReleases, isLoading } = useObservableValue(releaseState)
  useEffect(() => void loadRelease(), [])
  return { release, lastAvailableRelease, hasReleases, isLoading, reload: useCallback(() => loadRelease(true), []) }
}

async function loadRelease(isForced = false): Promise<void> {
  const serverUrl = getServerUrl()
  const before = releaseState.get()
  const isOtherServer = serverUrl !== before.serverUrl
  if (!isOtherServer && (before.isLoading || (!isForced && Date.now() - before.requestedAt < maxAge))) return
  releaseState.set({ ...(isOtherServer ? emptyState : before), serverUrl, isLoading: true, requestedAt: Date.now() })
  const release = removeUnsafeLinks(await api.getLatestRelease())
  const { serverUrl: serverNow, lastAvailableRelease, hasReleases } = releaseState.get()
  if (serverNow !== serverUrl) return
  releaseState.change({
    isLoading: false,
    release,
    lastAvailableRelease: release.available ? release : lastAvailableRelease,
    hasReleases: hasPublishedReleases(release) ?? hasReleases,
  })
}

/** Also true if the releases fail to load. undefined: the server is unreachable. false: it has none, or is too old. */
export function hasPublishedReleases({ available, reason = '' }: LatestReleaseInfo): boolean | undefined {
  if (available || /^(?:timeout|unreachable|unreadable|HTTP 5\d\d)$/.test(reason)) return true
  return reason === 'not_configured' || reason.startsWith('HTTP ') ? false : undefined
}

/** Removes links that aren't web addresses, since the data comes from another server. */
export function removeUnsafeLinks(release: LatestReleaseInfo): LatestReleaseInfo {
  return {
    ...release,
    htmlUrl: isHttpUrl(release.htmlUrl) ? release.htmlUrl : undefined,
    assets: release.assets?.filter(({ browserDownloadUrl }) => isHttpUrl(browserDownloadUrl)),
  }
}

function isHttpUrl(url: unknown): url is string {
  return typeof url === 'string' && /^https?:\/\//i.test(url) && URL.canParse(url)
}
