import { announce } from '@/lib/events'
import { isDesktopApp } from '@/platform/desktopBridge'
import { isNativeApp } from '@/platform/nativeApp'
import { getAuthToken } from './session'

export interface ServerUrlParts {
  protocol: 'http' | 'https'
  /** IPv6 addresses are in square brackets. */
  host: string
  /** Empty: the default port. */
  port: string
  /** Empty, or beginning with "/". */
  path: string
}

export const SERVER_URL_CHANGED_EVENT = 'sorna:server-url-changed'
const serverUrlKey = 'sorna-server-url'
export const emptyServer: ServerUrlParts = { protocol: 'http', host: '', port: '', path: '' }

export function bracketIpv6Host(text: string): string {
  const host = text.trim()
  if (host.startsWith('[') && host.endsWith(']')) return host
  return isIpv6LikeHost(host) ? `[${host}]` : host
}

function isIpv6LikeHost(text: string): boolean {
  const host = text.trim()
  return host.startsWith('[') ? host.includes(']') : host.split(':').length > 2
}

/** Normalizes a server URL: scheme, host, port and path, without `/api`. '' if invalid. */
export function normalizeServerUrl(value: string | null | undefined): string {
  const trimmed = (value ?? '').trim()
  if (!trimmed || trimmed === 'null' || trimmed === 'undefined' || trimmed.startsWith('file:')) return ''
  const text = dropIpv6Prefix(trimmed)
  if (!text) return ''
  const scheme = /^(https?):\/\//i.exec(text)
  const [rawAuthority, suffix] = splitAuthority(scheme ? text.slice(scheme[0].length) : text)
  const authority = rawAuthority.trim()
  if (!authority) return ''
  const host = authority.startsWith('[') ? authority : bracketIpv6Host(authority)
  const url = parseUrl(`${scheme?.[1]?.toLowerCase() ?? 'http'}://${host}${suffix}`)
  if (!url?.hostname) return ''
  return `${url.protocol}//${url.host}${cleanPath(url.pathname)}`
}

function splitAuthority(text: string): [authority: string, suffix: string] {
  const end = text.search(/[/?#]/)
  return end === -1 ? [text, ''] : [text.slice(0, end), text.slice(end)]
}

/** Removes the prefix length of a pasted IPv6 address (fe80::1/64). '' if the length is invalid. */
function dropIpv6Prefix(text: string): string {
  const ending = /\/(\d{1,3})\/?$/.exec(text)
  if (!ending) return text
  const withoutPrefix = text.slice(0, ending.index)
  const [authority] = splitAuthority(withoutPrefix.replace(/^https?:\/\//i, ''))
  if (!isIpv6LikeHost(authority)) return text
  return Number(ending[1]) <= 128 ? withoutPrefix : ''
}

function cleanPath(path: string): string {
  const apiIndex = path.search(/\/api(?=\/|$)/)
  return (apiIndex === -1 ? path : path.slice(0, apiIndex)).replace(/\/+$/, '')
}

export function extractServerHost(value: string): string {
  const trimmed = value.trim()
  if (/^https?:\/\//i.test(trimmed)) return parseUrl(normalizeServerUrl(trimmed))?.hostname ?? ''
  const [host] = splitAuthority(dropIpv6Prefix(trimmed).replace(/^\/\//, ''))
  if (host.startsWith('[')) return host.slice(0, host.indexOf(']') + 1)
  return isIpv6LikeHost(host) ? bracketIpv6Host(host) : host.replace(/:\d+$/, '')
}

export function parseServerUrl(value: string | null | undefined): ServerUrlParts {
  const url = parseUrl(normalizeServerUrl(value))
  if (!url) return { ...emptyServer }
  return {
    protocol: url.protocol === 'https:' ? 'https' : 'http',
    host: url.hostname,
    port: url.port,
    path: cleanPath(url.pathname),
  }
}

export function buildServerUrl(parts: ServerUrlParts): string {
  const host = extractServerHost(parts.host)
  if (!host) return ''
  const port = /^\d+$/.test(parts.port.trim()) ? `:${parts.port.trim()}` : ''
  const path = parts.path.replace(/\/+$/, '')
  return normalizeServerUrl(`${parts.protocol}://${host}${port}${path && !path.startsWith('/') ? '/' : ''}${path}`)
}

function parseUrl(text: string): URL | null {
  try {
    return new URL(text)
  } catch {
    return null
  }
}

/** Whether the URL names this device. Attachments and uploads use wider checks of their own. */
export function isLoopbackServerUrl(address: string): boolean {
  return ['127.0.0.1', 'localhost', '::1', '[::1]'].includes(parseUrl(address)?.hostname ?? '')
}

/** A phone can't reach the server by its own loopback address. */
export const isAndroidInvalidServerUrl = (address: string) => !parseUrl(address) || isLoopbackServerUrl(address)

export const isNativeMobileShell = () => isNativeApp()

/** Whether the server was chosen by a link to this page and hasn't been confirmed by the user. */
export function isServerNamedByLink(address: string): boolean {
  const stored = normalizeServerUrl(localStorage.getItem(serverUrlKey))
  const isPageOrigin = parseUrl(address)?.origin === location.origin
  return !isShellPage() && !isPageOrigin && address !== stored && address === readQueryServerUrl()
}

const isShellPage = () => isDesktopApp() || isNativeApp() || location.protocol === 'file:'

/**
 * The server URL that a shell passes in the page's query. On ordinary web pages, anyone can put it into a link: there
 * it is ignored while a token is stored, which would otherwise be sent to a foreign server.
 */
function readQueryServerUrl(): string {
  if (typeof window === 'undefined') return ''
  if (!isShellPage() && getAuthToken()) return ''
  const query = new URLSearchParams(location.search)
  return normalizeServerUrl(query.get('serverUrl') || query.get('sorna-server-url'))
}

/** '' means the page's own origin. */
export function getServerUrl(): string {
  const query = readQueryServerUrl()
  const stored = localStorage.getItem(serverUrlKey) ?? ''
  return prefersQuery(query, stored) ? query : normalizeServerUrl(stored)
}

const prefersQuery = (query: string, stored: string) => query !== '' && (stored === '' || isLoopbackServerUrl(stored))

export const getBaseUrl = () => `${getServerUrl()}/api`

export function setServerUrl(value: string): void {
  const serverUrl = normalizeServerUrl(value)
  if (!serverUrl) return
  storeServerUrl(serverUrl)
  announceServerUrl(serverUrl)
}

export function clearServerUrl(): void {
  try {
    localStorage.removeItem(serverUrlKey)
  } catch {
    // Without storage, nothing was stored.
  }
  announceServerUrl('')
}

function storeServerUrl(serverUrl: string): void {
  try {
    if (serverUrl) localStorage.setItem(serverUrlKey, serverUrl)
    else localStorage.removeItem(serverUrlKey)
  } catch {
    // The URL then comes from the page's query, or must be entered again.
  }
}

function announceServerUrl(serverUrl: string): void {
  announce(SERVER_URL_CHANGED_EVENT, { serverUrl })
}
