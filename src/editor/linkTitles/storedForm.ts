import { Fragment, type Node } from '@tiptap/pm/model'

/* Links show their target's current title, but are stored with their text, so that renaming changes no other notes. */

const storedNodes = new WeakMap<Node, readonly Node[]>()
const storedForms = new WeakMap<Node, Node>()

/** Records that the text node `title` is displayed instead of the stored ones. Returns `title`. */
export function recordStoredNodes(title: Node, original: readonly Node[]): Node {
  storedNodes.set(title, original.flatMap(getStoredNodes))
  return title
}

export const isAutoTitle = (text: Node): boolean => storedNodes.has(text)

const getStoredNodes = (node: Node): readonly Node[] => storedNodes.get(node) ?? [node]

export const getStoredText = (text: Node): string =>
  getStoredNodes(text)
    .map((part) => part.text ?? '')
    .join('')

/** Returns the stored form of a document or block; the same object if it contains no such link. */
export function toStoredForm(node: Node): Node {
  if (node.isLeaf) return node
  let result = storedForms.get(node)
  if (!result) {
    const children = node.children.flatMap((child) => (child.isText ? getStoredNodes(child) : toStoredForm(child)))
    const isSame = children.length === node.childCount && children.every((child, index) => child === node.child(index))
    result = isSame ? node : node.copy(Fragment.from(children))
    storedForms.set(node, result)
  }
  return result
}
