/*
 * The hint isn't part of the document: a node decoration puts a class and the text as an attribute
 * on the first paragraph, worked out from the current document and selection.
 */
import { Extension } from '@tiptap/core'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { t } from '@/i18n'
import './texts'

/** Shows a hint in an empty first paragraph. Tiptap's own placeholder checks all blocks at every key. */
export const placeholder = Extension.create({
  name: 'placeholder',

  addProseMirrorPlugins() {
    const text = t('tiptap.placeholder')
    return [
      new Plugin({
        key: new PluginKey('placeholder'),
        props: {
          decorations({ doc, selection }) {
            const first = doc.firstChild
            if (first?.type.name !== 'paragraph' || first.content.size > 0) return null
            // With more blocks, the hint shows only while the selection starts in the first
            // paragraph. Empty, it has size 2, and a caret in a paragraph after it is at 3 or
            // later.
            if (doc.childCount > 1 && selection.from > first.nodeSize) return null
            return DecorationSet.create(doc, [
              Decoration.node(0, first.nodeSize, { class: 'is-editor-empty', 'data-placeholder': text }),
            ])
          },
        },
      }),
    ]
  },
})
