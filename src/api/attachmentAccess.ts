import { on } from '@/lib/events'
import { asInertBlob } from '@/lib/inertType'
import { getServerUrl } from './serverAddress'
import { apiServices } from './services'

/*
 * Plain elements load attachments without the bearer token. The server hands out signed addresses for that, and notes
 * read offline have local copies. This module knows both by attachment id and turns a stored address into the one
 * that loads. Stored HTML is drawn all over the page, so an observer rewrites it there; our own components ask
 * `resolveAttachmentUrl` instead.
 */

const markerAttribute = 'data-sorna-attachment-id'
const idPattern = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i
const addressAttributes = ['src', 'href', 'poster', 'data-src'] as const
const rewritable = 'img[src],video[src],audio[src],source[src],iframe[src],a[href],[poster],[data-src],[srcset]'
const editable = '[contenteditable="true"],.ProseMirror'
const signature = ['exp', 'sig', 'scope']
const signedAddresses = new Map<string, string>()
const localCopies = new Map<string, string>()
/** Every blob address ever offered, revoked ones too: elements may still show them. */
const copyOwners = new Map<string, string>()
const markedHere = new WeakSet<Element>()
let attachmentOrigin = ''
let isRewritePending = false

// ---- addresses ----

export function parseAddress(value: string | URL, base = location.href): URL | null {
  try {
    return new URL(value, base)
  } catch {
    return null
  }
}

export function attachmentIdFromUrl(value: string): string | null {
  if (!value.includes('/api/attachments/')) return null
  const id = /\/api\/attachments\/([^/]+)$/.exec(parseAddress(value)?.pathname ?? '')?.[1]
  return id && idPattern.test(id) ? id : null
}

/** Learns from an address of the API which origin serves the attachments. A loopback one never replaces a public one. */
export function learnAttachmentOrigin(address: string | URL): string {
  const url = parseAddress(address)
  if (!url || !isHttp(url) || !/\/api\/(notes|attachments|files|shared)(\/|$)/.test(url.pathname)) {
    return attachmentOrigin
  }
  const page = new URL(location.href)
  if (!isLocalHost(url)) attachmentOrigin = url.origin
  else if (!isPublicHttp(attachmentOrigin ? parseAddress(attachmentOrigin) : page)) {
    attachmentOrigin = isPublicHttp(page) ? page.origin : url.origin
  }
  return attachmentOrigin
}

const isPublicHttp = (url: URL | null) => url !== null && isHttp(url) && !isLocalHost(url)

const isHttp = (url: URL) => url.protocol === 'http:' || url.protocol === 'https:'

/** Wider than the server address's own test: old content names the server in many ways. */
function isLocalHost(url: URL): boolean {
  const host = url.hostname.toLowerCase()
  return ['localhost', '0.0.0.0', '::1', '[::1]'].includes(host) || host.startsWith('127.')
}

type AccessUrls = Record<string, unknown> | null | undefined

export function registerSignedAttachmentUrls(urls: AccessUrls, requestAddress?: string | URL): number {
  if (!urls) return 0
  if (requestAddress) learnAttachmentOrigin(requestAddress)
  let stored = 0
  for (const [id, value] of Object.entries(urls)) {
    if (!idPattern.test(id) || typeof value !== 'string' || !value.includes('sig=')) continue
    const url = parseAddress(value, attachmentOrigin || undefined)
    if (!url || attachmentIdFromUrl(url.href) !== id) continue
    signedAddresses.set(id, moveToOrigin(url, attachmentOrigin))
    stored += 1
  }
  if (stored > 0) scheduleAttachmentRewrite()
  return stored
}

const moveToOrigin = (url: URL, origin: string) => (origin ? origin + url.pathname + url.search + url.hash : url.href)

/** Takes the signed addresses that came with an answer. */
export function registerAccessUrls(answer: { accessUrls?: AccessUrls } | null | undefined): void {
  registerSignedAttachmentUrls(answer?.accessUrls)
}

/** The address that loads: the local copy's, the signed one, or the stored one on the right server. */
export function rewriteAttachmentUrl(value: string): string {
  const id = attachmentIdFromUrl(value)
  if (!id) return value
  const copy = localCopies.get(id)
  if (copy) return copy
  const signed = signedAddresses.get(id)
  const url = parseAddress(value)
  if (signed) return url ? sign(url, signed) : signed
  const stray = url && attachmentOrigin && isLocalHost(url) && url.origin !== attachmentOrigin
  return stray ? moveToOrigin(url, attachmentOrigin) : value
}

/** false: the reader may look at the file where it is shown, and not save it. */
export function isDownloadAllowed(value: string | null | undefined): boolean {
  const signed = signedAddresses.get(attachmentIdFromUrl(value ?? '') ?? '')
  return !signed || parseAddress(signed)?.searchParams.get('scope') !== 'view'
}

