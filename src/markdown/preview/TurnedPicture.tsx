/*
 * Draws an image with the rotation and mirroring found in its attributes. When width and height
 * keep their roles, at 0 or 180 degrees, a CSS transform on a plain `img` is enough. Otherwise the
 * image gets a frame, which `layOutFrame` lays out from the pixel size, the wanted width and the
 * turn. This happens when the element is attached and again when it has loaded.
 */
import type { ComponentProps } from 'react'
import { imageTransformCss, normalizeImageRotation, parseBooleanAttr } from '@/content/schema/image'
import { layOutFrame } from '@/content/turnedPictures'
import type { PictureSize } from '@/editor/nodes/images/pictureSizes'

interface TurnedPictureProps extends ComponentProps<'img'> {
  alt: string
  width?: number
  /** The attributes of its HTML element, which contain rotation and mirroring. */
  attributes: object
  /** The expected size, to reserve space for a rotated image until it is loaded. */
  expected?: PictureSize | null
}

export function TurnedPicture({ attributes, alt, width, style, expected, onLoad, ...rest }: TurnedPictureProps) {
  const written = attributes as Record<string, unknown>
  const rotation = normalizeImageRotation(written['data-image-rotation'])
  const isFlipped = parseBooleanAttr(written['data-image-flip-x'])
  if (rotation % 180 === 0) {
    const transform = imageTransformCss(rotation, isFlipped) || undefined
    return <img {...rest} alt={alt} width={width} style={{ ...style, transform }} onLoad={onLoad} />
  }
  const layOut = (picture: HTMLImageElement | null) => {
    // `naturalWidth` is 0 until the browser knows the picture, so the expected size stands in
    // until then.
    const size = picture?.naturalWidth ? picture : expected
    // React may call a ref with null when it detaches it, and without either size there is nothing
    // to lay out.
    if (!picture?.parentElement || !size) return
    const { naturalWidth, naturalHeight } = size
    const shape = { width: width ?? null, naturalWidth, naturalHeight, rotation, flipX: isFlipped }
    layOutFrame(picture.parentElement, picture, shape)
  }
  return (
    <span className="turned-picture relative inline-block max-w-full align-middle">
      <img
        {...rest}
        ref={layOut}
        alt={alt}
        // The frame determines the width.
        style={{ ...style, width: undefined, aspectRatio: undefined, margin: 0, maxHeight: 'none' }}
        onLoad={(event) => {
          // The layout made on attaching may have used the expected size, or none at all, so it is
          // repeated with the real one before the caller's handler runs.
          layOut(event.currentTarget)
          onLoad?.(event)
        }}
      />
    </span>
  )
}
