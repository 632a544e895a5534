import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { type Footnotes, findRenumbered } from '@/content/joinFootnotes'

/** A new footnote whose number somebody else has also given to one gets another: the box in which it is written stays. */
export function renumberFootnotes(transaction: Transaction, next: Node): void {
  const { doc } = transaction
  const footnotes = readFootnotes(doc)
  if (footnotes.size === 0) return
  const names = findRenumbered(footnotes, readFootnotes(next))
  if (names.size === 0) return
  doc.descendants((node, position) => {
    const name = node.type.name.startsWith('footnote') && names.get(node.attrs.identifier)
    if (name) transaction.setNodeAttribute(position, 'identifier', name)
  })
}

function readFootnotes(document: Node): Footnotes {
  const definitions = document.children.filter(({ type }) => type.name === 'footnoteDefinition')
  const footnotes: Footnotes = new Map(definitions.map(({ attrs }) => [attrs.identifier, {}]))
  if (footnotes.size === 0) return footnotes
  document.descendants((line) => {
    if (!line.isTextblock) return true
    const references = line.children.filter(({ type }) => type.name === 'footnoteReference')
    references.forEach(({ attrs }, index) => {
      const isFirst = footnotes.has(attrs.identifier) && !footnotes.get(attrs.identifier)?.line
      if (isFirst) footnotes.set(attrs.identifier, { line: line.attrs.blockId, index })
    })
    return false
  })
  return footnotes
}
