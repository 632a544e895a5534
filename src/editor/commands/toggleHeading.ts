import type { Editor } from '@tiptap/core'
import { Fragment, Slice } from '@tiptap/pm/model'

/** Toggles a heading. Lines joined by line breaks are separated first, so that only selected ones become headings. */
export function toggleHeadingSmart(editor: Editor | null | undefined, level: 1 | 2 | 3 | 4 | 5 | 6): void {
  if (!editor || editor.isDestroyed) return
  try {
    splitAtHardBreaks(editor)
  } catch (error) {
    console.warn('[toggleHeadingSmart] fallback:', error)
  }
  editor.chain().focus().toggleHeading({ level }).run()
}

function splitAtHardBreaks(editor: Editor): void {
  const { doc, selection, tr } = editor.state
  const breaks: number[] = []
  doc.nodesBetween(selection.from, selection.to, (block, start) => {
    if (block.type.name !== 'paragraph' && block.type.name !== 'heading') return true
    block.forEach((node, offset) => {
      if (node.type.name === 'hardBreak') breaks.push(start + 1 + offset)
    })
    return false
  })
  if (breaks.length === 0) return
  for (const position of breaks.reverse()) {
    const block = tr.doc.resolve(position).parent.copy()
    // Splits in a single step, so that a caret at the end of a line stays in that line.
    tr.replace(position, position + 1, new Slice(Fragment.from([block, block]), 1, 1))
  }
  editor.view.dispatch(tr)
}
