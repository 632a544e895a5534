import { on } from '@/lib/events'
import { asInertBlob } from '@/lib/inertType'
import { getServerUrl } from './serverAddress'
import { apiServices } from './services'

/*
 * Elements such as `img` can't send the bearer token: they need a signed URL, or offline the local copy. An observer
 * rewrites the stored URLs anywhere on the page; components call `resolveAttachmentUrl` instead.
 */

const markerAttribute = 'data-sorna-attachment-id'
const idPattern = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i
const addressAttributes = ['src', 'href', 'poster', 'data-src'] as const
const rewritableSelector = 'img[src],video[src],audio[src],source[src],iframe[src],a[href],[poster],[data-src],[srcset]'
const editableSelector = '[contenteditable="true"],.ProseMirror'
const signatureParameters = ['exp', 'sig', 'scope']
const signedAddresses = new Map<string, string>()
const localCopies = new Map<string, string>()
/** Attachment ids by blob URL, including revoked URLs that elements may still show. */
const idsByCopyUrl = new Map<string, string>()
const markedByPage = new WeakSet<Element>()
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

/** Takes the origin of the attachments from a URL of the API. A local origin never replaces a public one. */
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

/** Also matches names that only old content uses for the server. */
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

export function registerAccessUrls(answer: { accessUrls?: AccessUrls } | null | undefined): void {
  registerSignedAttachmentUrls(answer?.accessUrls)
}

/** Registers the signed URLs of a response, so that images and links load. */
export async function registerUrlsOf<T extends { accessUrls?: AccessUrls }>(request: Promise<T>): Promise<T> {
  const answer = await request
  registerAccessUrls(answer)
  return answer
}

/** Returns the local copy, the signed URL, or the stored URL on the right server. */
export function rewriteAttachmentUrl(value: string): string {
  const id = attachmentIdFromUrl(value)
  if (!id) return value
  const copy = localCopies.get(id)
  if (copy) return copy
  const signed = signedAddresses.get(id)
  const url = parseAddress(value)
  if (signed) return url ? addSignature(url, signed) : signed
  const hasWrongOrigin = url && attachmentOrigin && isLocalHost(url) && url.origin !== attachmentOrigin
  return hasWrongOrigin ? moveToOrigin(url, attachmentOrigin) : value
}

/** false if the file may be viewed but not saved. */
export function isDownloadAllowed(value: string | null | undefined): boolean {
  const signed = signedAddresses.get(attachmentIdFromUrl(value ?? '') ?? '')
  return !signed || parseAddress(signed)?.searchParams.get('scope') !== 'view'
}

function addSignature(url: URL, signed: string): string {
  const page = new URL(location.href)
  const base =
    attachmentOrigin || (isPublicHttp(url) ? url.origin : isHttp(page) ? page.origin : isHttp(url) ? url.origin : '')
  try {
    const result = new URL(signed, `${base || url.origin}/`)
    const moved = base ? new URL(moveToOrigin(result, base)) : result
    for (const [name, value] of url.searchParams) {
      if (!signatureParameters.includes(name) && !moved.searchParams.has(name)) moved.searchParams.append(name, value)
    }
    if (!moved.hash) moved.hash = url.hash
    return moved.href
  } catch {
    return signed
  }
}

/** Returns an absolute URL that loads, for a stored path or URL. */
export function resolveAttachmentUrl(value: string | null | undefined): string {
  if (!value) return ''
  if (/^(https?|data|blob|file|capacitor):/i.test(value)) return rewriteAttachmentUrl(value)
  const server = (getServerUrl() || location.origin).replace(/\/+$/, '')
  return rewriteAttachmentUrl(server + (value.startsWith('/') ? value : `/${value}`))
}

// ---- local copies ----

/** Makes the locally stored attachments of a note available on the page. Returns their number. */
export async function exposeOfflineAttachments(noteId: string): Promise<number> {
  const { getOfflineAttachmentsByNote, markOfflineAttachmentsAccessed } = apiServices()
  const attachments = (await getOfflineAttachmentsByNote?.(noteId)) ?? []
  const offered = await Promise.all(attachments.map(({ id, blob }) => offerLocalCopy(id, blob)))
  if (attachments.length > 0) await markOfflineAttachmentsAccessed?.(attachments.map(({ id }) => id))
  return offered.filter((address) => address !== null).length
}

async function offerLocalCopy(id: string, blob: Blob): Promise<string | null> {
  if (!idPattern.test(id) || typeof URL.createObjectURL !== 'function') return null
  // In a tab of its own, an SVG behind a blob URL would run scripts with this page's origin. A data URL has no origin.
  const address = blob.type.startsWith('image/svg')
    ? `data:image/svg+xml,${encodeURIComponent(await blob.text())}`
    : URL.createObjectURL(asInertBlob(blob))
  forgetLocalCopy(id)
  localCopies.set(id, address)
  idsByCopyUrl.set(address, id)
  scheduleAttachmentRewrite()
  return address
}

function forgetLocalCopy(id: string): void {
  const address = localCopies.get(id)
  if (!address) return
  localCopies.delete(id)
  URL.revokeObjectURL(address)
}

/** Elements return to the server's URL when the local copy is removed. */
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
  for (const element of root.querySelectorAll(rewritableSelector)) rewriteElement(element)
}

function rewriteElement(element: Element): void {
  const attributes = addressAttributes.filter((name) => element.getAttribute(name))
  const srcset = element.getAttribute('srcset')
  if ((attributes.length === 0 && !srcset) || element.closest(editableSelector)) return
  for (const name of attributes) {
    const value = element.getAttribute(name) ?? ''
    const blobAttachmentId = findBlobAttachmentId(element, value)
    const id = blobAttachmentId ?? attachmentIdFromUrl(value)
    if (!id) continue
    const address = rewriteAttachmentUrl(blobAttachmentId ? `/api/attachments/${blobAttachmentId}` : value)
    if (element.getAttribute(markerAttribute) !== id) element.setAttribute(markerAttribute, id)
    markedByPage.add(element)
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

/** Returns the attachment id of a local copy's URL. For expired blob URLs in stored HTML, the marker contains it. */
function findBlobAttachmentId(element: Element, value: string): string | null {
  if (!value.startsWith('blob:')) return idsByCopyUrl.get(value) ?? null
  const marker = markedByPage.has(element) ? null : element.getAttribute(markerAttribute)
  return idsByCopyUrl.get(value) ?? (marker && idPattern.test(marker) ? marker : null)
}

/** The only observer of the whole page. Its own changes trigger it once more and change nothing then. */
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
