import { Link, type LinkOptions } from '@tiptap/extension-link'
import { type EditorState, Plugin, type Transaction } from '@tiptap/pm/state'
import { RemoveMarkStep } from '@tiptap/pm/transform'
import { findUrlEnd, safeLinkRel } from '../linkUrls'
import { ignoreAttributeChanges } from './ignoreAttributeChanges'
import { parseAsString } from './image'

/** Drops class names: they would match the application's own styles, and a pasted link could cover the window. */
export const link = Link.extend({
  addMarkView: () => ignoreAttributeChanges,

  addOptions() {
    const options = this.parent?.() as LinkOptions
    return {
      ...options,
      /** URLs that continue with Chinese punctuation are left to `punctuatedLinks` of the editor. */
      shouldAutoLink: (address) => findUrlEnd(address) === address.length && options.shouldAutoLink(address),
    }
  },

  addProseMirrorPlugins() {
    return (this.parent?.() ?? []).map((plugin) => {
      const { appendTransaction } = plugin.spec
      if (!appendTransaction) return plugin
      return new Plugin({
        ...plugin.spec,
        appendTransaction(transactions, before, state) {
          const change = appendTransaction.call(plugin, transactions, before, state)
          return change && keepPunctuationLinked(change, state)
        },
      })
    })
  },

  addAttributes() {
    const attributes = this.parent?.() ?? {}
    return {
      ...attributes,
      title: { ...attributes.title, parseHTML: parseAsString('title') },
      rel: {
        ...attributes.rel,
        renderHTML: ({ href, target, rel }) => ({ rel: target ? safeLinkRel(href, rel) : rel }),
      },
      class: { default: null, parseHTML: () => null, rendered: false },
    }
  },
})

/** The framework removes trailing blanks from a link, but also quotation marks, dashes and others: these stay. */
function keepPunctuationLinked(change: Transaction, { doc, tr }: EditorState): Transaction | null {
  const removesText = (step: unknown) =>
    step instanceof RemoveMarkStep && /\S/.test(doc.textBetween(step.from, step.to))
  if (!change.steps.some(removesText)) return change
  for (const step of change.steps) {
    if (!(step instanceof RemoveMarkStep)) tr.step(step)
    else {
      const { from, to, mark } = step
      const blanks = /\s*$/.exec(doc.textBetween(from, to))?.[0].length ?? 0
      if (blanks > 0) tr.removeMark(to - blanks, to, mark)
    }
  }
  if (!tr.docChanged) return null
  return change.storedMarksSet ? tr.setStoredMarks(change.storedMarks) : tr
}
