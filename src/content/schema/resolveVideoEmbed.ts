/*
 * Turns the address of a video into something a frame or video element can load. Uploads and files
 * are recognized by their extension; other web addresses go to the platform functions in turn, and
 * the first result wins. Each function checks the host, returns player addresses as they are, and
 * builds a player URL from the id in a page address.
 */
import { parseHttpUrl } from './isFrameableAddress'

interface VideoEmbed {
  /** `iframe`: a platform's player page. `file`: a URL for a video element. */
  kind: 'iframe' | 'file'
  /**
   * For files and player addresses, this is the input, trimmed and with its protocol added.
   */
  embedUrl: string
  platform: 'bilibili' | 'youtube' | 'tencent' | 'vimeo' | 'file'
}

/**
 * The extension must end the address or be followed by a query.
 */
const videoFile = /\.(?:mp4|webm|ogg|ogv|m4v|mov)(?:\?.*)?$/i

/** Embed codes often omit the protocol, such as those of Bilibili. */
export const withProtocol = (address: string): string => address.replace(/^\/\//, 'https://')

/** Resolves the URL of a video page, player or file. Returns null for all others. */
export function resolveVideoEmbed(text: string): VideoEmbed | null {
  const address = withProtocol(text.trim())
  if (!address) return null
  const file: VideoEmbed = { kind: 'file', embedUrl: address, platform: 'file' }
  // Must precede `parseHttpUrl`, which rejects paths without a protocol.
  if (address.startsWith('/api/attachments/') && videoFile.test(address)) return file
  const url = parseHttpUrl(address)
  if (!url) return null
  // Precedes the platforms, so a video file on one of their hosts is played as a file.
  if (videoFile.test(address)) return file
  for (const resolvePlatform of [bilibili, youtube, tencent, vimeo]) {
    const embed = resolvePlatform(url, address)
    if (embed) return { kind: 'iframe', ...embed }
  }
  return null
}

type PlatformEmbed = Omit<VideoEmbed, 'kind'>

function bilibili(url: URL, address: string): PlatformEmbed | null {
  if (!belongsTo(url, 'bilibili.com')) return null
  const id = /\/video\/(bv[a-z0-9]+|av\d+)/i.exec(url.pathname)?.[1]
  if (id) {
    const page = url.searchParams.get('p')
    // `/video/BV1xx?p=2` gives `bvid=BV1xx&page=2`, and `av170001` gives `aid=170001`. A missing
    // or empty `p` adds no page.
    const query = [
      /^av/i.test(id) ? `aid=${id.slice(2)}` : `bvid=${id}`,
      ...(page ? [`page=${encodeURIComponent(page)}`] : []),
      'autoplay=0&high_quality=1',
    ].join('&')
    return { embedUrl: `https://player.bilibili.com/player.html?${query}`, platform: 'bilibili' }
  }
  return belongsTo(url, 'player.bilibili.com') ? { embedUrl: address, platform: 'bilibili' } : null
}

function youtube(url: URL, address: string): PlatformEmbed | null {
  // This domain isn't a subdomain of `youtube.com`, so the check below would reject it.
  if (belongsTo(url, 'youtube-nocookie.com')) {
    return url.pathname.startsWith('/embed/') ? { embedUrl: address, platform: 'youtube' } : null
  }
  const isShort = belongsTo(url, 'youtu.be')
  if (!isShort && !belongsTo(url, 'youtube.com')) return null
  // The path starts with a slash, so the first part is empty and is dropped: `/abc` gives `abc`.
  const segments = url.pathname.split('/').slice(1)
  if (!isShort && segments[0] === 'embed' && segments[1]) return { embedUrl: address, platform: 'youtube' }
  // Short links have the id in the path, watch pages in `v`. An empty id ends in `null` below.
  const id = isShort ? segments[0] : url.searchParams.get('v')
  if (!id) return null
  return { embedUrl: `https://www.youtube-nocookie.com/embed/${encodeURIComponent(id)}`, platform: 'youtube' }
}

function tencent(url: URL, address: string): PlatformEmbed | null {
  if (!belongsTo(url, 'v.qq.com')) return null
  if (url.pathname === '/txp/iframe/player.html') return { embedUrl: address, platform: 'tencent' }
  // `/x/cover/abc/def123.html` gives `def123`. The second pattern accepts cover pages without
  // `.html`.
  const id =
    /\/(?:cover\/[^/]+|page)\/([a-z0-9]+)\.html/i.exec(url.pathname)?.[1] ??
    /\/x\/cover\/[^/]+\/([a-z0-9]+)/i.exec(url.pathname)?.[1]
  return id ? { embedUrl: `https://v.qq.com/txp/iframe/player.html?vid=${id}`, platform: 'tencent' } : null
}

function vimeo(url: URL): PlatformEmbed | null {
  // Takes the first path segment that starts with digits: `/channels/x/123` gives `123`, `/about`
  // nothing.
  const id = belongsTo(url, 'vimeo.com') ? /\/(\d+)/.exec(url.pathname)?.[1] : undefined
  return id ? { embedUrl: `https://player.vimeo.com/video/${id}`, platform: 'vimeo' } : null
}

function belongsTo(url: URL, domain: string): boolean {
  const host = url.hostname.toLowerCase()
  // The dot admits subdomains such as `m.bilibili.com`, but not `notyoutube.com` for
  // `youtube.com`.
  return host === domain || host.endsWith(`.${domain}`)
}
