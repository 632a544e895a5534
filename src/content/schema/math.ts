/*
 * Defines an inline and a block formula, both atoms that keep their LaTeX source in an attribute
 * and write no visible text. Typing creates them: an inline formula once a blank follows it, a
 * block as soon as a line consists of two dollar signs. The block starts empty and is selected at
 * once.
 */
import { InputRule, Node } from '@tiptap/core'
import { NodeSelection } from '@tiptap/pm/state'
import { inlineFormula } from '../inlineFormula'
import { replaceTypedText } from './typedBlock'

/**
 * The group in front consumes one character, unless the formula starts the text. A backslash,
 * dollar sign or word character there prevents a match. It doesn't capture, so the first group of
 * `inlineFormula` is the source.
 */
const typedFormula = new RegExp(String.raw`(?:^|[^\\$\w])${inlineFormula}\s$`)

export const mathInline = Node.create({
  name: 'mathInline',
  group: 'inline',
  inline: true,
  atom: true,
  selectable: true,
  marks: '',

  addAttributes() {
    return {
      latex: {
        default: '',
        parseHTML: (element) => element.getAttribute('data-latex') ?? '',
        renderHTML: ({ latex }) => ({ 'data-latex': latex ?? '' }),
      },
    }
  },

  parseHTML() {
    return [{ tag: 'span[data-math-inline]' }]
  },

  renderHTML({ HTMLAttributes }) {
    return ['span', { 'data-math-inline': 'true', ...HTMLAttributes }]
  },

  addInputRules() {
    return [
      new InputRule({
        // The same rule as in Markdown: "US$ 5 or $ 6" are prices.
        find: typedFormula,
        handler: ({ state, range, match }) => {
          const [, latex] = match
          // Skips the character consumed in front of the formula, such as an opening bracket;
          // otherwise the replacement would delete it.
          const start = range.from + match[0].indexOf('$')
          state.tr.replaceWith(start, range.to, [this.type.create({ latex }), state.schema.text(' ')])
        },
      }),
    ]
  },
})

export const mathBlock = Node.create({
  name: 'mathBlock',
  group: 'block',
  atom: true,
  selectable: true,
  draggable: true,
  marks: '',

  addAttributes() {
    return {
      latex: {
        default: '',
        // A `div` without a source in the attribute can carry it as text.
        parseHTML: (element) => element.getAttribute('data-latex') || (element.textContent ?? '').trim(),
        renderHTML: ({ latex }) => ({ 'data-latex': latex ?? '' }),
      },
    }
  },

  parseHTML() {
    return [{ tag: 'div[data-math-block]' }]
  },

  renderHTML({ HTMLAttributes }) {
    return ['div', { 'data-math-block': 'true', ...HTMLAttributes }]
  },

  addInputRules() {
    return [
      new InputRule({
        find: /^\$\$$/,
        // Input rules only see the text before the cursor. The check of the whole parent leaves
        // dollar signs typed in front of other text alone, and `null` cancels the rule.
        handler: ({ state, range }) => {
          // The second dollar sign may or may not be in the document already.
          if (!/^\$\$?$/.test(state.doc.resolve(range.from).parent.textContent)) return null
          const { tr } = state
          // The selection needs the node's position in the document after the replacement, so it
          // is created from `tr.doc`.
          const position = replaceTypedText(tr, range.from, range.to, this.type.create())
          // Selecting an empty formula opens its input box.
          tr.setSelection(NodeSelection.create(tr.doc, position))
        },
      }),
    ]
  },
})
