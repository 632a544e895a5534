/*
 * Adds a `lineHeight` attribute to several block types, plus commands that set or clear it. One
 * validity check guards parsing, rendering and setting, so other values neither enter from HTML
 * nor reach the page. Both commands end in the same helper, which collects the affected blocks
 * first and then writes only where the value changes.
 */
import { Extension } from '@tiptap/core'
import type { EditorState, Transaction } from '@tiptap/pm/state'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    lineHeight: {
      /** Returns false unless the value is a plain number from 1 to 3. */
      setLineHeight(value: string): ReturnType
      unsetLineHeight(): ReturnType
    }
  }
}

/** `name` is a translation key in `editor.style`. */
export const lineHeightPresets = [
  { name: 'lineCompact', value: '1' },
  { name: 'lineNormal', value: '1.4' },
  { name: 'lineComfortable', value: '1.6' },
  { name: 'lineLoose', value: '1.8' },
  { name: 'lineDouble', value: '2' },
] as const

/** Node types with a line height, innermost first. */
export const lineHeightTypes = [
  'paragraph',
  'heading',
  'listItem',
  'taskItem',
  'blockquote',
  'tableCell',
  'tableHeader',
]

/**
 * Requires one digit with at most two decimals, then checks the range: "1.4" and "3" pass, while
 * "1.455", "24px" and "normal" fail the pattern and "3.5" fails the range.
 */
export function isValidLineHeight(value: unknown): value is string {
  return typeof value === 'string' && /^\d(?:\.\d{1,2})?$/.test(value) && Number(value) >= 1 && Number(value) <= 3
}

export const lineHeight = Extension.create({
  name: 'lineHeight',

  addGlobalAttributes() {
    return [
      {
        types: lineHeightTypes,
        attributes: {
          lineHeight: {
            default: null,
            parseHTML: ({ style }) => (isValidLineHeight(style.lineHeight) ? style.lineHeight : null),
            // Null, the default, fails the check too, so such a block gets no inline style.
            renderHTML: ({ lineHeight }) =>
              isValidLineHeight(lineHeight) ? { style: `line-height: ${lineHeight}` } : {},
          },
        },
      },
    ]
  },

  addCommands() {
    return {
      setLineHeight:
        (value) =>
        ({ state, tr }) =>
          isValidLineHeight(value) && applyLineHeight(state, tr, value),
      unsetLineHeight:
        () =>
        ({ state, tr }) =>
          applyLineHeight(state, tr, null),
    }
  },
})

/** Sets the line height of all selected blocks and their parents, such as lists, quotes and cells. */
function applyLineHeight({ doc, selection }: EditorState, tr: Transaction, value: string | null): boolean {
  // A set, because the two loops below can reach the same block twice, for example the paragraph
  // around the caret.
  const targets = new Set<number>()
  for (const { $from, $to } of selection.ranges) {
    doc.nodesBetween($from.pos, $to.pos, (node, position) => {
      if (lineHeightTypes.includes(node.type.name)) targets.add(position)
    })
    for (const end of [$from, $to]) {
      for (let depth = end.depth; depth > 0; depth -= 1) {
        if (lineHeightTypes.includes(end.node(depth).type.name)) targets.add(end.before(depth))
      }
    }
  }
  // A missing attribute counts as null, so clearing blocks without a line height changes nothing
  // and the command returns false. Setting attributes leaves node sizes alone, so the collected
  // positions stay valid throughout the loop.
  const differing = [...targets].filter((position) => (doc.nodeAt(position)?.attrs.lineHeight ?? null) !== value)
  for (const position of differing) tr.setNodeAttribute(position, 'lineHeight', value)
  if (differing.length > 0) tr.scrollIntoView()
  return differing.length > 0
}
