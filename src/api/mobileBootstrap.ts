import { on } from '@/lib/events'
import { wait } from '@/lib/wait'
import { isAndroidApp } from '@/platform/nativeApp'
import { parseAddress } from './attachmentAccess'
import { type FetchMiddleware, installFetchMiddleware, readFetchArguments } from './middleware'
import { type RealtimeMessageType, realtimeClient } from './realtime'
import type { MobileBootstrap } from './records'
import { getBaseUrl } from './serverAddress'
import { personalWorkspace } from './session'

/*
 * At start, a phone needs several short lists. On a slow connection, one request for all of them is faster: its
 * response answers the separate reads for a short time. Reads with `cache: 'no-store'` always go to the server. Notes
 * are loaded separately (`spaceListing.ts`).
 */

interface BootstrapClient {
  flag: string
  headerValue: string
  logPrefix: string
}

interface BootstrapRead {
  /** Reads with other parameters go to the server. */
  parameters: string[]
  /** undefined: ask the server. */
  answer(record: MobileBootstrap): unknown
  maxAge?: number
}

interface CacheEntry {
  settled: Promise<void>
  /** undefined while loading, and after a failure. */
  record?: MobileBootstrap
  settledAt?: number
}

const androidApp: BootstrapClient = {
  flag: '__sornaMobileStartupBridgeInstalled',
  headerValue: 'hit',
  logPrefix: '[mobile-startup]',
}
const phoneBrowser: BootstrapClient = {
  flag: '__sornaMobileWebStartupBridgeInstalled',
  headerValue: 'web-hit',
  logPrefix: '[mobile-web-startup]',
}

const defaultMaxAge = 20_000
const retryDelay = 8000
/** Milliseconds until the response headers must arrive. After that, the lists are loaded one by one. */
const answerTimeout = 10_000
/** Milliseconds that a read waits for the combined response before it asks the server itself. */
const listTimeout = 1500

const bootstrapReads: Partial<Record<string, BootstrapRead>> = {
  '/notebooks': { parameters: ['workspaceId'], answer: ({ notebooks }) => notebooks },
  '/tags': { parameters: ['workspaceId'], answer: ({ tags }) => tags },
  '/shares/status/batch': { parameters: [], answer: ({ sharedNoteIds }) => sharedNoteIds, maxAge: 300_000 },
  '/notebooks/shared-with-me': { parameters: [], answer: ({ sharedNotebooks }) => sharedNotebooks },
  '/user-preferences': { parameters: [], answer: ({ preferences }) => preferences },
}

/** Realtime messages after which the lists may have changed. */
const invalidatingMessages: readonly RealtimeMessageType[] = [
  'open',
  'note:updated',
  'note:deleted',
  'notes:deleted',
  'note:list-updated',
  'notes:imported',
  'workspace:updated',
]

const entries = new Map<string, CacheEntry>()
let isStarting = true

export function installMobileStartupBootstrap(): void {
  if (isAndroidApp()) installFetchMiddleware(androidApp.flag, answerFromBootstrap(androidApp))
}

export function installMobileWebStartupBootstrap(): void {
  if (isMobileWebClient()) installFetchMiddleware(phoneBrowser.flag, answerFromBootstrap(phoneBrowser))
}

/** A phone or a tablet outside the Android app. */
function isMobileWebClient(): boolean {
  if (isAndroidApp()) return false
  const matches = (query: string) => !!window.matchMedia?.(query).matches
  const { userAgentData, standalone, userAgent, maxTouchPoints } = navigator as Navigator & {
    userAgentData?: { mobile?: boolean }
    standalone?: boolean
  }
  if (userAgentData?.mobile || /Android|iPhone|iPad|iPod|IEMobile|Opera Mini|Mobile/i.test(userAgent)) return true
  if (standalone || matches('(display-mode: standalone)')) return true
  return maxTouchPoints > 0 && matches('(pointer: coarse)') && window.innerWidth <= 900
}

