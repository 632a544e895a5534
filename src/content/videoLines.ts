/** A video in a Markdown note, alone on its line: `@[video](address "name")`. */
export interface VideoLine {
  /**
   * Position after the indentation.
   */
  from: number
  /** Exclusive. */
  to: number
  /**
   * Address for playback. For attachments it has the `inline` parameter, which `originalUrl` keeps
   * only if it was written there.
   */
  src: string
  originalUrl: string
  name: string
}

/**
 * The address may contain parentheses, since the last one must be followed by the end of the line.
 * `\r?` accepts Windows line breaks.
 */
const videoLine = /^([ \t]*)@\[video\]\(\s*(\S+?)(?:\s+"((?:\\.|[^"\\])*)")?\s*\)[ \t]*\r?$/gm
const videoExtensions = new Set(['mp4', 'webm', 'ogg', 'ogv', 'm4v', 'mov'])

/** Also returns matches inside code. */
export function findVideoLines(text: string): VideoLine[] {
  if (!text.includes('@[video](')) return []
  return [...text.matchAll(videoLine)].flatMap((match) => {
    const [line, indent = '', address = '', name] = match
    const src = playableAddress(address)
    const from = match.index + indent.length
    return src
      ? [{ from, to: from + line.trim().length, src, originalUrl: address, name: videoName(address, name) }]
      : []
  })
}

/** Adds the parameter with which the server displays a file instead of downloading it. */
export function toInlineAttachmentUrl(url: string): string {
  if (!url.startsWith('/api/attachments/')) return url
  // The parameter must precede the fragment: `/api/attachments/1?x=1#t=5` becomes
  // `/api/attachments/1?x=1&inline=1#t=5`.
  const end = url.includes('#') ? url.indexOf('#') : url.length
  const address = url.slice(0, end)
  if (/[?&]inline=1(?:&|$)/.test(address)) return url
  return `${address}${address.includes('?') ? '&' : '?'}inline=1${url.slice(end)}`
}

function playableAddress(address: string): string | null {
  if (address.startsWith('/api/attachments/')) return toInlineAttachmentUrl(address)
  if (!/^https?:/i.test(address) || !URL.canParse(address)) return null
  const extension = /\.([^./]*)$/.exec(new URL(address).pathname)?.[1]?.toLowerCase()
  return extension && videoExtensions.has(extension) ? address : null
}

function videoName(address: string, quoted: string | undefined): string {
  if (quoted) return quoted.replace(/\\(["\\])/g, '$1')
  const last = address
    .replace(/[?#].*$/, '')
    .split('/')
    .filter(Boolean)
    .at(-1)
  try {
    return decodeURIComponent(last ?? '') || 'video'
  } catch {
    // Malformed escapes such as `100%.mp4` make the decoding throw; the name is then shown
    // undecoded.
    return last ?? 'video'
  }
}
