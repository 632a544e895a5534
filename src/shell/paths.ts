import { getAuthToken } from '@/api/session'

const pathParameter = 'sornaAppPath'

/** The page's path. A page opened from a file carries it in its query. */
export function getAppPath(address: string = location.href): string {
  const url = new URL(address)
  if (url.protocol !== 'file:') return url.pathname
  try {
    const path = (url.searchParams.get(pathParameter) ?? '').trim()
    return new URL(withSlash(path), 'https://page.invalid').pathname
  } catch {
    return '/'
  }
}

export function buildAppPathUrl(path: string, address: string = location.href): string {
  const target = withSlash(path.trim())
  const url = new URL(address)
  if (url.protocol !== 'file:') return target
  if (target === '/') url.searchParams.delete(pathParameter)
  else url.searchParams.set(pathParameter, target)
  url.hash = ''
  return url.href
}

export function navigateToAppPath(path: string): void {
  location.assign(buildAppPathUrl(path))
}

/** Where to go after signing in: a path of this site, and nothing that could lead elsewhere. */
export function readRedirect(search: string): string | null {
  const target = new URLSearchParams(search).get('redirect') ?? ''
  return /^\/(?!\/)[\w\-./?&=%#]*$/.test(target) ? target : null
}

export function hasStoredToken(): boolean {
  try {
    return getAuthToken() !== null
  } catch {
    return false
  }
}

/** Where the session keeps the access token of a public notebook. */
export const publicNotebookAccessKey = (publicToken: string) => `sorna-public-notebook:${publicToken}`

/** The public space: its index, or the notebook of a token. */
export function matchPublicRoute(appPath: string): { matched: boolean; token?: string } {
  const found = /^\/public(?:\/([^/]*))?\/?$/.exec(appPath)
  if (!found) return { matched: false }
  return found[1] ? { matched: true, token: decodeSegment(found[1]) } : { matched: true }
}

/** A shared note, or the invitation to a notebook. Tested on the page's own path, never on that of a file. */
export function matchShareRoute(pagePath: string): { kind: 'note' | 'notebook'; token: string } | null {
  const found = /^\/(share|notebook-share)\/([\w-]+)$/.exec(pagePath)
  return found?.[2] ? { kind: found[1] === 'share' ? 'note' : 'notebook', token: found[2] } : null
}

function decodeSegment(segment: string): string {
  try {
    return decodeURIComponent(segment)
  } catch {
    return segment
  }
}

const withSlash = (path: string) => (path.startsWith('/') ? path : `/${path}`)
