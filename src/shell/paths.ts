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

export function hasStoredToken(): boolean {
  try {
    return getAuthToken() !== null
  } catch {
    return false
  }
}

/** Where the session keeps the access token of a public notebook. */
export function publicNotebookAccessKey(publicToken: string): string {
  return `sorna-public-notebook:${publicToken}`
}

function withSlash(path: string): string {
  return path.startsWith('/') ? path : `/${path}`
}
