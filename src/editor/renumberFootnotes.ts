/*
 * Keeps footnote numbers consistent in two situations: when a newer state of the same document has
 * renumbered them, and when a passage is inserted whose numbers are already used. The first
 * compares where each footnote is first referenced, the second compares sets of identifiers. Both
 * return early if there is nothing to rename.
 */
import { type Fragment, type Node, Slice } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { type FootnotePositions, findRenumbered, renameFootnotes } from '@/content/mergeFootnotes'
import { type FootnoteIds, findConflictingNumbers } from '@/content/passageFootnotes'

/** Gives footnotes that were renumbered in `next` their new number. Open edit boxes stay open. */
export function renumberFootnotes(transaction: Transaction, next: Node): void {
  const { doc } = transaction
  const footnotes = readFootnotes(doc)
  if (footnotes.size === 0) return
  const newIds = findRenumbered(footnotes, readFootnotes(next))
  if (newIds.size === 0) return
  // Setting an attribute doesn't change node sizes, so positions read from the old `doc` stay
  // valid during the loop. Identifiers are read from it too, so swapping 1 and 2 renames each node
  // just once.
  doc.descendants((node, position) => {
    const newId = node.type.name.startsWith('footnote') && newIds.get(node.attrs.identifier)
    if (newId) transaction.setNodeAttribute(position, 'identifier', newId)
  })
}

/** Renumbers the footnotes of a slice that is inserted into a document, to avoid duplicate numbers. */
export function renumberPassage(passage: Slice, document: Node, { from, to }: { from: number; to: number }): Slice {
  const used = findUsedIds(passage.content)
  // References without a definition in the passage keep their numbers.
  if (used.defined.size === 0) return passage
  // Footnotes in the replaced range are about to disappear and can't conflict. With `from` 10 and
  // `to` 20, one at 10 is ignored and one at 20 counts.
  const newIds = findConflictingNumbers(
    used,
    findUsedIds(document.content, (position) => position < from || position >= to),
  )
  if (newIds.size === 0) return passage
  return Slice.fromJSON(document.type.schema, renameFootnotes(passage.toJSON(), newIds))
}

function findUsedIds(content: Fragment, isIncluded: (position: number) => boolean = () => true): FootnoteIds {
  const use: FootnoteIds = { defined: new Set(), referenced: new Set() }
  content.descendants(({ type, attrs }, position) => {
    if (!type.name.startsWith('footnote') || !isIncluded(position)) return
    use[type.name === 'footnoteDefinition' ? 'defined' : 'referenced'].add(attrs.identifier)
  })
  return use
}

function readFootnotes(document: Node): FootnotePositions {
  const definitions = document.children.filter(({ type }) => type.name === 'footnoteDefinition')
  const footnotes: FootnotePositions = new Map(definitions.map(({ attrs }) => [attrs.identifier, {}]))
  if (footnotes.size === 0) return footnotes
  document.descendants((line) => {
    if (!line.isTextblock) return true
    const references = line.children.filter(({ type }) => type.name === 'footnoteReference')
    // `index` counts all references of the line, including repeated ones: for 2, 2, 1 footnote 2
    // gets index 0 and footnote 1 gets index 2. A footnote that is never referenced keeps its
    // empty entry.
    references.forEach(({ attrs }, index) => {
      const isFirst = footnotes.has(attrs.identifier) && !footnotes.get(attrs.identifier)?.line
      if (isFirst) footnotes.set(attrs.identifier, { line: line.attrs.blockId, index })
    })
    return false
  })
  return footnotes
}
