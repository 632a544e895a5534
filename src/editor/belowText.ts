import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin, Selection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/** Blocks with a frame: a click below one adds a paragraph after it instead of placing the caret inside. */
const framedBlocks = /^(?:codeBlock|blockquote|table|video|mathBlock|blockEmbed|horizontalRule)$/

/** A click below the last line places the caret there, in a new paragraph if needed. Footnotes stay last. */
export const belowText = Extension.create({
  name: 'sornaBelowText',

  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleClick(view, _position, event) {
          const last = view.dom.lastElementChild
          const isBelow = !!last && event.clientY > last.getBoundingClientRect().bottom
          return isBelow && event.button === 0 && placeCaretBelowText(view)
        },
      },
    }),
  ],
})

export function placeCaretBelowText(view: EditorView): boolean {
  if (!view.editable) return false
  const { doc, schema, tr } = view.state
  const end = findTextEnd(doc)
  const last = doc.resolve(end).nodeBefore
  const { paragraph } = schema.nodes
  if (paragraph && (!last || framedBlocks.test(last.type.name))) {
    tr.insert(end, paragraph.create()).setSelection(Selection.near(tr.doc.resolve(end + 1)))
  } else tr.setSelection(Selection.near(doc.resolve(end), -1))
  view.dispatch(tr.scrollIntoView())
  view.focus()
  return true
}

function findTextEnd({ children, content }: Node): number {
  let end = content.size
  for (const block of children.toReversed()) {
    if (block.type.name !== 'footnoteDefinition') break
    end -= block.nodeSize
  }
  return end
}
