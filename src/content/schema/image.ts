/*
 * Extends the image node with size, rotation and mirroring, and builds the CSS that displays them.
 * When HTML is read, the data attributes take precedence and the inline `transform` is the
 * fallback. Rotation and mirroring share that one CSS property, so the renderer of `rotation`
 * writes the style for both.
 */
import { Image } from '@tiptap/extension-image'

/* Images can be rotated by quarter turns and mirrored. The file itself stays unchanged. */

export type ImageRotation = 0 | 90 | 180 | 270

/** Rounds to the nearest quarter turn, clockwise. Returns 0 for invalid values. */
export function normalizeImageRotation(value: unknown): ImageRotation {
  const degrees = Number(value)
  if (!Number.isFinite(degrees)) return 0
  // `%` keeps the sign in JavaScript, hence the added 360: -90 becomes 270. 450 becomes 90, and
  // 100 is rounded to 90.
  return ((((Math.round(degrees / 90) * 90) % 360) + 360) % 360) as ImageRotation
}

export function parseBooleanAttr(value: unknown): boolean {
  return value === true || value === 1 || value === '1' || (typeof value === 'string' && value.toLowerCase() === 'true')
}

export function imageTransformCss(rotation: unknown, flipX: unknown): string {
  const degrees = normalizeImageRotation(rotation)
  // CSS applies the rightmost function first: the image is mirrored, then rotated. In the opposite
  // order, a mirrored image would turn the other way at 90 and 270 degrees.
  return [degrees ? `rotate(${degrees}deg)` : '', parseBooleanAttr(flipX) ? 'scaleX(-1)' : ''].filter(Boolean).join(' ')
}

export function parseImageRotation(element: Element): ImageRotation {
  const stored = element.getAttribute('data-image-rotation')
  // A stored value decides even if it is invalid: the result is then 0, and the style isn't
  // consulted.
  if (stored !== null) return normalizeImageRotation(stored)
  return normalizeImageRotation(/rotate\((-?\d+(?:\.\d+)?)deg\)/i.exec(inlineTransform(element))?.[1])
}

function inlineTransform(element: Element): string {
  // The property name must start a declaration, so `text-transform` doesn't match.
  return /(?:^|;)\s*transform\s*:([^;]*)/i.exec(element.getAttribute('style') ?? '')?.[1] ?? ''
}

export function parseImageFlipX(element: Element): boolean {
  const stored = element.getAttribute('data-image-flip-x')
  if (stored !== null) return parseBooleanAttr(stored)
  return /scaleX\(\s*-1\s*\)/i.test(inlineTransform(element))
}

/** Prevents the editor framework from parsing "1.50" as a number. */
export const parseAsString = (name: string) => (element: HTMLElement) => element.getAttribute(name)

/** A block by default. The visible editor configures it as inline. */
export const image = Image.extend({
  addAttributes() {
    const attributes = this.parent?.() ?? {}
    return {
      ...attributes,
      alt: { ...attributes.alt, parseHTML: parseAsString('alt') },
      title: { ...attributes.title, parseHTML: parseAsString('title') },
      width: sizeAttribute('width'),
      height: sizeAttribute('height'),
      rotation: {
        default: 0,
        parseHTML: parseImageRotation,
        // Receives all attributes of the node, including `flipX`. An image that is only mirrored
        // gets the style but no rotation attribute.
        renderHTML({ rotation, flipX }) {
          const degrees = normalizeImageRotation(rotation)
          const transform = imageTransformCss(degrees, flipX)
          return {
            ...(!!degrees && { 'data-image-rotation': String(degrees) }),
            ...(!!transform && { style: `transform:${transform};transform-origin:center center;` }),
          }
        },
      },
      flipX: {
        default: false,
        parseHTML: parseImageFlipX,
        // Only the marker for parsing; the visible effect comes from the style above.
        renderHTML: ({ flipX }) => (parseBooleanAttr(flipX) ? { 'data-image-flip-x': 'true' } : {}),
      },
    }
  },
}).configure({ allowBase64: true })

function sizeAttribute(name: 'width' | 'height') {
  return {
    default: null,
    parseHTML(element: HTMLElement) {
      // "320px" gives 320. Text without a leading number gives NaN, which fails the comparison and
      // becomes `null`, as do 0 and negative sizes.
      const size = Number.parseInt(element.getAttribute(name) ?? '', 10)
      return size > 0 ? size : null
    },
    renderHTML: (attributes: Record<string, unknown>) =>
      attributes[name] == null ? {} : { [name]: String(attributes[name]) },
  }
}
