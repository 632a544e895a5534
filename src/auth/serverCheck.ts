import { getServerUrl, setServerUrl } from '@/api'
import { diagnoseConnection, testServerConnection } from '@/api/connectionTest'
import {
  bracketIpv6Host,
  buildServerUrl,
  emptyServer,
  isServerNamedByLink,
  parseServerUrl,
  type ServerUrlParts,
} from '@/api/serverAddress'
import { t } from '@/i18n'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { getDesktopBridge } from '@/platform/desktopBridge'
import { showConfirmDialog } from '@/shell/feedback'
import './texts'

/** `idle`: not checked since the last edit. */
export type ConnectionStatus = 'idle' | 'checking' | 'ok' | 'fail'

const lastServerKey = 'sorna-server-url-last'
let pendingQuestion: Promise<boolean> | null = null

/** The stored server, the last working one, or the page's own in the desktop shell. */
export function getInitialServer(): { parts: ServerUrlParts; status: ConnectionStatus } {
  const known = getServerUrl() || readLocalStorage(lastServerKey)
  if (known) return { parts: parseServerUrl(known), status: 'ok' }
  const isOwnServer = getDesktopBridge()?.isDesktop && location.origin.startsWith('http')
  return { parts: isOwnServer ? parseServerUrl(location.origin) : emptyServer, status: 'idle' }
}

/** Runs the health check, and makes the server the current one if it succeeds. */
export async function checkServer(parts: ServerUrlParts): Promise<{ url: string } | { error: string }> {
  const url = buildServerUrl(parts)
  if (!url) return { error: t('auth.serverRequired') }
  if (isServerNamedByLink(url) && !(await confirmLinkedServer(url))) return { error: t('auth.serverRequired') }
  const test = await testServerConnection(url)
  if (!test.ok) {
    // The diagnosis has better messages, for instance if the server returned a web page.
    const steps = test.hasNoResponse ? [] : await diagnoseConnection(url)
    return { error: steps.find(({ ok }) => !ok)?.detail || test.error || t('server.connectFailed') }
  }
  chooseServer(url)
  return { url }
}

/** Makes the server the current one, and the default of the next sign-in. */
export function chooseServer(url: string): void {
  setServerUrl(url)
  writeLocalStorage(lastServerKey, url)
}

/** Asks first, since browsers fill in this site's password for any server that a link names. */
function confirmLinkedServer(url: string): Promise<boolean> {
  pendingQuestion ??= showConfirmDialog({
    title: t('login.linkedServer.title', { server: url }),
    description: t('login.linkedServer.description', { here: location.host }),
    danger: true,
  }).finally(() => {
    pendingQuestion = null
  })
  return pendingQuestion
}

export function formatServerInput({ host, port, path }: ServerUrlParts): string {
  return `${bracketIpv6Host(host)}${port && `:${port}`}${path}`
}

/** A scheme in the text overrides `protocol`. null: the text contains no host. */
export function splitServerInput(text: string, protocol: ServerUrlParts['protocol']): ServerUrlParts | null {
  const typed = text.trim()
  if (!typed) return null
  const parts = parseServerUrl(hasScheme(typed) ? typed : `${protocol}://${typed}`)
  return parts.host ? parts : null
}

export const hasScheme = (text: string): boolean => /^https?:\/\//i.test(text.trim())
