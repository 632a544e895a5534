import { Fragment, type Node } from '@tiptap/pm/model'

/*
 * A link that follows its target's title shows the title of now, and stays stored with the words that it was made with: to
 * rename a note changes no other. What is shown knows what it stands for, as long as nobody edits it.
 */

const stored = new WeakMap<Node, readonly Node[]>()
const storedBlocks = new WeakMap<Node, Node>()

/** `parts`: half of a link may be bold. */
export function standIn(shown: Node, parts: readonly Node[]): Node {
  stored.set(shown, parts.flatMap(storedParts))
  return shown
}

export const isStandIn = (text: Node): boolean => stored.has(text)

const storedParts = (node: Node): readonly Node[] => stored.get(node) ?? [node]

/** What a piece of text is stored as. */
export const storedWords = (text: Node): string =>
  storedParts(text)
    .map((part) => part.text ?? '')
    .join('')

/** A document, or one of its blocks, as it is stored. Without any such link it is the very same. */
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
