let getServerUrl = () => ''

/** Call when the application starts. The server converts notes with this module, too, and loads nothing of `src/api`. */
export function provideServerUrl(getUrl: () => string): void {
  getServerUrl = getUrl
}

/** Excludes this page's and the server's origin: a frame with scripts could access the session there. */
export function isFrameableAddress(address: string): boolean {
  const url = parseHttpUrl(address.trim())
  return !!url && url.host !== globalThis.location?.host && url.host !== parseHttpUrl(getServerUrl())?.host
}

export function parseHttpUrl(address: string): URL | null {
  // `new URL` also accepts "https:path", which browsers resolve relative to the page.
  if (!/^https?:\/\//i.test(address) || !URL.canParse(address)) return null
  return new URL(address)
}
