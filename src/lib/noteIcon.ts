/* An icon is a short text, usually one emoji, or a small picture as a data URL. */

const dataImagePattern =
  /data:image\/(?:svg\+xml|png|jpeg|gif|webp|bmp|x-icon|vnd\.microsoft\.icon|avif);base64,[A-Za-z0-9+/]+={0,2}/i

const onlyDataImage = new RegExp(`^${dataImagePattern.source}$`, 'i')
export const maxIconLength = 32

export const isDataImageIcon = (icon: string) => onlyDataImage.test(icon)

/**
 * Counts code points, so an emoji of two UTF-16 units counts once: 32 of them have length 64 and
 * pass. The cheap length check comes first and spares spreading a long text.
 */
export function isShortIcon(icon: string): boolean {
  return icon.length <= 2 * maxIconLength && [...icon].length <= maxIconLength && !/[\r\n\t]/.test(icon)
}

interface TextPart {
  type: 'text' | 'image'
  value: string
}

export function splitDataImageText(text: string): TextPart[] {
  if (!/data:image\//i.test(text)) return [{ type: 'text', value: text }]
  // The capture group makes `split` keep the pictures, at odd indexes. Empty parts are dropped
  // only after `map`, as their removal would shift the indexes.
  return text
    .split(new RegExp(`(${dataImagePattern.source})`, 'gi'))
    .map((value, index): TextPart => ({ type: index % 2 ? 'image' : 'text', value }))
    .filter(({ value }) => value)
}
