import { useCallback, useEffect, useSyncExternalStore } from 'react'
import { api, getServerUrl } from '@/api'
import type { LatestReleaseInfo } from '@/api/routes/site'

/** So long, everybody who asks gets the same answer. */
const fresh = 60_000

interface Known {
  release: LatestReleaseInfo | null
  isLoading: boolean
  serverUrl: string
  askedAt: number
}

let known: Known = { release: null, isLoading: false, serverUrl: '', askedAt: 0 }
const listeners = new Set<() => void>()

function show(next: Partial<Known>): void {
  known = { ...known, ...next }
  for (const listener of listeners) listener()
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

async function ask(isForced = false): Promise<void> {
  const serverUrl = getServerUrl()
  const isSame = serverUrl === known.serverUrl
  if (isSame && (known.isLoading || (!isForced && Date.now() - known.askedAt < fresh))) return
  show({ isLoading: true, serverUrl, askedAt: Date.now(), release: isSame ? known.release : null })
  const answer = await api.getLatestRelease()
  if (known.serverUrl === serverUrl) show({ isLoading: false, release: withSafeLinks(answer) })
}

/** The answer comes from outside: only what leads to a page or a file on the web becomes a link. */
export function withSafeLinks(release: LatestReleaseInfo): LatestReleaseInfo {
  return {
    ...release,
    htmlUrl: isWebAddress(release.htmlUrl) ? release.htmlUrl : undefined,
    assets: release.assets?.filter(({ browserDownloadUrl }) => isWebAddress(browserDownloadUrl)),
  }
}

export function isWebAddress(address: unknown): address is string {
  return typeof address === 'string' && /^https?:\/\/[^\s/]/i.test(address) && URL.canParse(address)
}

/** The newest release that the server knows of: one answer for all who show it. null: not known yet. */
export function useLatestRelease() {
  const { release, isLoading } = useSyncExternalStore(subscribe, () => known)
  useEffect(() => {
    void ask()
  }, [])
  return { release, isLoading, reload: useCallback(() => void ask(true), []) }
}

/** Whether the server was told where releases are. A server that can't be asked says nothing about it. */
export const hasReleases = (release: LatestReleaseInfo | null): boolean =>
  release !== null && release.reason !== 'not_configured' && release.reason !== 'HTTP 404'
