import { normalizeServerUrl } from './serverAddress'

export interface ConnectionTest {
  ok: boolean
  error?: string
}

export interface ConnectionCheckStep {
  step: 'url_format' | 'api_health' | 'api_version' | 'api_auth'
  ok: boolean
  detail: string
}

const TEST_LIMIT = 5000
const PROBE_LIMIT = 8000

const PROBES = [
  ['api_health', '/health'],
  ['api_version', '/version'],
  ['api_auth', '/auth/register/config'],
] as const

class HeadTimeout extends Error {}

/** A plain GET whose answer must begin within the limit. */
async function fetchWithin(limit: number, url: string): Promise<Response> {
  const controller = new AbortController()
  const timer = setTimeout(() => controller.abort(), limit)
  try {
    return await fetch(url, { signal: controller.signal })
  } catch (error) {
    throw controller.signal.aborted ? new HeadTimeout() : error
  } finally {
    clearTimeout(timer)
  }
}

/** Asks a server whether it is one of ours, before anybody signs in to it. Never fails. */
export async function testServerConnection(serverAddress: string): Promise<ConnectionTest> {
  const url = `${serverAddress.replace(/\/+$/, '')}/api/health`
  try {
    const response = await fetchWithin(TEST_LIMIT, url)
    if (!response.ok) return { ok: false, error: `HTTP ${response.status}` }
    const body: { status?: unknown } | null = await response.json()
    return body?.status === 'ok' ? { ok: true } : { ok: false, error: 'Invalid response' }
  } catch (error) {
    const message = (error instanceof Error ? error.message : String(error ?? '')) || '连接失败'
    console.error('[api] testServerConnection failed', { url, error: message })
    if (error instanceof HeadTimeout) return { ok: false, error: `连接超时：${url}` }
    return { ok: false, error: `${message}（请求：${url}；请检查服务器地址、CORS/CSP、证书或 /api 反代）` }
  }
}

/** Finds out, step by step, what is wrong with an address as somebody typed it. Never fails. */
export async function diagnoseConnection(text: string): Promise<ConnectionCheckStep[]> {
  const base = normalizeServerUrl(text)
  if (!base) return [{ step: 'url_format', ok: false, detail: '服务器地址格式无效或为空' }]
  const steps: ConnectionCheckStep[] = [{ step: 'url_format', ok: true, detail: base }]
  for (const [step, path] of PROBES) steps.push({ step, ...(await probe(`${base}/api${path}`)) })
  return steps
}

async function probe(url: string): Promise<Omit<ConnectionCheckStep, 'step'>> {
  try {
    const response = await fetchWithin(PROBE_LIMIT, url)
    const status = `HTTP ${response.status}`
    // A page in place of an answer, whatever its status, comes from the proxy.
    if (response.headers.get('content-type')?.includes('text/html')) {
      return { ok: false, detail: `返回了 HTML（${status}），反代可能没有转发 /api 路径` }
    }
    if (!response.ok) return { ok: false, detail: status }
    const isJson = await response.json().then(
      () => true,
      () => false,
    )
    return { ok: isJson, detail: isJson ? `${status}，JSON 正常` : `${status}，但返回内容不是有效 JSON` }
  } catch (error) {
    return { ok: false, detail: describeProbeFailure(error) }
  }
}

function describeProbeFailure(error: unknown): string {
  if (error instanceof HeadTimeout) return `请求超时（${PROBE_LIMIT / 1000}s）`
  const message = error instanceof Error ? error.message : ''
  if (error instanceof TypeError) return `网络错误：${message}（可能为 CORS / Mixed Content / 证书问题）`
  return message || '未知错误'
}
