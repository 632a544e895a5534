import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { canJoin } from '@tiptap/pm/transform'

/** Joins adjacent lists of the same kind after a command. */
export function joinAdjacentLists(editor: Editor | null | undefined): boolean {
  if (!editor || editor.isDestroyed) return false
  const { doc, tr } = editor.state
  const boundaries = findJoinableListBoundaries(doc)
  if (boundaries.length === 0) return false
  for (const position of boundaries.reverse()) tr.join(position)
  editor.view.dispatch(tr)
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

export function toggleBulletListAndJoin(editor: Editor): boolean {
  const hasRun = editor.chain().focus().toggleBulletList().run()
  if (hasRun) joinAdjacentLists(editor)
  return hasRun
}

export function toggleOrderedListAndJoin(editor: Editor): boolean {
  const hasRun = editor.chain().focus().toggleOrderedList().run()
  if (hasRun) joinAdjacentLists(editor)
  return hasRun
}
