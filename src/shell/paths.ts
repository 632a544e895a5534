import { getAuthToken } from '@/api/session'

const pathParameter = 'sornaAppPath'

/** The path of the page. Pages opened from a local file have it in their query. */
export function getAppPath(href: string = location.href): string {
  const url = new URL(href)
  if (url.protocol !== 'file:') return url.pathname
  try {
    const path = (url.searchParams.get(pathParameter) ?? '').trim()
    return new URL(addLeadingSlash(path), 'https://page.invalid').pathname
  } catch {
    return '/'
  }
}

export function buildAppPathUrl(path: string, href: string = location.href): string {
  const target = addLeadingSlash(path.trim())
  const url = new URL(href)
  if (url.protocol !== 'file:') return target
  if (target === '/') url.searchParams.delete(pathParameter)
  else url.searchParams.set(pathParameter, target)
  url.hash = ''
  return url.href
}

export function navigateToAppPath(path: string): void {
  location.assign(buildAppPathUrl(path))
}

/** The path to open after signing in. null unless it is a path of this site, so that links can't redirect elsewhere. */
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

export const publicNotebookAccessKey = (publicToken: string) => `sorna-public-notebook:${publicToken}`

export function matchPublicRoute(appPath: string): { matched: boolean; token?: string } {
  const match = /^\/public(?:\/([^/]*))?\/?$/.exec(appPath)
  if (!match) return { matched: false }
  return match[1] ? { matched: true, token: decodeSegment(match[1]) } : { matched: true }
}

/** Matches a shared note or an invitation to a notebook. Pass `location.pathname`, not the path of a local file. */
export function matchShareRoute(pagePath: string): { kind: 'note' | 'notebook'; token: string } | null {
  const match = /^\/(share|notebook-share)\/([\w-]+)$/.exec(pagePath)
  return match?.[2] ? { kind: match[1] === 'share' ? 'note' : 'notebook', token: match[2] } : null
}

/** Whether the page is open to visitors without an account. */
export const isGuestPage = () => matchPublicRoute(getAppPath()).matched || matchShareRoute(location.pathname) !== null

function decodeSegment(segment: string): string {
  try {
    return decodeURIComponent(segment)
  } catch {
    return segment
  }
}

const addLeadingSlash = (path: string) => (path.startsWith('/') ? path : `/${path}`)
