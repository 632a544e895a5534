import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { attachmentIdFromUrl, parseAddress } from '@/api/attachmentAccess'
import { getBaseUrl } from '@/api/serverAddress'
import { normalizeImageRotation, parseBooleanAttr } from '@/content/schema/image'
import { treatAsNear } from './nodes/images/whenNear'

/*
 * Other programs can't load images from our server, so images are copied with their data, as displayed. Each also has
 * its original HTML in an attribute: pasted into a note of the same server, it refers to the stored file again.
 */

const stored = 'data-stored-picture'
const storedAt = 'data-stored-at'
/** Longest side in pixels: enough to print at the width of a page. */
const maxSide = 1600
/** Time limit for a copy in ms. Images not processed by then keep their address. */
const maxWork = 3000

/** Limit of selected images loaded in advance; others load when they are scrolled into view. */
const maxLoadedAhead = 30

export const ownAddress = () => parseAddress(getBaseUrl())?.href ?? ''

/** Loads selected images, also out of view: copying is synchronous and can't wait for them. */
export const copiedPictures = Extension.create({
  name: 'copiedPictures',
  addProseMirrorPlugins: () => [new Plugin({ view: () => ({ update: loadSelected }) })],
})

function loadSelected(view: EditorView, before: EditorState): void {
  const { doc, selection } = view.state
  if (selection.empty || selection.eq(before.selection)) return
  let left = maxLoadedAhead
  doc.nodesBetween(selection.from, selection.to, (node, position) => {
    if (node.type.name !== 'image' || left === 0) return left > 0
    left -= 1
    const frame = view.nodeDOM(position)
    if (!(frame instanceof Element)) return false
    treatAsNear(frame)
    const picture = frame.querySelector('img')
    if (picture?.loading === 'lazy') picture.loading = 'eager'
    return false
  })
}

/** Embeds the image data in copied HTML. */
export function embedPictures(copy: DocumentFragment | HTMLElement, view: EditorView): void {
  const pictures = [...copy.querySelectorAll('img')].filter((picture) =>
    attachmentIdFromUrl(picture.getAttribute('src') ?? ''),
  )
  if (pictures.length === 0) return
  const shown = findShown(view)
  const started = performance.now()
  for (const picture of pictures) {
    const source = picture.getAttribute('src') ?? ''
    const { imageRotation, imageFlipX } = picture.dataset
    const found = shown.get(keyOf(source, imageRotation, imageFlipX))
    const drawn = found && performance.now() - started < maxWork ? draw(found) : null
    const own = picture.outerHTML
    picture.setAttribute(stored, own)
    picture.setAttribute(storedAt, ownAddress())
    picture.setAttribute('src', drawn ?? parseAddress(source, ownAddress())?.href ?? source)
    if (!found || !drawn) continue
    for (const name of ['style', 'height', 'data-image-rotation', 'data-image-flip-x']) picture.removeAttribute(name)
    const width = Math.round(found.frame.getBoundingClientRect().width)
    if (width > 0) picture.setAttribute('width', String(width))
  }
}

/** Restores references to stored files for images copied from this server; others are left embedded. */
export function restorePictures(html: string): string {
  if (!html.includes(stored)) return html
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const picture of body.querySelectorAll(`img[${stored}]`)) {
    const own = storedPicture(picture)
    if (own) picture.replaceWith(own)
    else for (const name of [stored, storedAt]) picture.removeAttribute(name)
  }
  return body.innerHTML
}

/** The original element of a copied image; null if it comes from another server. */
export function storedPicture(picture: Element): HTMLImageElement | null {
  const written = picture.getAttribute(storedAt) === ownAddress() && picture.getAttribute(stored)
  const own = written ? new DOMParser().parseFromString(written, 'text/html').querySelector('img') : null
  return own && attachmentIdFromUrl(own.getAttribute('src') ?? '') ? own : null
}

interface Shown {
  image: HTMLImageElement
  frame: Element
  node: Node
}

const keyOf = (source: string, rotation: unknown, flipX: unknown) =>
  `${source} ${normalizeImageRotation(rotation)} ${parseBooleanAttr(flipX)}`

function findShown(view: EditorView): Map<string, Shown> {
  const shown = new Map<string, Shown>()
  view.state.doc.descendants((node, position) => {
    if (node.type.name !== 'image') return
    const frame = view.nodeDOM(position)
    const image = frame instanceof Element ? frame.querySelector('img') : null
    const { src, rotation, flipX } = node.attrs
    if (!(frame instanceof Element) || !image?.complete || image.naturalWidth === 0) return
    shown.set(keyOf(src, rotation, flipX), { image, frame, node })
  })
  return shown
}

function draw({ image, node: { attrs } }: Shown): string | null {
  const { naturalWidth, naturalHeight } = image
  const scale = Math.min(1, maxSide / Math.max(naturalWidth, naturalHeight))
  const [width, height] = [Math.round(naturalWidth * scale), Math.round(naturalHeight * scale)]
  const degrees = normalizeImageRotation(attrs.rotation)
  const canvas = document.createElement('canvas')
  const isOnSide = degrees % 180 !== 0
  canvas.width = isOnSide ? height : width
  canvas.height = isOnSide ? width : height
  const context = canvas.getContext('2d')
  if (!context) return null
  context.translate(canvas.width / 2, canvas.height / 2)
  context.rotate((degrees * Math.PI) / 180)
  if (parseBooleanAttr(attrs.flipX)) context.scale(-1, 1)
  try {
    context.drawImage(image, -width / 2, -height / 2, width, height)
    return canvas.toDataURL(hasClearParts(context) ? 'image/png' : 'image/jpeg', 0.9)
  } catch {
    return null // an image of another origin, whose pixels can't be read
  }
}

/** true if the image has transparent pixels. Others are saved as JPEG, which is about ten times smaller. */
function hasClearParts(context: CanvasRenderingContext2D): boolean {
  const { data } = context.getImageData(0, 0, context.canvas.width, context.canvas.height)
  for (let at = 3; at < data.length; at += 4) if (data[at] !== 255) return true
  return false
}
