/*
 * Turns alignment, indent and line height into inline CSS, and registers the last two as
 * attributes of the node types that declare them. Values are checked when the style is written, so
 * an invalid one simply yields no declaration.
 */
import { Extension } from '@tiptap/core'
import { clamp } from '@/lib/clamp'
import { namesOfKinds } from '../nodeKinds'

type Attributes = Readonly<Record<string, unknown>>

const indentWidth = 32
const maxIndents = 8

/** Inline CSS for pages that display notes without an editor. */
export function blockLayoutStyle({ textAlign, indent, lineHeight }: Attributes = {}): string {
  // Missing or non-numeric values become 0, fractions are cut off, and 12 becomes 8, which gives a
  // margin of 256px.
  const level = clamp(Math.trunc(Number(indent)) || 0, 0, maxIndents)
  // `null` becomes 0 and "24px" becomes NaN: both fail the range check below.
  const height = Number(lineHeight)
  return [
    ['left', 'center', 'right', 'justify'].includes(String(textAlign)) && `text-align: ${textAlign}`,
    level > 0 && `margin-left: ${level * indentWidth}px`,
    height >= 1 && height <= 3 && `line-height: ${height}`,
  ]
    .filter(Boolean)
    .join('; ')
}

/** Used by the visible editor and for stored notes. Other conversions ignore these attributes. */
export const blockLayout = Extension.create({
  name: 'blockLayout',
  addGlobalAttributes() {
    // Each attribute needs its own entry because the node types that have it can differ.
    return (['indent', 'lineHeight'] as const).map((name) => ({
      types: namesOfKinds(({ attributes }) => attributes !== undefined && name in attributes),
      attributes: {
        [name]: {
          default: name === 'indent' ? 0 : null,
          parseHTML: ({ dataset, style }) =>
            name === 'indent' ? Number(dataset.indent ?? 0) : style.lineHeight || null,
          renderHTML(attributes: Attributes) {
            const style = blockLayoutStyle({ [name]: attributes[name] })
            return style ? { style } : {}
          },
        },
      },
    }))
  },
})
