import { imageTransformCss, normalizeImageRotation } from '@/content/schema/image'

/** What a picture brings for its layout. Sizes are those of the untransformed picture, in pixels. */
export interface PictureShape {
  /** The width that the writer gave it. */
  width: number | null
  naturalWidth: number
  naturalHeight: number
  rotation: unknown
  flipX: unknown
}

/**
 * A turned picture takes the room of its turned outline, and shrinks with the text's width like an upright one. The
 * browser works that out by itself: nothing here measures the page, so hundreds of pictures cost nothing.
 */
export function layOutFrame(frame: HTMLElement, picture: HTMLElement, shape: PictureShape): void {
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
  // Its height is now its width. A wide picture may not grow taller than it could have been wide.
  const wanted = `${(width || naturalWidth) / aspect}px`
  frame.style.width = `min(${wanted}, (100% - 0.75rem) / ${Math.max(1, aspect)})`
  frame.style.aspectRatio = String(1 / aspect)
  Object.assign(picture.style, { position: 'absolute', left: '50%', top: '50%', maxWidth: 'none' })
  picture.style.width = `${aspect * 100}%`
  picture.style.transform = `translate(-50%, -50%) ${transform}`
}
