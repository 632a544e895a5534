import { type ComponentProps, type SyntheticEvent, useRef } from 'react'
import { imageTransformCss, normalizeImageRotation, parseBooleanAttr } from '@/content/schema/image'
import { layOutFrame } from '@/content/turnedPictures'

interface TurnedPictureProps extends ComponentProps<'img'> {
  alt: string
  width?: number
  /** Those of its element in the text: rich text leaves there how it was turned and mirrored. */
  attributes: object
}

/** A picture of a Markdown text as its writer turned it. */
export function TurnedPicture({ attributes, alt, width, style, onLoad, ...rest }: TurnedPictureProps) {
  const frame = useRef<HTMLSpanElement>(null)
  const written = attributes as Record<string, unknown>
  const rotation = normalizeImageRotation(written['data-image-rotation'])
  const isFlipped = parseBooleanAttr(written['data-image-flip-x'])
  if (rotation % 180 === 0) {
    const transform = imageTransformCss(rotation, isFlipped) || undefined
    return <img {...rest} alt={alt} width={width} style={{ ...style, transform }} onLoad={onLoad} />
  }
  const layOut = (event: SyntheticEvent<HTMLImageElement>) => {
    const { currentTarget: picture } = event
    const { naturalWidth, naturalHeight } = picture
    if (frame.current) {
      layOutFrame(frame.current, picture, {
        width: width ?? null,
        naturalWidth,
        naturalHeight,
        rotation,
        flipX: isFlipped,
      })
    }
    onLoad?.(event)
  }
  return (
    <span ref={frame} className="turned-picture relative inline-block max-w-full align-middle">
      <img {...rest} alt={alt} style={{ ...style, margin: 0, maxHeight: 'none' }} onLoad={layOut} />
    </span>
  )
}
