import { memo } from 'react'
import { splitDataImageText } from '@/lib/noteIcon'

/** The icon or title of a folder, note or workspace. Data URLs of images in it are shown as images. */
export const IconText = memo(function IconText({ text }: { text: string }) {
  const parts = splitDataImageText(text)
  if (parts.length === 1 && parts[0]?.type === 'text') return text
  return parts.map(({ type, value }, index) =>
    type === 'text' ? (
      value
    ) : (
      <img
        // biome-ignore lint/suspicious/noArrayIndexKey: the parts have no ids and no state
        key={index}
        data-sorna-imported-image-icon="1"
        src={value}
        alt=""
        aria-hidden
        draggable={false}
        className="inline-block size-[1em] max-w-none shrink-0 object-contain align-[-0.125em]"
      />
    ),
  )
})
