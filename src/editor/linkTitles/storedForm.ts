import { Fragment, type Node } from '@tiptap/pm/model'

/*
 * A link with an automatic title shows the current title of its target, but is stored with its original text, so that
 * renaming a note doesn't change other notes. Maps displayed text nodes to the stored ones until the link is edited.
 */

const stored = new WeakMap<Node, readonly Node[]>()
const storedBlocks = new WeakMap<Node, Node>()

/** Records that `shown` is displayed instead of the stored nodes `parts` (several if, for example, a part is bold). */
export function standIn(shown: Node, parts: readonly Node[]): Node {
  stored.set(shown, parts.flatMap(storedParts))
  return shown
}

export const isStandIn = (text: Node): boolean => stored.has(text)

const storedParts = (node: Node): readonly Node[] => stored.get(node) ?? [node]

/** The stored text of a text node. */
export const storedWords = (text: Node): string =>
  storedParts(text)
    .map((part) => part.text ?? '')
    .join('')

/** Returns the stored form of a document or block; the same object if it contains no such link. */
export function storedForm(node: Node): Node {
  if (node.isLeaf) return node
  let form = storedBlocks.get(node)
  if (!form) {
    const children = node.children.flatMap((child) => (child.isText ? storedParts(child) : storedForm(child)))
    const isSame = children.length === node.childCount && children.every((child, index) => child === node.child(index))
    form = isSame ? node : node.copy(Fragment.from(children))
    storedBlocks.set(node, form)
  }
  return form
}
