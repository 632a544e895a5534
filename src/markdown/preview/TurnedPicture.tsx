import type { ComponentProps } from 'react'
import { imageTransformCss, normalizeImageRotation, parseBooleanAttr } from '@/content/schema/image'
import { layOutFrame } from '@/content/turnedPictures'
import type { PictureSize } from '@/editor/nodes/images/pictureSizes'

interface TurnedPictureProps extends ComponentProps<'img'> {
  alt: string
  width?: number
  /** Those of its element in the text: rich text leaves there how it was turned and mirrored. */
  attributes: object
  /** Until it is there: one that lies on its side gets its room by it. */
  expected?: PictureSize | null
}

/** A picture of a Markdown text as its writer turned it. */
export function TurnedPicture({ attributes, alt, width, style, expected, onLoad, ...rest }: TurnedPictureProps) {
  const written = attributes as Record<string, unknown>
  const rotation = normalizeImageRotation(written['data-image-rotation'])
  const isFlipped = parseBooleanAttr(written['data-image-flip-x'])
  if (rotation % 180 === 0) {
    const transform = imageTransformCss(rotation, isFlipped) || undefined
    return <img {...rest} alt={alt} width={width} style={{ ...style, transform }} onLoad={onLoad} />
  }
  const layOut = (picture: HTMLImageElement | null) => {
    const size = picture?.naturalWidth ? picture : expected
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
        // Its width is the frame's affair, before and after it has come.
        style={{ ...style, width: undefined, aspectRatio: undefined, margin: 0, maxHeight: 'none' }}
        onLoad={(event) => {
          layOut(event.currentTarget)
          onLoad?.(event)
        }}
      />
    </span>
  )
}
