/*
 * Corrects links that show their target's title when a user edits them. The plugin collects
 * document changes together with the document from before the first of them, and holds them back
 * while a composition runs. Then the old and the new document are compared around their
 * difference: new text at the edge of a link loses the link mark, and a link whose own text was
 * changed becomes an alias with the same target.
 */
import { Extension } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, type Transaction } from '@tiptap/pm/state'
import { Mapping } from '@tiptap/pm/transform'
import { noteLinkRel } from '@/content/noteLink'
import { afterComposition } from '@/lib/afterComposition'
import { findAutoTitleLinks } from './findAutoTitleLinks'
import { isAutoTitle } from './storedForm'

const titleUpdateMeta = 'sorna:namesLinks'

/** Marks a transaction that updates link titles, so that it doesn't count as an edit by the user. */
export const markAsTitleUpdate = (transaction: Transaction): Transaction => transaction.setMeta(titleUpdateMeta, true)

/** Gives an edited link a fixed text. Text typed next to a link is excluded, or a title update would replace it. */
export const keepEditedLinkText = Extension.create({
  name: 'sornaOwnWords',

  addProseMirrorPlugins() {
    const { editor } = this
    /** Changes made during an IME composition, handled when it ends: redrawing the link would interrupt it. */
    let pendingEdits: { before: Node; transactions: Transaction[] } | null = null
    return [
      new Plugin({
        appendTransaction(transactions, before, after) {
          const edits = pendingEdits ?? { before: before.doc, transactions: [] }
          pendingEdits = null
          // Once edits are held back, title updates and remote changes are collected too: the maps
          // must lead without a gap from `before` to the current document.
          if (transactions.some(({ docChanged }) => docChanged)) edits.transactions.push(...transactions)
          if (!edits.transactions.some(isUserEdit)) return null
          if (!editor.view.composing) return updateEditedLinks(edits.before, edits.transactions, after)
          // For the first batch held back, the lengths match. The empty transaction then calls
          // this method again after the composition, where it picks up `pendingEdits`.
          if (edits.transactions.length === transactions.length) {
            afterComposition(editor.view, () => editor.isDestroyed || editor.view.dispatch(editor.state.tr))
          }
          pendingEdits = edits
          return null
        },
      }),
    ]
  },
})

const isUserEdit = (transaction: Transaction) =>
  transaction.docChanged &&
  transaction.getMeta('addToHistory') !== false &&
  !transaction.getMeta(titleUpdateMeta) &&
  !isHistoryTransaction(transaction)

function updateEditedLinks(before: Node, transactions: readonly Transaction[], after: EditorState): Transaction | null {
  const { doc, schema, tr } = after
  const start = before.content.findDiffStart(doc.content)
  const end = before.content.findDiffEnd(doc.content)
  if (start === null || !end) return null
  const mapping = new Mapping(transactions.flatMap((transaction) => transaction.mapping.maps))
  const inverse = mapping.invert()
  const mark = schema.marks.link
  // In repeated text, the difference can end before it starts: changing "aa" to "aaa" in the first
  // paragraph gives a start of 3 and an `end.a` of 1.
  for (const { from, to, href, text } of findAutoTitleLinks(before, start, Math.max(start, end.a))) {
    // Mapping inwards leaves out text typed at either edge. If a link at 1–10 is deleted and
    // "ours" is then inserted at 1, `from` maps to 5 and `to` to 1, so the ends must be put in
    // order.
    const ends = [mapping.map(from, 1), mapping.map(to, -1)]
    const [first, last] = [Math.min(...ends), Math.max(...ends)]
    for (const link of findAutoTitleLinks(doc, first, last)) {
      const isUnedited = link.href !== href || link.text === text || link.parts.every(isAutoTitle)
      if (isUnedited || link.from >= last || link.to <= first) continue
      const [end, start] = [link.from + text.length, link.to - text.length]
      // Inserted text has no width in the old document. If "s" is typed after "Plan 2027" at 1–10
      // and joins the link, 10–11 maps back to 10–10, so only that letter loses the mark.
      const isNew = (from: number, to: number) => inverse.map(from, 1) >= inverse.map(to, -1)
      if (link.text.startsWith(text) && isNew(end, link.to)) tr.removeMark(end, link.to, mark)
      else if (link.text.endsWith(text) && isNew(link.from, start)) tr.removeMark(link.from, start, mark)
      else if (!link.text.startsWith(text) && !link.text.endsWith(text)) {
        const attrs = link.parts[0]?.marks.find(({ type }) => type === mark)?.attrs
        // Mark changes don't shift positions, so those read from `doc` stay valid for the next
        // link.
        tr.addMark(link.from, link.to, schema.mark('link', { ...attrs, rel: noteLinkRel('alias') }))
      }
    }
  }
  return tr.docChanged ? tr : null
}
