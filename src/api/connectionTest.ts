/*
 * Finds out whether a server can be reached and responds as expected, either with one request or
 * with a diagnosis in steps. Both ways send through `fetchWithin`, which gives `callServer` a time
 * limit and turns an abort into a `HeadTimeoutError`. Failures become results, so callers look at
 * `ok` instead of catching errors.
 */
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { callServer, isAbort } from './callServer'
import { normalizeServerUrl } from './serverAddress'

interface ConnectionTest {
  ok: boolean
  error?: string
  /** No response came, so further checks are pointless. */
  hasNoResponse?: boolean
}

const testTimeout = 5000
const probeTimeout = 8000

const probes = [
  ['api_health', '/health'],
  ['api_version', '/version'],
  ['api_auth', '/auth/register/config'],
] as const

/** Checks that the address belongs to a sorna-note server, before signing in. Never throws. */
export async function testServerConnection(serverAddress: string): Promise<ConnectionTest> {
  const url = `${serverAddress.replace(/\/+$/, '')}/api/health`
  try {
    const response = await fetchWithin(testTimeout, url)
    if (!response.ok) return { ok: false, error: `HTTP ${response.status}` }
    // A body that isn't JSON throws here and is handled by `catch`. `null` is valid JSON, hence
    // the optional access below.
    const body: { status?: unknown } | null = await response.json()
    return body?.status === 'ok' ? { ok: true } : { ok: false, error: 'Invalid response' }
  } catch (error) {
    const message = messageOf(error, String(error ?? '')) || t('api.noConnection')
    console.error('[api] testServerConnection failed', { url, error: message })
    if (error instanceof HeadTimeoutError) return { ok: false, error: t('login.timeout', { url }), hasNoResponse: true }
    return { ok: false, error: message + t('login.requestHint', { url }) }
  }
}

/**
 * Tells a missed time limit from other failures, since both checks have their own texts for it.
 */
class HeadTimeoutError extends Error {}

/** A GET whose response headers must arrive within the time limit. */
async function fetchWithin(timeout: number, url: string): Promise<Response> {
  try {
    // `read` returns the response at once, which ends the timer: the body is read later, outside
    // the time limit. With `token: null`, the user's token isn't sent to the address being
    // checked.
    return await callServer(url, { token: null, timeout }, (response) => response)
  } catch (error) {
    throw isAbort(error) ? new HeadTimeoutError() : error
  }
}

interface ConnectionCheckStep {
  step: 'url_format' | 'api_health' | 'api_version' | 'api_auth'
  ok: boolean
  detail: string
}

/** Checks a server address, as the user typed it, step by step. Never throws. */
export async function diagnoseConnection(text: string): Promise<ConnectionCheckStep[]> {
  const base = normalizeServerUrl(text)
  if (!base) return [{ step: 'url_format', ok: false, detail: t('api.check.badAddress') }]
  const steps: ConnectionCheckStep[] = [{ step: 'url_format', ok: true, detail: base }]
  // One after another, so the steps keep their order; `probe` returns failures as results, so the
  // next one still runs. If each reaches its limit, this takes 3 × 8 = 24 seconds.
  for (const [step, path] of probes) steps.push({ step, ...(await probe(`${base}/api${path}`)) })
  return steps
}

async function probe(url: string): Promise<Omit<ConnectionCheckStep, 'step'>> {
  try {
    const response = await fetchWithin(probeTimeout, url)
    const status = `HTTP ${response.status}`
    // HTML comes from a proxy, whatever its status.
    if (response.headers.get('content-type')?.includes('text/html')) {
      return { ok: false, detail: t('api.check.webPage', { status }) }
    }
    if (!response.ok) return { ok: false, detail: status }
    // Handles the parser's error here, since `catch` would show its message instead of
    // `api.check.notJson`. An empty body counts as not JSON too.
    const isJson = await response.json().then(
      () => true,
      () => false,
    )
    return { ok: isJson, detail: t(isJson ? 'api.check.json' : 'api.check.notJson', { status }) }
  } catch (error) {
    return { ok: false, detail: describeProbeFailure(error) }
  }
}

function describeProbeFailure(error: unknown): string {
  if (error instanceof HeadTimeoutError) return t('api.check.timeout', { seconds: probeTimeout / 1000 })
  const message = messageOf(error, '')
  // `toReadableError` has replaced the browser's message but kept the type, so network failures
  // can still be recognized.
  if (error instanceof TypeError) return t('api.check.network', { message })
  return message || t('api.check.unknown')
}