function sign(url: URL, signed: string): string {
  const page = new URL(location.href)
  const base =
    attachmentOrigin || (isPublicHttp(url) ? url.origin : isHttp(page) ? page.origin : isHttp(url) ? url.origin : '')
  try {
    const result = new URL(signed, `${base || url.origin}/`)
    const moved = base ? new URL(moveToOrigin(result, base)) : result
    for (const [name, value] of url.searchParams) {
      if (!signature.includes(name) && !moved.searchParams.has(name)) moved.searchParams.append(name, value)
    }
    if (!moved.hash) moved.hash = url.hash
    return moved.href
  } catch {
    return signed
  }
}

/** The loadable, absolute address of a stored path or address. */
export function resolveAttachmentUrl(value: string | null | undefined): string {
  if (!value) return ''
  if (/^(https?|data|blob|file|capacitor):/i.test(value)) return rewriteAttachmentUrl(value)
  const server = (getServerUrl() || location.origin).replace(/\/+$/, '')
  return rewriteAttachmentUrl(server + (value.startsWith('/') ? value : `/${value}`))
}

// ---- local copies ----

/** Offers the attachments that a note has in the local store. Gives their number. */
export async function exposeOfflineAttachments(noteId: string): Promise<number> {
  const { getOfflineAttachmentsByNote, markOfflineAttachmentsAccessed } = apiServices()
  const attachments = (await getOfflineAttachmentsByNote?.(noteId)) ?? []
  const offered = await Promise.all(attachments.map(({ id, blob }) => offerLocalCopy(id, blob)))
  if (attachments.length > 0) await markOfflineAttachmentsAccessed?.(attachments.map(({ id }) => id))
  return offered.filter((address) => address !== null).length
}

async function offerLocalCopy(id: string, blob: Blob): Promise<string | null> {
  if (!idPattern.test(id) || typeof URL.createObjectURL !== 'function') return null
  // People open files by themselves, and a page or an SVG picture would then run as this page. Behind a data address, none does.
  const address = blob.type.startsWith('image/svg')
    ? `data:image/svg+xml,${encodeURIComponent(await blob.text())}`
    : URL.createObjectURL(asInertBlob(blob))
  forgetLocalCopy(id)
  localCopies.set(id, address)
  copyOwners.set(address, id)
  scheduleAttachmentRewrite()
  return address
}

function forgetLocalCopy(id: string): void {
  const address = localCopies.get(id)
  if (!address) return
  localCopies.delete(id)
  URL.revokeObjectURL(address)
}

/** Copies that leave the local store must not stay on the page: their elements go back to the server's address. */
export function watchRemovedAttachments(): void {
  on('sorna:offline-attachments-removed', (removed) => {
    const ids = removed?.ids ?? []
    for (const id of ids) forgetLocalCopy(id)
    if (ids.length > 0) scheduleAttachmentRewrite()
  })
}

// ---- the page ----

export function scheduleAttachmentRewrite(): void {
  if (isRewritePending || typeof document === 'undefined') return
  isRewritePending = true
  queueMicrotask(() => {
    isRewritePending = false
    rewriteSubtree(document)
  })
}

function rewriteSubtree(root: ParentNode): void {
  if (root instanceof Element) rewriteElement(root)
  for (const element of root.querySelectorAll(rewritable)) rewriteElement(element)
}

function rewriteElement(element: Element): void {
  const attributes = addressAttributes.filter((name) => element.getAttribute(name))
  const srcset = element.getAttribute('srcset')
  if ((attributes.length === 0 && !srcset) || element.closest(editable)) return
  for (const name of attributes) {
    const value = element.getAttribute(name) ?? ''
    const owner = blobOwner(element, value)
    const id = owner ?? attachmentIdFromUrl(value)
    if (!id) continue
    const address = rewriteAttachmentUrl(owner ? `/api/attachments/${owner}` : value)
    if (element.getAttribute(markerAttribute) !== id) element.setAttribute(markerAttribute, id)
    markedHere.add(element)
    if (address !== value) element.setAttribute(name, address)
  }
  if (srcset?.includes('/api/attachments/')) {
    const rewritten = srcset
      .split(',')
      .map((candidate) => candidate.trim().replace(/^\S+/, rewriteAttachmentUrl))
      .join(', ')
    if (rewritten !== srcset) element.setAttribute('srcset', rewritten)
  }
}

/** A blob address of ours, or one that came in stored HTML with its marker. A preview of somebody else's stays. */
function blobOwner(element: Element, value: string): string | null {
  if (!value.startsWith('blob:')) return copyOwners.get(value) ?? null
  const marker = markedHere.has(element) ? null : element.getAttribute(markerAttribute)
  return copyOwners.get(value) ?? (marker && idPattern.test(marker) ? marker : null)
}

/** The only observer of the whole page. Its own writes come back once and change nothing the second time. */
export function observeAttachments(): void {
  if (typeof MutationObserver === 'undefined') return
  rewriteSubtree(document)
  const observer = new MutationObserver((changes) => {
    for (const change of changes) {
      if (change.type === 'attributes') rewriteElement(change.target as Element)
      for (const node of change.addedNodes) if (node instanceof Element) rewriteSubtree(node)
    }
  })
  observer.observe(document.documentElement, {
    subtree: true,
    childList: true,
    attributes: true,
    attributeFilter: [...addressAttributes, 'srcset'],
  })
}