function answerFromBootstrap({ headerValue, logPrefix }: BootstrapClient): FetchMiddleware {
  return (next) => {
    for (const message of invalidatingMessages) realtimeClient.on(message, clearBootstrapCache)
    on('sorna:token-changed', () => {
      clearBootstrapCache()
      isStarting = true
    })
    return async (input, init) => {
      const { address, method, headers, credentials, cache, signal } = readFetchArguments(input, init)
      const url = parseAddress(address)
      const base = parseAddress(getBaseUrl())
      if (!url || !base || !url.href.startsWith(`${base.href}/`)) return next(input, init)
      if (!['GET', 'HEAD', 'OPTIONS'].includes(method)) {
        clearBootstrapCache()
        // A response requested during the write may lack its result.
        return next(input, init).finally(clearBootstrapCache)
      }
      const path = url.pathname.slice(base.pathname.length)
      const query = url.searchParams
      const read = method === 'GET' ? bootstrapReads[path] : undefined
      const needsServer = !read || [...query.keys()].some((name) => !read.parameters.includes(name))
      if (needsServer || cache === 'no-store') return next(input, init)
      const entry = await findEntry(base.href, query.get('workspaceId') || personalWorkspace, {
        send: (address, call) => next(address, { headers, credentials, ...call }),
        logPrefix,
        token: headers.get('Authorization'),
        maxAge: read.maxAge ?? defaultMaxAge,
      })
      const answer = entry?.record && read.answer(entry.record)
      if (!answer || signal?.aborted) return next(input, init)
      return new Response(JSON.stringify(answer), {
        headers: {
          'Content-Type': 'application/json; charset=utf-8',
          'Cache-Control': 'private, no-store',
          'X-Sorna-Mobile-Bootstrap': headerValue,
        },
      })
    }
  }
}

/** Reads that are waiting still get their response. Later reads go to the server. */
export function clearBootstrapCache(): void {
  isStarting = false
  entries.clear()
}

interface RecordRequest {
  send: typeof fetch
  logPrefix: string
  /** Separates the cached lists of different sign-ins. */
  token: string | null
  maxAge: number
}

async function findEntry(base: string, workspaceId: string, request: RecordRequest): Promise<CacheEntry | null> {
  const key = [base, workspaceId, request.token].join('|')
  let entry = entries.get(key)
  const age = entry?.settledAt ? Date.now() - entry.settledAt : 0
  if (age >= retryDelay && !entry?.record) entry = undefined
  if (!entry) {
    // After the start, a single list is loaded by itself.
    if (!isStarting) return null
    entry = requestEntry(base, workspaceId, request)
    entries.set(key, entry)
  }
  await Promise.race([entry.settled, wait(listTimeout)])
  return age < request.maxAge ? entry : null
}

function requestEntry(base: string, workspaceId: string, { send, logPrefix }: RecordRequest): CacheEntry {
  const entry: CacheEntry = { settled: Promise.resolve() }
  async function load(): Promise<void> {
    try {
      entry.record = await readRecord(await requestRecord(send, base, workspaceId), workspaceId)
    } catch (error) {
      console.warn(`${logPrefix} compact bootstrap unavailable; using normal APIs`, error)
    }
    entry.settledAt = Date.now()
  }
  entry.settled = load()
  return entry
}

async function requestRecord(send: typeof fetch, base: string, workspaceId: string): Promise<Response> {
  const address = `${base}/user-preferences/mobile-bootstrap?${new URLSearchParams({ workspaceId, notes: '0' })}`
  const controller = new AbortController()
  const timer = setTimeout(() => controller.abort(), answerTimeout)
  const responding = send(address, { cache: 'no-store', signal: controller.signal })
  const response = await responding.finally(() => clearTimeout(timer))
  if (!response.ok) throw new Error(`Mobile bootstrap failed: HTTP ${response.status}`)
  return response
}

async function readRecord(response: Response, workspaceId: string): Promise<MobileBootstrap> {
  const record: MobileBootstrap | null = await response.json()
  const isValid =
    record?.schemaVersion === 1 &&
    record.workspaceId === workspaceId &&
    [record.notebooks, record.tags].every(Array.isArray)
  if (!isValid) throw new Error('Mobile bootstrap returned an invalid payload')
  return record
}
