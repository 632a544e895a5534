import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { attachmentIdFromUrl, parseAddress } from '@/api/attachmentAccess'
import { getBaseUrl } from '@/api/serverAddress'
import { normalizeImageRotation, parseBooleanAttr } from '@/content/schema/image'
import { runNearCallbacks } from './nodes/images/whenNearViewport'

/*
 * Other programs can't load images from our server, so images are copied with their data, as displayed. Each also has
 * its original HTML in an attribute: pasted into a note of the same server, it refers to the stored file again.
 */

const originalAttribute = 'data-stored-picture'
const serverAttribute = 'data-stored-at'
/** Longest side in pixels: enough to print at the width of a page. */
const maxSide = 1600
/** Time limit for a copy in ms. Images not processed by then keep their address. */
const maxDuration = 3000

/** Limit of selected images loaded in advance; others load when they are scrolled into view. */
const maxPreloaded = 30

export const getServerAddress = () => parseAddress(getBaseUrl())?.href ?? ''

/** Loads selected images, also out of view: copying is synchronous and can't wait for them. */
export const copiedPictures = Extension.create({
  name: 'copiedPictures',
  addProseMirrorPlugins: () => [new Plugin({ view: () => ({ update: preloadSelected }) })],
})

function preloadSelected(view: EditorView, previousState: EditorState): void {
  const { doc, selection } = view.state
  if (selection.empty || selection.eq(previousState.selection)) return
  let remaining = maxPreloaded
  doc.nodesBetween(selection.from, selection.to, (node, position) => {
    if (node.type.name !== 'image' || remaining === 0) return remaining > 0
    remaining -= 1
    const frame = view.nodeDOM(position)
    if (!(frame instanceof Element)) return false
    runNearCallbacks(frame)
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
  const displayedImages = findDisplayedImages(view)
  const started = performance.now()
  for (const picture of pictures) {
    const source = picture.getAttribute('src') ?? ''
    const { imageRotation, imageFlipX } = picture.dataset
    const displayed = displayedImages.get(getImageKey(source, imageRotation, imageFlipX))
    const dataUrl = displayed && performance.now() - started < maxDuration ? renderDataUrl(displayed) : null
    const originalHtml = picture.outerHTML
    picture.setAttribute(originalAttribute, originalHtml)
    picture.setAttribute(serverAttribute, getServerAddress())
    picture.setAttribute('src', dataUrl ?? parseAddress(source, getServerAddress())?.href ?? source)
    if (!displayed || !dataUrl) continue
    for (const name of ['style', 'height', 'data-image-rotation', 'data-image-flip-x']) picture.removeAttribute(name)
    const width = Math.round(displayed.frame.getBoundingClientRect().width)
    if (width > 0) picture.setAttribute('width', String(width))
  }
}

/** Restores references to stored files for images copied from this server; others are left embedded. */
export function restorePictures(html: string): string {
  if (!html.includes(originalAttribute)) return html
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const picture of body.querySelectorAll(`img[${originalAttribute}]`)) {
    const original = getOriginalPicture(picture)
    if (original) picture.replaceWith(original)
    else for (const name of [originalAttribute, serverAttribute]) picture.removeAttribute(name)
  }
  return body.innerHTML
}

/** The original element of a copied image; null if it comes from another server. */
export function getOriginalPicture(picture: Element): HTMLImageElement | null {
  const originalHtml =
    picture.getAttribute(serverAttribute) === getServerAddress() && picture.getAttribute(originalAttribute)
  const original = originalHtml ? new DOMParser().parseFromString(originalHtml, 'text/html').querySelector('img') : null
  return original && attachmentIdFromUrl(original.getAttribute('src') ?? '') ? original : null
}

interface DisplayedImage {
  image: HTMLImageElement
  frame: Element
  node: Node
}

const getImageKey = (source: string, rotation: unknown, flipX: unknown) =>
  `${source} ${normalizeImageRotation(rotation)} ${parseBooleanAttr(flipX)}`

function findDisplayedImages(view: EditorView): Map<string, DisplayedImage> {
  const displayedImages = new Map<string, DisplayedImage>()
  view.state.doc.descendants((node, position) => {
    if (node.type.name !== 'image') return
    const frame = view.nodeDOM(position)
    const image = frame instanceof Element ? frame.querySelector('img') : null
    const { src, rotation, flipX } = node.attrs
    if (!(frame instanceof Element) || !image?.complete || image.naturalWidth === 0) return
    displayedImages.set(getImageKey(src, rotation, flipX), { image, frame, node })
  })
  return displayedImages
}

function renderDataUrl({ image, node: { attrs } }: DisplayedImage): string | null {
  const { naturalWidth, naturalHeight } = image
  const scale = Math.min(1, maxSide / Math.max(naturalWidth, naturalHeight))
  const [width, height] = [Math.round(naturalWidth * scale), Math.round(naturalHeight * scale)]
  const degrees = normalizeImageRotation(attrs.rotation)
  const canvas = document.createElement('canvas')
  const isSideways = degrees % 180 !== 0
  canvas.width = isSideways ? height : width
  canvas.height = isSideways ? width : height
  const context = canvas.getContext('2d')
  if (!context) return null
  context.translate(canvas.width / 2, canvas.height / 2)
  context.rotate((degrees * Math.PI) / 180)
  if (parseBooleanAttr(attrs.flipX)) context.scale(-1, 1)
  try {
    context.drawImage(image, -width / 2, -height / 2, width, height)
    return canvas.toDataURL(hasTransparency(context) ? 'image/png' : 'image/jpeg', 0.9)
  } catch {
    return null // an image of another origin, whose pixels can't be read
  }
}

/** true if the image has transparent pixels. Others are saved as JPEG, which is about ten times smaller. */
function hasTransparency(context: CanvasRenderingContext2D): boolean {
  const { data } = context.getImageData(0, 0, context.canvas.width, context.canvas.height)
  for (let index = 3; index < data.length; index += 4) if (data[index] !== 255) return true
  return false
}
