/*
 * Defines a block node whose only data is `href`, written as an empty `div` with one data
 * attribute and read back from it. Typing a block link with an exclamation mark in front creates
 * the same node.
 */
import { InputRule, mergeAttributes, Node } from '@tiptap/core'
import { replaceTypedText } from './typedBlock'

/** Displays a block of another note. `href` is the target of a block link. */
export const blockEmbed = Node.create({
  name: 'blockEmbed',
  group: 'block',
  atom: true,
  selectable: true,
  draggable: true,

  addAttributes() {
    return {
      href: {
        default: '',
        parseHTML: (element) => element.getAttribute('data-sorna-block-embed') ?? '',
        renderHTML: ({ href }) => ({ 'data-sorna-block-embed': href }),
      },
    }
  },

  parseHTML() {
    return [{ tag: 'div[data-sorna-block-embed]' }]
  },

  renderHTML({ HTMLAttributes }) {
    return ['div', mergeAttributes(HTMLAttributes)]
  },

  addInputRules() {
    return [
      new InputRule({
        find: /!\[\[(note:[0-9a-f-]{36}#blk:[a-z0-9_-]+)\]\]\s$/i,
        // The pattern demands a blank after the brackets, so an unfinished address stays text.
        // `match[1]` is the address without the exclamation mark and brackets.
        handler: ({ state, range, match }) => {
          replaceTypedText(state.tr, range.from, range.to, this.type.create({ href: match[1] }))
        },
      }),
    ]
  },
})
