import { Extension } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, type Transaction } from '@tiptap/pm/state'
import { Mapping } from '@tiptap/pm/transform'
import { noteLinkRel } from '@/content/noteLink'
import { afterComposition } from '@/lib/afterComposition'
import { findAutoTitleLinks } from './findAutoTitleLinks'
import { isStandIn } from './storedForm'

const namesLinks = 'sorna:namesLinks'

/** Marks a transaction that updates link titles, so that it doesn't count as an edit by the user. */
export const namingLinks = (transaction: Transaction): Transaction => transaction.setMeta(namesLinks, true)

/**
 * Turns a link with an automatic title into one with a fixed text when the user edits its text. Text typed directly
 * before or after the link is excluded from it: otherwise the next title update would replace it.
 */
export const keepEditedLinkText = Extension.create({
  name: 'sornaOwnWords',

  addProseMirrorPlugins() {
    const { editor } = this
    /** Changes made during an IME composition, handled when it ends: redrawing the link would interrupt it. */
    let waiting: { before: Node; transactions: Transaction[] } | null = null
    return [
      new Plugin({
        appendTransaction(transactions, before, after) {
          const edits = waiting ?? { before: before.doc, transactions: [] }
          waiting = null
          if (transactions.some(({ docChanged }) => docChanged)) edits.transactions.push(...transactions)
          if (!edits.transactions.some(isByHand)) return null
          if (!editor.view.composing) return followEdits(edits.before, edits.transactions, after)
          if (edits.transactions.length === transactions.length) {
            afterComposition(editor.view, () => editor.isDestroyed || editor.view.dispatch(editor.state.tr))
          }
          waiting = edits
          return null
        },
      }),
    ]
  },
})

const isByHand = (transaction: Transaction) =>
  transaction.docChanged &&
  transaction.getMeta('addToHistory') !== false &&
  !transaction.getMeta(namesLinks) &&
  !isHistoryTransaction(transaction)

function followEdits(before: Node, transactions: readonly Transaction[], after: EditorState): Transaction | null {
  const { doc, schema, tr } = after
  const start = before.content.findDiffStart(doc.content)
  const end = before.content.findDiffEnd(doc.content)
  if (start === null || !end) return null
  const mapping = new Mapping(transactions.flatMap((transaction) => transaction.mapping.maps))
  const back = mapping.invert()
  const mark = schema.marks.link
  for (const { from, to, href, text } of findAutoTitleLinks(before, start, Math.max(start, end.a))) {
    const ends = [mapping.map(from, 1), mapping.map(to, -1)]
    const [first, last] = [Math.min(...ends), Math.max(...ends)]
    for (const now of findAutoTitleLinks(doc, first, last)) {
      const isSame = now.href !== href || now.text === text || now.parts.every(isStandIn)
      if (isSame || now.from >= last || now.to <= first) continue
      const [end, start] = [now.from + text.length, now.to - text.length]
      const isNew = (from: number, to: number) => back.map(from, 1) >= back.map(to, -1)
      if (now.text.startsWith(text) && isNew(end, now.to)) tr.removeMark(end, now.to, mark)
      else if (now.text.endsWith(text) && isNew(now.from, start)) tr.removeMark(now.from, start, mark)
      else if (!now.text.startsWith(text) && !now.text.endsWith(text)) {
        const attrs = now.parts[0]?.marks.find(({ type }) => type === mark)?.attrs
        tr.addMark(now.from, now.to, schema.mark('link', { ...attrs, rel: noteLinkRel('alias') }))
      }
    }
  }
  return tr.docChanged ? tr : null
}
