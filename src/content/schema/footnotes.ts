/*
 * Defines an inline node for references and a block node for definitions. Both are atoms that keep
 * their data in attributes; the label `[^1]` in the HTML is output only. Nothing here keeps a pair
 * in step, so code that inserts a footnote can ask `nextFootnoteId` for an identifier that neither
 * kind uses.
 */
import { type Editor, InputRule, Node } from '@tiptap/core'

/* References and definitions are independent nodes with the same identifier. */

const identifierAttribute = {
  default: '',
  // The attribute that `renderHTML` writes comes first, even if it is empty; the shorter name is a
  // fallback.
  parseHTML: (element: HTMLElement) =>
    element.getAttribute('data-footnote-identifier') ?? element.getAttribute('data-identifier') ?? '',
  renderHTML: ({ identifier }: { identifier?: string }) => ({ 'data-footnote-identifier': identifier ?? '' }),
}

export const footnoteReference = Node.create({
  name: 'footnoteReference',
  group: 'inline',
  inline: true,
  atom: true,
  selectable: true,
  marks: '',

  addAttributes() {
    return { identifier: identifierAttribute }
  },

  parseHTML() {
    return [{ tag: 'sup[data-footnote-ref]' }, { tag: 'span[data-footnote-ref]' }]
  },

  renderHTML({ node, HTMLAttributes }) {
    const identifier = node.attrs.identifier ?? ''
    return ['sup', { ...HTMLAttributes, 'data-footnote-ref': identifier }, `[^${identifier}]`]
  },

  addInputRules() {
    return [
      new InputRule({
        find: /\[\^([A-Za-z0-9_-]+)\]\s$/,
        handler: ({ state, range, match }) => {
          // The handler's replacement takes the place of the typed blank, so the blank is inserted
          // again after the reference.
          const reference = this.type.create({ identifier: match[1] })
          state.tr.replaceWith(range.from, range.to, [reference, state.schema.text(' ')])
        },
      }),
    ]
  },
})

export const footnoteDefinition = Node.create({
  name: 'footnoteDefinition',
  group: 'block',
  atom: true,
  selectable: true,
  draggable: true,
  defining: true,
  marks: '',

  addAttributes() {
    return {
      identifier: identifierAttribute,
      content: {
        default: '',
        // An empty attribute also falls back to the text: `[^1]: Note` gives "Note".
        parseHTML: (element) => element.getAttribute('data-footnote-content') || parseContentText(element),
        renderHTML: ({ content }) => ({ 'data-footnote-content': content ?? '' }),
      },
    }
  },

  parseHTML() {
    return [{ tag: 'div[data-footnote-def]' }]
  },

  renderHTML({ node, HTMLAttributes }) {
    const { identifier, content } = node.attrs
    return ['div', { ...HTMLAttributes, 'data-footnote-def': identifier ?? '' }, `[^${identifier}]: ${content}`]
  },
})

/** Returns the smallest number that no footnote in the document uses. */
export function nextFootnoteId(editor: Pick<Editor, 'state'> | null | undefined): string {
  // Holds the identifiers of references and definitions alike. If "1", "3" and "a" are taken, the
  // result is "2". Without an editor the set stays empty and the result is "1".
  const taken = new Set<string>()
  editor?.state?.doc.descendants((node) => {
    if (node.type.name.startsWith('footnote')) taken.add(node.attrs.identifier)
  })
  for (let number = 1; number <= 9999; number += 1) {
    if (!taken.has(String(number))) return String(number)
  }
  // Reached only when all numbers from 1 to 9999 are taken.
  return String(Date.now())
}

/** For elements without the content attribute. Removes the label that `renderHTML` writes. */
const parseContentText = ({ textContent }: Element) => (textContent ?? '').replace(/^\s*\[\^[^\]]*\]:/, '').trim()
