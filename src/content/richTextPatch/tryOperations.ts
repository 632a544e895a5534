import type { RichTextDocument, RichTextNode } from '../formats'
import { isSameJson } from './isSameJson'
import { applyBlockOperation, type BlockPatchOperation, isTextBlock } from './operations'

/** Copies all nodes that operations may change. Text blocks are shared, since operations only replace them. */
export function copyForOperations<T extends RichTextNode>(node: T): T {
  return node.content && !isTextBlock(node) ? { ...node, content: node.content.map(copyForOperations) } : node
}

/** Whether the operations turn `old` into exactly `next`. Doesn't change `old`. */
export function isExactPatch(
  old: RichTextDocument,
  operations: readonly BlockPatchOperation[],
  next: RichTextDocument,
): boolean {
  const document = copyForOperations(old)
  return operations.every((operation) => applyBlockOperation(document, operation)) && isSameJson(document, next)
}
