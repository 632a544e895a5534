import { imageTransformCss, normalizeImageRotation, parseImageFlipX, parseImageRotation } from './schema/image'

/** Sizes are those of the image before rotation, in pixels. */
interface PictureShape {
  width: number | null
  naturalWidth: number
  naturalHeight: number
  rotation: unknown
  flipX: unknown
}

/**
 * Lays out a rotated image so that it takes the space of its rotated outline, and shrinks with the text width. Uses
 * only CSS: measuring hundreds of images would be slow. `framePadding`: horizontal padding and border of the frame.
 */
export function layOutFrame(frame: HTMLElement, picture: HTMLElement, shape: PictureShape, framePadding = '0px'): void {
  const { width, naturalWidth, naturalHeight, flipX } = shape
  const rotation = normalizeImageRotation(shape.rotation)
  const transform = imageTransformCss(rotation, flipX)
  const aspect = naturalWidth / naturalHeight
  const isSideways = rotation % 180 !== 0 && aspect > 0 && Number.isFinite(aspect)
  if (!isSideways) {
    Object.assign(frame.style, { width: '', aspectRatio: '' })
    Object.assign(picture.style, { position: '', left: '', top: '', maxWidth: '', width: width ? `${width}px` : '' })
    picture.style.transform = transform
    return
  }
  // Width and height are swapped. Limits the height of wide images to the text width.
  const frameWidth = `${(width || naturalWidth) / aspect}px`
  frame.style.width = `min(${frameWidth}, (100% - ${framePadding}) / ${Math.max(1, aspect)})`
  frame.style.aspectRatio = String(1 / aspect)
  Object.assign(picture.style, { position: 'absolute', left: '50%', top: '50%', maxWidth: 'none' })
  picture.style.width = `${aspect * 100}%`
  picture.style.transform = `translate(-50%, -50%) ${transform}`
}

const isSideways = (picture: Element) => parseImageRotation(picture) % 180 !== 0

/** Images rotated by 90° or 270° that have no frame yet. */
export function findSidewaysPictures(text: ParentNode): HTMLImageElement[] {
  return [...text.querySelectorAll<HTMLImageElement>('img[data-image-rotation], img[style*="rotate"]')].filter(
    (picture) => isSideways(picture) && !picture.closest('.turned-picture'),
  )
}

/** Adds a frame to an image on pages that display a text. It would overlap the neighbouring lines otherwise. */
export function frameSidewaysPicture(picture: HTMLImageElement, size: { width: number; height: number }): void {
  const frame = picture.ownerDocument.createElement('span')
  frame.className = 'turned-picture'
  frame.style.cssText = 'display:inline-block;position:relative;max-width:100%;vertical-align:middle'
  picture.replaceWith(frame)
  frame.append(picture)
  const width = Number.parseInt(picture.style.width || picture.getAttribute('width') || '', 10)
  Object.assign(picture.style, { margin: '0', height: 'auto' })
  layOutFrame(frame, picture, {
    width: width > 0 ? width : null,
    naturalWidth: size.width,
    naturalHeight: size.height,
    rotation: parseImageRotation(picture),
    flipX: parseImageFlipX(picture),
  })
}

/** Adds frames on the current page, as soon as each image has loaded. */
export function frameSidewaysPictures(text: ParentNode): void {
  for (const picture of findSidewaysPictures(text)) {
    function frame(): void {
      const { naturalWidth: width, naturalHeight: height } = picture
      if (width && height && picture.isConnected) frameSidewaysPicture(picture, { width, height })
    }
    if (picture.complete && picture.naturalWidth) frame()
    else picture.addEventListener('load', frame, { once: true })
  }
}
