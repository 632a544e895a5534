import { type Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { detectPhoneOrUrl } from '../links'

/** `~~struck~~`, `==marked==` and web addresses, which end at an unbalanced closing bracket. */
const markPattern =
  /(?<!\S)(~~|==)(?=\S)([^~=]*[^\s~=])\1|https?:\/\/(?:\([^\s()]*\)|[^\s()<>"'`，。！？；：（）【】])*(?:\([^\s()]*\)|[^\s()<>"'`，。！？；：（）【】.,!?;:])/gi

/** Applies the same marks and links to the pasted text as if it had been typed. */
export function addTypedMarks(transaction: Transaction, { from, to }: Selection): void {
  const { doc, mapping } = transaction
  const [start, end] = [mapping.map(from, -1), mapping.map(to)]
  const { strike, highlight, link } = doc.type.schema.marks
  const found: [position: number, whole: string, sign: string | undefined][] = []
  doc.nodesBetween(start, end, (node, position) => {
    if (!node.isText) return !node.type.spec.code
    if (node.marks.some(({ type }) => type.spec.code || type === link)) return false
    const textStart = Math.max(start, position)
    const text = (node.text ?? '').slice(textStart - position, end - position)
    for (const { index, 0: matched, 1: delimiter } of text.matchAll(markPattern))
      found.push([textStart + index, matched, delimiter])
    return false
  })
  for (const [position, matched, delimiter] of found.reverse()) {
    const matchEnd = position + matched.length
    const mark = delimiter ? (delimiter === '~~' ? strike : highlight)?.create() : link?.create({ href: matched })
    if (!mark) continue
    transaction.addMark(position, matchEnd, mark)
    if (delimiter) transaction.delete(matchEnd - 2, matchEnd).delete(position, position + 2)
    else transaction.removeStoredMark(mark)
  }
}

/**
 * Links the selected text to a pasted address, and moves the caret behind it. Returns false to paste normally, as over
 * another address.
 */
export function linkSelectedText(view: EditorView, text: string): boolean {
  const { doc, selection, schema, tr } = view.state
  const isAddress = (text: string) => detectPhoneOrUrl(text, false)?.value === text.trim()
  if (!(selection instanceof TextSelection) || !isAddress(text) || !schema.marks.link) return false
  const selected = doc.textBetween(selection.from, selection.to, ' ')
  if (!selected.trim() || isAddress(selected)) return false
  const link = schema.marks.link.create({ href: detectPhoneOrUrl(text, false)?.href })
  tr.addMark(selection.from, selection.to, link).setSelection(TextSelection.create(tr.doc, selection.to))
  view.dispatch(tr.removeStoredMark(link).scrollIntoView())
  return true
}
