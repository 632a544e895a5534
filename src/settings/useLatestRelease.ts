import { useCallback, useEffect } from 'react'
import { api, getServerUrl } from '@/api'
import type { LatestReleaseInfo } from '@/api/records'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'

interface Known {
  /** The last answer; null: not known yet. */
  release: LatestReleaseInfo | null
  /** The last one that named a release. */
  lastFound: LatestReleaseInfo | null
  /** Whether the server was told where releases are. */
  hasReleases: boolean
  isLoading: boolean
  serverUrl: string
  askedAt: number
}

/** So long, everybody who asks gets the same answer. */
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

/** The newest release that the server knows of: one answer for all who show it. */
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

/** A server that can't be asked says nothing about it; one that doesn't know the question has none. */
export function saysWhetherThereAreReleases({ available, reason = '' }: LatestReleaseInfo): boolean | undefined {
  if (available || /^(?:timeout|unreachable|unreadable|HTTP 5\d\d)$/.test(reason)) return true
  return reason === 'not_configured' || reason.startsWith('HTTP ') ? false : undefined
}

/** The answer comes from outside: only what leads to a page or a file on the web becomes a link. */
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
