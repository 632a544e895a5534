import type { SornaEvent } from '@/lib/events'
import { createListeners } from '@/lib/listeners'
import { randomUuid } from '@/lib/randomUuid'

/* All windows of a browser share its storage: each page stores its id with its records, and tracks other open pages. */

const lockPrefix = 'sorna-page:'
/** The Web Locks API exists only in secure contexts. */
const locks = typeof navigator === 'undefined' ? undefined : (navigator as { locks?: LockManager }).locks
const otherPages = new Set<string>()
let channel: BroadcastChannel | null = null
let releaseLock: (() => void) | null = null
let discovery: Promise<void> | null = null
const watchedPages = new Set<string>()
const closeListeners = createListeners()
/** Called when a page has answered or was closed. */
const presenceListeners = createListeners<[page: string]>()
/** A suspended page doesn't answer. After this time (ms), it still counts as open. */
const answerTimeout = 10_000

/** A new id for every page load, so that duplicated tabs are distinguished. */
export const pageId = randomUuid()

export const isOtherPageOpen = (page: string | undefined) => page !== undefined && otherPages.has(page)

export const areOtherPagesOpen = () => otherPages.size > 0

type PresenceKind = 'opened' | 'present' | 'closed'

type PageMessage =
  /** `hasLock`: the page holds a lock for as long as it lives. */
  | { kind: PresenceKind; page: string; hasLock?: boolean }
  | { kind: 'event'; page: string; to: string; name: SornaEvent; detail: unknown }

export function dispatchToPage(page: string | undefined, name: SornaEvent, detail: unknown): void {
  if (page === undefined || page === pageId) window.dispatchEvent(new CustomEvent(name, { detail }))
  else channel?.postMessage({ kind: 'event', page: pageId, to: page, name, detail } satisfies PageMessage)
}

export function dispatchToOtherPages(name: SornaEvent, detail: unknown): void {
  for (const page of otherPages) dispatchToPage(page, name, detail)
}

/** Resolves once the pages that were already open are known. */
export function discoverOtherPages(): Promise<void> {
  discovery ??= connect()
  return discovery
}

/**
 * A page that was just closed may still count as open. Asks the other pages, and resolves once each has answered or is
 * known to be closed.
 */
export async function recheckOtherPages(): Promise<void> {
  await discoverOtherPages()
  const unconfirmed = new Set(otherPages)
  if (unconfirmed.size === 0) return
  await new Promise<void>((resolve) => {
    const timer = setTimeout(end, answerTimeout)
    const stop = presenceListeners.add((page) => {
      unconfirmed.delete(page)
      if (unconfirmed.size === 0) end()
    })
    function end(): void {
      clearTimeout(timer)
      stop()
      resolve()
    }
    sendPresence('opened')
  })
}

async function connect(): Promise<void> {
  if (typeof BroadcastChannel === 'undefined') return
  channel = new BroadcastChannel('sorna-offline-pages')
  let isClosing = false

  channel.onmessage = ({ data }: MessageEvent<PageMessage>) => {
    if (data.kind === 'closed') {
      removePage(data.page)
      return
    }
    addPage(data.page, 'hasLock' in data && !!data.hasLock)
    // A closing page may still receive messages. Its answer would make it count as open for good.
    if (data.kind === 'opened' && !isClosing) sendPresence('present')
    if (data.kind === 'present') presenceListeners.notify(data.page)
    if (data.kind === 'event' && data.to === pageId) dispatchToPage(pageId, data.name, data.detail)
  }

  async function announceOpened(): Promise<void> {
    isClosing = false
    await acquireOwnLock()
    sendPresence('opened')
  }

  window.addEventListener('pagehide', () => {
    isClosing = true
    sendPresence('closed')
    releaseLock?.()
    releaseLock = null
  })
  // Restored from the back/forward cache: the other pages consider this one closed.
  window.addEventListener('pageshow', (event) => event.persisted && void announceOpened())
  await announceOpened()
  // Without the Web Locks API, other pages are found by their `present` messages.
  const lockState = await locks?.query().catch(() => undefined)
  for (const { name = '' } of lockState?.held ?? []) {
    const page = name.slice(lockPrefix.length)
    if (name.startsWith(lockPrefix) && page !== pageId) addPage(page, true)
  }
}

function sendPresence(kind: PresenceKind): void {
  channel?.postMessage({ kind, page: pageId, hasLock: releaseLock !== null } satisfies PageMessage)
}

function addPage(page: string, hasLock: boolean): void {
  otherPages.add(page)
  if (!hasLock || watchedPages.has(page)) return
  watchedPages.add(page)
  // A page that crashes sends no message, but its lock is released.
  void locks?.request(lockPrefix + page, () => {
    watchedPages.delete(page)
    removePage(page)
  })
}

export const onPageClosed = closeListeners.add

function removePage(page: string): void {
  if (!otherPages.delete(page)) return
  presenceListeners.notify(page)
  closeListeners.notify()
}

/** Resolves once this page holds its lock, which is released when the page closes. */
function acquireOwnLock(): Promise<void> {
  return new Promise((resolve) => {
    if (!locks) {
      resolve()
      return
    }
    function waitForRelease(): Promise<void> {
      return new Promise<void>((resolveLock) => {
        releaseLock = resolveLock
        resolve()
      })
    }
    locks.request(lockPrefix + pageId, waitForRelease).catch(() => resolve())
  })
}
