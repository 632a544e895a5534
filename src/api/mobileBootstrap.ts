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
 * A phone begins with half a dozen short lists, and each has to cross a slow line. The first read asks for all of them at
 * once, in one record, which answers the others for a short time. Whoever has to know what the server says now reads with
 * `cache: 'no-store'`. The notes come in an answer of their own (`spaceListing.ts`).
 */

interface Look {
  flag: string
  marker: string
  tag: string
}

interface AnsweredRead {
  /** A read with any other parameter is the server's business. */
  parameters: string[]
  /** undefined: the record can't say. */
  answer(record: MobileBootstrap): unknown
  maxAge?: number
}

interface Entry {
  settled: Promise<void>
  /** Missing until it has come, and after a failure. */
  record?: MobileBootstrap
  settledAt?: number
}

const inAndroidApp: Look = { flag: '__sornaMobileStartupBridgeInstalled', marker: 'hit', tag: '[mobile-startup]' }
const inPhoneBrowser: Look = {
  flag: '__sornaMobileWebStartupBridgeInstalled',
  marker: 'web-hit',
  tag: '[mobile-web-startup]',
}

const usualMaxAge = 20_000
const retryDelay = 8000
/** Without an answer until then, the lists come one by one. What has begun to arrive may take its time. */
const answerTimeout = 10_000
/** Nobody waits longer for the record than for a list. */
const listTimeout = 1500

const answeredReads: Partial<Record<string, AnsweredRead>> = {
  '/notebooks': { parameters: ['workspaceId'], answer: ({ notebooks }) => notebooks },
  '/tags': { parameters: ['workspaceId'], answer: ({ tags }) => tags },
  '/shares/status/batch': { parameters: [], answer: ({ sharedNoteIds }) => sharedNoteIds, maxAge: 300_000 },
  '/notebooks/shared-with-me': { parameters: [], answer: ({ sharedNotebooks }) => sharedNotebooks },
  '/user-preferences': { parameters: [], answer: ({ preferences }) => preferences },
}

/** After any of them the server may list something else. */
const news: readonly RealtimeMessageType[] = [
  'open',
  'note:updated',
  'note:deleted',
  'notes:deleted',
  'note:list-updated',
  'notes:imported',
  'workspace:updated',
]

const entries = new Map<string, Entry>()
let isStart = true

export function installMobileStartupBootstrap(): void {
  if (isAndroidApp()) installFetchMiddleware(inAndroidApp.flag, answeringFromRecords(inAndroidApp))
}

export function installMobileWebStartupBootstrap(): void {
  if (isMobileWebClient()) installFetchMiddleware(inPhoneBrowser.flag, answeringFromRecords(inPhoneBrowser))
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

function answeringFromRecords({ marker, tag }: Look): FetchMiddleware {
  return (next) => {
    for (const message of news) realtimeClient.on(message, clearBootstrapCache)
    on('sorna:token-changed', () => {
      clearBootstrapCache()
      isStart = true
    })
    return async (input, init) => {
      const { address, method, headers, credentials, cache, signal } = readFetchArguments(input, init)
      const url = parseAddress(address)
      const base = parseAddress(getBaseUrl())
      if (!url || !base || !url.href.startsWith(`${base.href}/`)) return next(input, init)
      if (!['GET', 'HEAD', 'OPTIONS'].includes(method)) {
        clearBootstrapCache()
        // Lists that were asked for meanwhile may lack what was written.
        return next(input, init).finally(clearBootstrapCache)
      }
      const path = url.pathname.slice(base.pathname.length)
      const query = url.searchParams
      const read = method === 'GET' ? answeredReads[path] : undefined
      const isOther = !read || [...query.keys()].some((name) => !read.parameters.includes(name))
      if (isOther || cache === 'no-store') return next(input, init)
      const entry = await findEntry(base.href, query.get('workspaceId') || personalWorkspace, {
        send: (address, call) => next(address, { headers, credentials, ...call }),
        tag,
        token: headers.get('Authorization'),
        maxAge: read.maxAge ?? usualMaxAge,
      })
      const answer = entry?.record && read.answer(entry.record)
      if (!answer || signal?.aborted) return next(input, init)
      return new Response(JSON.stringify(answer), {
        headers: {
          'Content-Type': 'application/json; charset=utf-8',
          'Cache-Control': 'private, no-store',
          'X-Sorna-Mobile-Bootstrap': marker,
        },
      })
    }
  }
}

/** Reads that wait already get what they asked for; later ones get nothing that was asked for before. */
export function clearBootstrapCache(): void {
  isStart = false
  entries.clear()
}

interface Wish {
  send: typeof fetch
  tag: string
  /** Whoever signs in next has another one. */
  token: string | null
  maxAge: number
}

async function findEntry(base: string, workspaceId: string, wish: Wish): Promise<Entry | null> {
  const key = [base, workspaceId, wish.token].join('|')
  let entry = entries.get(key)
  const age = entry?.settledAt ? Date.now() - entry.settledAt : 0
  if (age >= retryDelay && !entry?.record) entry = undefined
  if (!entry) {
    // Later on, one list isn't worth all the others.
    if (!isStart) return null
    entry = askForRecord(base, workspaceId, wish)
    entries.set(key, entry)
  }
  await Promise.race([entry.settled, wait(listTimeout)])
  return age < wish.maxAge ? entry : null
}

function askForRecord(base: string, workspaceId: string, { send, tag }: Wish): Entry {
  const entry: Entry = { settled: Promise.resolve() }
  async function take(): Promise<void> {
    try {
      entry.record = await readRecord(await requestRecord(send, base, workspaceId), workspaceId)
    } catch (error) {
      console.warn(`${tag} compact bootstrap unavailable; using normal APIs`, error)
    }
    entry.settledAt = Date.now()
  }
  entry.settled = take()
  return entry
}

async function requestRecord(send: typeof fetch, base: string, workspaceId: string): Promise<Response> {
  const address = `${base}/user-preferences/mobile-bootstrap?${new URLSearchParams({ workspaceId, notes: '0' })}`
  const waiting = new AbortController()
  const timer = setTimeout(() => waiting.abort(), answerTimeout)
  const answering = send(address, { cache: 'no-store', signal: waiting.signal })
  const response = await answering.finally(() => clearTimeout(timer))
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
