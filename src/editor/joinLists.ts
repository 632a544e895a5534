import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { canJoin } from '@tiptap/pm/transform'

/** Joins adjacent lists of the same kind, as the last command of a chain that has changed something. */
export function joinAdjacentLists({ tr }: { tr: Transaction }): boolean {
  if (!tr.docChanged) return false
  for (const position of findJoinableListBoundaries(tr.doc).reverse()) tr.join(position)
  return true
}

/** Positions between adjacent lists of the same type and attributes, at any depth, in document order. */
function findJoinableListBoundaries(document: Node): number[] {
  const boundaries: number[] = []
  function visit(parent: Node, start: number): void {
    let previous: Node | null = null
    parent.forEach((child, offset) => {
      const position = start + offset
      const isJoinable = child.type.name === 'bulletList' || child.type.name === 'orderedList'
      if (isJoinable && previous?.type === child.type && isSameAttrs(previous.attrs, child.attrs)) {
        if (canJoin(document, position)) boundaries.push(position)
      }
      if (!child.isTextblock && !child.isLeaf) visit(child, position + 1)
      previous = child
    })
  }
  visit(document, 0)
  return boundaries
}

function isSameAttrs(a: object | null | undefined, b: object | null | undefined): boolean {
  return JSON.stringify(a ?? {}) === JSON.stringify(b ?? {})
}

export const toggleBulletListAndJoin = (editor: Editor): boolean =>
  editor.chain().focus().toggleBulletList().command(joinAdjacentLists).run()

export const toggleOrderedListAndJoin = (editor: Editor): boolean =>
  editor.chain().focus().toggleOrderedList().command(joinAdjacentLists).run()
