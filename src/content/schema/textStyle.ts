import { type Attribute, type Command, type Editor, Extension, getStyleProperty } from '@tiptap/core'
import { Highlight } from '@tiptap/extension-highlight'
import { Color, FontSize, TextStyle } from '@tiptap/extension-text-style'
import { fontSizeRanges } from '../richTextPatch/sanitizePatchNode'
import { ignoreAttributeChanges } from './ignoreAttributeChanges'
import { tableFidelity } from './tables'

/** `name`: key of the label in `editor.style`. */
export const FONT_SIZE_PRESETS = [
  { name: 'sizeSmall', value: '12px' },
  { name: 'sizeNormal', value: '16px' },
  { name: 'sizeLarge', value: '20px' },
  { name: 'sizeXLarge', value: '24px' },
] as const

export const TEXT_COLOR_PALETTE = [
  '#0f172a',
  '#475569',
  '#94a3b8',
  '#ef4444',
  '#f97316',
  '#eab308',
  '#22c55e',
  '#10b981',
  '#06b6d4',
  '#3b82f6',
  '#8b5cf6',
  '#ec4899',
] as const

export const HIGHLIGHT_COLOR_PALETTE = [
  '#fef9c3',
  '#fed7aa',
  '#fecaca',
  '#bbf7d0',
  '#a5f3fc',
  '#bfdbfe',
  '#ddd6fe',
  '#fbcfe8',
  '#e5e7eb',
  '#fde68a',
  '#bae6fd',
  '#fecdd3',
] as const

const inlineFormats = ['textStyle', 'highlight', 'bold', 'italic', 'underline', 'strike', 'code']

export function isValidFontSize(text: string | null | undefined): boolean {
  const match = text && text.length <= 12 ? /^([\d.]+)(px|em|rem|%)$/.exec(text) : null
  if (!match) return false
  const size = Number.parseFloat(match[1] as string)
  const [min, max] = fontSizeRanges[match[2] as string] as [number, number]
  return size >= min && size <= max
}

/** Returns null instead of '' for missing styles. */
function styleAttribute(property: string, attribute: Attribute | undefined): Attribute {
  return { ...attribute, parseHTML: (element) => withHexColors(getStyleProperty(element, property) ?? '') || null }
}

/** Converts `rgb(…)` back to the hex color that the user chose. Browsers rewrite colors, also on the clipboard. */
export function withHexColors(style: string): string {
  return style.replace(/rgb\((\d+), ?(\d+), ?(\d+)\)/g, (_, ...channels: string[]) => {
    const digits = channels.slice(0, 3).map((channel) => Number(channel).toString(16).padStart(2, '0'))
    return `#${digits.join('')}`
  })
}

const color = Color.extend({
  addGlobalAttributes() {
    const [group] = this.parent?.() ?? []
    return [{ types: ['textStyle'], attributes: { color: styleAttribute('color', group?.attributes.color) } }]
  },
})

/** Supports several colors. A highlight without a color is the default one. */
export const highlight = Highlight.extend({
  addMarkView: () => ignoreAttributeChanges,

  addAttributes() {
    const parent = this.parent?.() as Record<string, Attribute> | undefined
    return {
      color: {
        ...parent?.color,
        parseHTML: (element) =>
          withHexColors(element.dataset.color || (getStyleProperty(element, 'background-color') ?? '')) || null,
      },
    }
  },
}).configure({ multicolor: true })

/** `setFontSize` rejects invalid sizes. Sizes in pasted text aren't checked. */
const fontSize = FontSize.extend({
  addGlobalAttributes() {
    const [group] = this.parent?.() ?? []
    return [{ types: ['textStyle'], attributes: { fontSize: styleAttribute('font-size', group?.attributes.fontSize) } }]
  },

  addCommands() {
    return {
      ...this.parent?.(),
      setFontSize:
        (size) =>
        ({ chain }) =>
          isValidFontSize(size) && chain().setMark('textStyle', { fontSize: size }).run(),
    }
  },
})

/** Removes all formatting except links. Without a selection, text typed next has none. */
export function clearInlineFormats(editor: Editor): boolean {
  const formats = inlineFormats.flatMap((name) => editor.schema.marks[name] ?? [])
  const clear: Command = ({ tr }) => {
    const { empty, ranges } = tr.selection
    // At a caret, these steps would change nothing, but reset the stored marks.
    if (!empty) {
      for (const { $from, $to } of ranges) for (const format of formats) tr.removeMark($from.pos, $to.pos, format)
    }
    for (const format of formats) tr.removeStoredMark(format)
    return true
  }
  return editor.chain().focus().command(clear).run()
}

const clearInlineFormatHotkey = Extension.create({
  name: 'clearInlineFormatHotkey',

  addKeyboardShortcuts() {
    return {
      'Mod-Shift-x': ({ editor }) => clearInlineFormats(editor),
    }
  },
})

const textStyle = TextStyle.extend({ addMarkView: () => ignoreAttributeChanges })

/** Part of every extension list. */
export const textStyleExtras = [textStyle, color, fontSize, clearInlineFormatHotkey, tableFidelity]
