/*
 * Fetches the description of the latest release and turns it into the record that clients get.
 * `createReleases` holds the cached promise and its expiry, `readRelease` makes the request,
 * `readText` limits the size and `releaseOf` picks the usable fields. Failures are ordinary
 * results with a reason, so they are cached too, only for a shorter time.
 */
import type { LatestReleaseInfo, ReleaseAsset } from '@/api/records'
import { parseJson } from '../requests/json'

const requestTimeout = 5000
const maxDocumentSize = 2 ** 20
const releaseLifetime = 15 * 60_000
const failureLifetime = 60_000

/** All clients share one cached response. `address` is a setting of the server and may be private. */
export function createReleases(address: string | undefined): () => Promise<LatestReleaseInfo> {
  let cachedRelease: Promise<LatestReleaseInfo> | undefined
  let expiresAt = 0
  return async () => {
    if (!address) return { available: false, reason: 'not_configured' }
    if (cachedRelease && Date.now() < expiresAt) return cachedRelease
    // While the request runs, the entry can't expire, so later callers wait for the same promise.
    // The lifetime counts from the answer. This relies on `readRelease` never rejecting: otherwise
    // the failed promise would stay cached for ever.
    expiresAt = Number.POSITIVE_INFINITY
    cachedRelease = readRelease(address)
    const release = await cachedRelease
    expiresAt = Date.now() + (release.available ? releaseLifetime : failureLifetime)
    return release
  }
}

/** Never throws. The reason is public, so it doesn't contain the address. */
async function readRelease(address: string): Promise<LatestReleaseInfo> {
  // The time limit covers the whole exchange, including the download of the body.
  const signal = AbortSignal.timeout(requestTimeout)
  try {
    const response = await fetch(address, {
      signal,
      headers: { Accept: 'application/json', 'User-Agent': 'sorna-note' },
    })
    if (!response.ok) {
      // An unread body would keep the connection occupied.
      await response.body?.cancel()
      return { available: false, reason: `HTTP ${response.status}` }
    }
    const text = await readText(response)
    return (text !== undefined && releaseOf(text)) || { available: false, reason: 'unreadable' }
  } catch {
    // Errors while reading the body end here as well. The signal tells a timeout from other
    // failures.
    return { available: false, reason: signal.aborted ? 'timeout' : 'unreachable' }
  }
}

async function readText({ body }: Response): Promise<string | undefined> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body ?? []) {
    size += chunk.length
    // Exactly 2 ** 20 bytes still pass.
    if (size > maxDocumentSize) return undefined // leaving the loop ends the download
    chunks.push(chunk)
  }
  // Decoded only as a whole, because a chunk may end in the middle of a character.
  return Buffer.concat(chunks).toString('utf8')
}

/** The document has the format that code hosts use for releases. */
function releaseOf(text: string): LatestReleaseInfo | undefined {
  // `Object` turns null into an empty object and wraps plain values, so taking the fields apart
  // can't throw.
  const document: Record<string, unknown> = Object(parseJson(text))
  const { tag_name: tag, name, html_url: htmlUrl, tarball_url: sourceUrl, assets } = document
  // The tag is the only required field. Others of the wrong type are left out.
  if (typeof tag !== 'string' || !tag) return undefined
  return {
    available: true,
    version: tag.replace(/^v/i, ''),
    tag,
    ...(typeof name === 'string' && { name }),
    ...(typeof htmlUrl === 'string' && { htmlUrl }),
    ...(isSecureAddress(sourceUrl) && { sourceUrl }),
    assets: Array.isArray(assets) ? assets.flatMap(assetOf) : [],
  }
}

function isSecureAddress(value: unknown): value is string {
  // `new URL` throws on text that it can't parse, so `canParse` comes first.
  return typeof value === 'string' && URL.canParse(value) && new URL(value).protocol === 'https:'
}

function assetOf(value: unknown): ReleaseAsset[] {
  const { name, size, browser_download_url: browserDownloadUrl } = (value ?? {}) as Record<string, unknown>
  // The empty list makes `flatMap` skip this entry and keep the other assets.
  if (typeof name !== 'string' || typeof browserDownloadUrl !== 'string') return []
  return [{ name, size: typeof size === 'number' ? size : 0, browserDownloadUrl }]
}
