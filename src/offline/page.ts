import type { SornaEvent } from '@/lib/events'

/*
 * Several windows share one storage. Each page has an id, marks what it writes with it, and knows which others are open.
 */

/** A version-4 UUID, also where the page has no secure context. */
export function createClientUuid(): string {
  if (typeof crypto !== 'undefined' && typeof crypto.randomUUID === 'function') return crypto.randomUUID()
  const bytes = new Uint8Array(16)
  if (typeof crypto !== 'undefined' && typeof crypto.getRandomValues === 'function') crypto.getRandomValues(bytes)
  else for (let i = 0; i < 16; i++) bytes[i] = Math.floor(Math.random() * 256)
  return formatUuid(bytes)
}

export function formatUuid(bytes: Uint8Array): string {
  bytes[6] = (bytes[6]! & 0x0f) | 0x40
  bytes[8] = (bytes[8]! & 0x3f) | 0x80
  const hex = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
  return hex.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5')
}

/** New with every load, so that a duplicated tab is a page of its own. */
export const pageId = createClientUuid()

type PageMessage =
  | { kind: 'opened' | 'present' | 'closed'; page: string }
  | { kind: 'event'; page: string; to: string; name: SornaEvent; detail: unknown }

const others = new Set<string>()
let channel: BroadcastChannel | null = null

export function isOtherPageOpen(page: string | undefined): boolean {
  return page !== undefined && others.has(page)
}

export const areOthersOpen = () => others.size > 0

/** Sends a window event to one page: this one, or another window. */
export function dispatchToPage(page: string | undefined, name: SornaEvent, detail: unknown): void {
  if (page === undefined || page === pageId) window.dispatchEvent(new CustomEvent(name, { detail }))
  else channel?.postMessage({ kind: 'event', page: pageId, to: page, name, detail } satisfies PageMessage)
}

export function joinOtherPages(): void {
  if (channel || typeof BroadcastChannel === 'undefined') return
  const joined = new BroadcastChannel('sorna-offline-pages')
  channel = joined
  const say = (kind: 'opened' | 'present' | 'closed') =>
    joined.postMessage({ kind, page: pageId } satisfies PageMessage)
  joined.onmessage = ({ data }: MessageEvent<PageMessage>) => {
    if (data.kind === 'closed') {
      others.delete(data.page)
      return
    }
    others.add(data.page)
    if (data.kind === 'opened') say('present')
    if (data.kind === 'event' && data.to === pageId) dispatchToPage(pageId, data.name, data.detail)
  }
  say('opened')
  window.addEventListener('pagehide', () => say('closed'))
  // Back from the browser's page cache: the others think this page gone.
  window.addEventListener('pageshow', (event) => event.persisted && say('opened'))
}
