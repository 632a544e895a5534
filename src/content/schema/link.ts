import { Link, type LinkOptions } from '@tiptap/extension-link'
import { type EditorState, Plugin, type Transaction } from '@tiptap/pm/state'
import { RemoveMarkStep } from '@tiptap/pm/transform'
import { endOfAddress, safeLinkRel } from '../linkRule'
import { asWritten } from './image'

/** Class names that came with a link would reach the application's own styles, and lay it over the window. */
export const link = Link.extend({
  addOptions() {
    const options = this.parent?.() as LinkOptions
    return {
      ...options,
      /** The editor's own links end before the sentence. */
      shouldAutoLink: (address) => endOfAddress(address) === address.length && options.shouldAutoLink(address),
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
          return change && keepSigns(change, state)
        },
      })
    })
  },

  addAttributes() {
    const attributes = this.parent?.() ?? {}
    return {
      ...attributes,
      title: { ...attributes.title, parseHTML: asWritten('title') },
      rel: {
        ...attributes.rel,
        renderHTML: ({ href, target, rel }) => ({ rel: target ? safeLinkRel(href, rel) : rel }),
      },
      class: { default: null, parseHTML: () => null, rendered: false },
    }
  },
})

/** The framework takes blanks at its end out of a link, and takes quotation marks, dashes and the like for some. */
function keepSigns(change: Transaction, { doc, tr }: EditorState): Transaction | null {
  const takesSigns = (step: unknown) => step instanceof RemoveMarkStep && /\S/.test(doc.textBetween(step.from, step.to))
  if (!change.steps.some(takesSigns)) return change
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
