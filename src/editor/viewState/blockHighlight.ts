import { type Editor, Extension } from '@tiptap/core'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { keepInView } from '@/ui/keepInView'

const key = new PluginKey<DecorationSet>('blockHighlight')
const highlightDuration = 2000

/** Highlights a block by a decoration: ProseMirror would remove a class that is set directly in the DOM. */
export const blockHighlight = Extension.create({
  name: 'blockHighlight',

  addProseMirrorPlugins() {
    return [
      new Plugin<DecorationSet>({
        key,
        state: {
          init: () => DecorationSet.empty,
          apply: (transaction, value) => transaction.getMeta(key) ?? value.map(transaction.mapping, transaction.doc),
        },
        props: { decorations: (state) => key.getState(state) },
      }),
    ]
  },
})

/** Scrolls to a block and highlights it briefly. Returns false if the document has no such block. */
export function showBlock(editor: Editor, blockId: string): boolean {
  const { state, view } = editor
  let range: [from: number, to: number] | undefined
  state.doc.descendants((node, position) => {
    if (!range && node.attrs.blockId === blockId) range = [position, position + node.nodeSize]
    return !range
  })
  if (!range) return false
  const highlight = Decoration.node(...range, { class: 'block-link-highlight' })
  view.dispatch(state.tr.setMeta(key, DecorationSet.create(state.doc, [highlight])))
  const block = view.nodeDOM(range[0])
  if (block instanceof Element) {
    block.scrollIntoView({ behavior: 'smooth', block: 'center' })
    keepInView(view.dom, () => block.isConnected && block.scrollIntoView({ block: 'center' }))
  }
  setTimeout(() => {
    if (!editor.isDestroyed) view.dispatch(view.state.tr.setMeta(key, DecorationSet.empty))
  }, highlightDuration)
  return true
}
