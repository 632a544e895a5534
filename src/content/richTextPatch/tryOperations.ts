import type { RichTextDocument, RichTextNode } from '../formats'
import { isSameJson } from './isSameJson'
import { applyBlockOperation, type BlockPatchOperation, isTextBlock } from './operations'

/** Operations rearrange blocks, but never change what one text block holds: those can be shared. */
export function copyForOperations<T extends RichTextNode>(node: T): T {
  return node.content && !isTextBlock(node) ? { ...node, content: node.content.map(copyForOperations) } : node
}

/** Whether the operations make exactly the new document of the old one, which stays as it is. */
export function isExactPatch(
  old: RichTextDocument,
  operations: readonly BlockPatchOperation[],
  next: RichTextDocument,
): boolean {
  const document = copyForOperations(old)
  return operations.every((operation) => applyBlockOperation(document, operation)) && isSameJson(document, next)
}
