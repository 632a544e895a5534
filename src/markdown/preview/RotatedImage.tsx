/*
 * Shows an image with the rotation and mirroring stored in its HTML attributes. Upright and
 * upside-down images need only a CSS transform, while sideways ones get a frame that is laid out
 * from their natural size.
 */
import type { ComponentProps } from 'react'
import { imageTransformCss, normalizeImageRotation, parseBooleanAttr } from '@/content/schema/image'
import { layOutFrame } from '@/content/sidewaysPictures'
import type { PictureSize } from '@/editor/nodes/images/pictureSizes'

interface RotatedImageProps extends ComponentProps<'img'> {
  alt: string
  width?: number
  /** The attributes of its HTML element, which contain rotation and mirroring. */
  attributes: object
  /** The expected size, to reserve space for a rotated image until it is loaded. */
  expectedSize?: PictureSize | null
}

export function RotatedImage({ attributes, alt, width, style, expectedSize, onLoad, ...rest }: RotatedImageProps) {
  const htmlAttributes = attributes as Record<string, unknown>
  const rotation = normalizeImageRotation(htmlAttributes['data-image-rotation'])
  const isFlipped = parseBooleanAttr(htmlAttributes['data-image-flip-x'])
  // Turns by 0 or 180 degrees keep the width and height of the box. 90 and 270 leave a remainder
  // and continue below.
  if (rotation % 180 === 0) {
    const transform = imageTransformCss(rotation, isFlipped) || undefined
    return <img {...rest} alt={alt} width={width} style={{ ...style, transform }} onLoad={onLoad} />
  }
  // As this function is new on every render, React calls the ref again each time, which applies a
  // changed width or rotation. It also passes null when detaching.
  const updateLayout = (picture: HTMLImageElement | null) => {
    // Before loading, `naturalWidth` is 0, so the expected size is used if there is one.
    const size = picture?.naturalWidth ? picture : expectedSize
    if (!picture?.parentElement || !size) return
    const { naturalWidth, naturalHeight } = size
    const shape = { width: width ?? null, naturalWidth, naturalHeight, rotation, flipX: isFlipped }
    layOutFrame(picture.parentElement, picture, shape)
  }
  return (
    <span className="turned-picture relative inline-block max-w-full align-middle">
      <img
        {...rest}
        ref={updateLayout}
        alt={alt}
        // The frame determines the width.
        style={{ ...style, width: undefined, aspectRatio: undefined, margin: 0, maxHeight: 'none' }}
        onLoad={(event) => {
          // The frame is laid out with the real size before the caller's handler runs.
          updateLayout(event.currentTarget)
          onLoad?.(event)
        }}
      />
    </span>
  )
}
