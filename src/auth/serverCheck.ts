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

/** `idle`: not tested since the last edit. */
export type ConnectionStatus = 'idle' | 'checking' | 'ok' | 'fail'

const lastGoodKey = 'sorna-server-url-last'
let question: Promise<boolean> | null = null

/** Where the page starts: the stored server, the last one that answered, or in the desktop shell the page's own. */
export function initialServer(): { parts: ServerUrlParts; status: ConnectionStatus } {
  const known = getServerUrl() || readLocalStorage(lastGoodKey)
  if (known) return { parts: parseServerUrl(known), status: 'ok' }
  const isOwnServer = getDesktopBridge()?.isDesktop && location.origin.startsWith('http')
  return { parts: isOwnServer ? parseServerUrl(location.origin) : emptyServer, status: 'idle' }
}

/** Only a server that answered its health check becomes the current one. */
export async function checkServer(parts: ServerUrlParts): Promise<{ url: string } | { error: string }> {
  const url = buildServerUrl(parts)
  if (!url) return { error: t('auth.serverRequired') }
  if (isServerNamedByLink(url) && !(await confirmLinkedServer(url))) return { error: t('auth.serverRequired') }
  const test = await testServerConnection(url)
  if (!test.ok) {
    // The test's own message may be a parser's: the diagnosis knows what a web page in place of an answer means.
    const steps = test.isSilent ? [] : await diagnoseConnection(url)
    return { error: steps.find(({ ok }) => !ok)?.detail || test.error || t('server.connectFailed') }
  }
  chooseServer(url)
  return { url }
}

/** It has answered: it is the current one, and the one that the next sign-in begins with. */
export function chooseServer(url: string): void {
  setServerUrl(url)
  writeLocalStorage(lastGoodKey, url)
}

/** Browsers fill in the password of this site, whichever server it goes to. Leaving the address field asks, too. */
function confirmLinkedServer(url: string): Promise<boolean> {
  question ??= showConfirmDialog({
    title: t('login.linkedServer.title', { server: url }),
    description: t('login.linkedServer.description', { here: location.host }),
    danger: true,
  }).finally(() => {
    question = null
  })
  return question
}

export function formatServerInput({ host, port, path }: ServerUrlParts): string {
  return `${bracketIpv6Host(host)}${port && `:${port}`}${path}`
}

/** A scheme in the text wins over the selected one. null: no host can be read from the text. */
export function splitServerInput(text: string, protocol: ServerUrlParts['protocol']): ServerUrlParts | null {
  const typed = text.trim()
  if (!typed) return null
  const parts = parseServerUrl(hasScheme(typed) ? typed : `${protocol}://${typed}`)
  return parts.host ? parts : null
}

export const hasScheme = (text: string): boolean => /^https?:\/\//i.test(text.trim())
