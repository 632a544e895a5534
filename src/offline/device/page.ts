import type { SornaEvent } from '@/lib/events'
import { createListeners } from '@/lib/listeners'
import { randomUuid } from '@/lib/randomUuid'

/*
 * Several windows share one storage. Each page has an id, marks what it writes with it, and knows which others are
 * open.
 */

const lockPrefix = 'sorna-page:'
/** The Web Locks API exists only in secure contexts. */
const locks = typeof navigator === 'undefined' ? undefined : (navigator as { locks?: LockManager }).locks
const others = new Set<string>()
let channel: BroadcastChannel | null = null
let release: (() => void) | null = null
let joining: Promise<void> | null = null
const watched = new Set<string>()
const partings = createListeners()

/** A new id for every page load, so that duplicated tabs are distinguished. */
export const pageId = randomUuid()

export const isOtherPageOpen = (page: string | undefined) => page !== undefined && others.has(page)

export const areOthersOpen = () => others.size > 0

type Greeting = 'opened' | 'present' | 'closed'

type PageMessage =
  /** `hasLock`: the page holds a lock for as long as it lives. */
  | { kind: Greeting; page: string; hasLock?: boolean }
  | { kind: 'event'; page: string; to: string; name: SornaEvent; detail: unknown }

/** Sends a window event to one page: this one, or another window. */
export function dispatchToPage(page: string | undefined, name: SornaEvent, detail: unknown): void {
  if (page === undefined || page === pageId) window.dispatchEvent(new CustomEvent(name, { detail }))
  else channel?.postMessage({ kind: 'event', page: pageId, to: page, name, detail } satisfies PageMessage)
}

/** Sends a window event to all other windows of this browser. */
export function dispatchToOtherPages(name: SornaEvent, detail: unknown): void {
  for (const page of others) dispatchToPage(page, name, detail)
}

/** Resolves once the pages that were already open are known. */
export function discoverOtherPages(): Promise<void> {
  joining ??= join()
  return joining
}

async function join(): Promise<void> {
  if (typeof BroadcastChannel === 'undefined') return
  const joined = new BroadcastChannel('sorna-offline-pages')
  channel = joined

  function say(kind: Greeting): void {
    joined.postMessage({ kind, page: pageId, hasLock: release !== null } satisfies PageMessage)
  }

  joined.onmessage = ({ data }: MessageEvent<PageMessage>) => {
    if (data.kind === 'closed') {
      part(data.page)
      return
    }
    meet(data.page, 'hasLock' in data && !!data.hasLock)
    if (data.kind === 'opened') say('present')
    if (data.kind === 'event' && data.to === pageId) dispatchToPage(pageId, data.name, data.detail)
  }

  async function open(): Promise<void> {
    await holdOwnLock()
    say('opened')
  }

  window.addEventListener('pagehide', () => {
    say('closed')
    release?.()
    release = null
  })
  // Restored from the back/forward cache: the other pages consider this one closed.
  window.addEventListener('pageshow', (event) => event.persisted && void open())
  await open()
  // Without the Web Locks API, the other pages answer the greeting.
  const known = await locks?.query().catch(() => undefined)
  for (const { name = '' } of known?.held ?? []) {
    const page = name.slice(lockPrefix.length)
    if (name.startsWith(lockPrefix) && page !== pageId) meet(page, true)
  }
}

function meet(page: string, hasLock: boolean): void {
  others.add(page)
  if (!hasLock || watched.has(page)) return
  watched.add(page)
  // A page that crashes sends no message, but its lock is released.
  void locks?.request(lockPrefix + page, () => {
    watched.delete(page)
    part(page)
  })
}

/** Called in every open page when another one has closed, which may have left unsent text. */
export const onPageGone = partings.add

function part(page: string): void {
  if (!others.delete(page)) return
  partings.tell()
}

/** Resolves once this page holds its lock, which is released when the page closes. */
function holdOwnLock(): Promise<void> {
  return new Promise((resolve) => {
    if (!locks) {
      resolve()
      return
    }
    function hold(): Promise<void> {
      return new Promise<void>((end) => {
        release = end
        resolve()
      })
    }
    locks.request(lockPrefix + pageId, hold).catch(() => resolve())
  })
}
