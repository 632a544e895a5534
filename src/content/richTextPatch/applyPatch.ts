import type { RichTextDocument, RichTextNode } from '../formats'
import { toCanonicalForm } from './canonicalForm'
import { applyBlockOperation, type BlockPatchOperation, blockIdOf, simpleListItem } from './operations'
import { isBlockId, sanitizePatchNode } from './sanitizePatchNode'

const positions: ReadonlyMap<string, readonly unknown[]> = new Map([
  ['create listItem', ['before', 'after']],
  ['move listItem', ['inside', 'before', 'after']],
  ['lift listItem', ['before', 'after']],
  ['move', ['before']],
])

/** The code says what is wrong; the client saves the whole note then. */
export class RichTextPatchError extends Error {}

/** Carries out operations that came from outside: all of them, or it throws. */
export function applyRichTextPatch(content: string, operations: readonly unknown[]): RichTextDocument {
  const document = parseDocument(content)
  const brought = new Set<unknown>()
  for (const sent of operations) {
    const operation = checkOperation(sent)
    if (!applyBlockOperation(document, operation)) throw new RichTextPatchError(failureOf(operation))
    if (operation.type === 'create') brought.add(operation.blockId)
    if ('node' in operation) collectIds(operation.node, brought)
  }
  if (holdsTwice(document, brought)) throw new RichTextPatchError('BLOCK_ID_CONFLICT')
  if (document.content?.length === 0) document.content.push({ type: 'paragraph' })
  return toCanonicalForm(document)
}

function parseDocument(content: string): RichTextDocument {
  try {
    const document = JSON.parse(content)
    if (document.type === 'doc' && Array.isArray(document.content)) return document
  } catch {
    // Said below.
  }
  throw new RichTextPatchError('INVALID_TIPTAP_DOCUMENT')
}

/** The operation with nothing in it that isn't allowed there. */
function checkOperation(sent: unknown): BlockPatchOperation {
  const operation = (sent ?? {}) as BlockPatchOperation & Record<string, unknown>
  const { type, scope, blockId, targetBlockId, position, node, text } = operation as Record<string, unknown>
  const kind = scope === undefined ? String(type) : `${type} ${scope}`
  if (!isBlockId(blockId)) throw new RichTextPatchError('INVALID_BLOCK_ID')
  if (positions.get(kind)?.includes(position) === false) throw new RichTextPatchError('INVALID_PATCH')
  if (kind === 'move' || kind === 'move listItem' || kind === 'create listItem') {
    if (!isBlockId(targetBlockId)) throw new RichTextPatchError('INVALID_BLOCK_ID')
    if (targetBlockId === blockId) throw new RichTextPatchError('BLOCK_MOVE_SELF')
  }
  if (kind === 'replace' || kind === 'create listItem') {
    const clean = kind === 'replace' ? sanitizePatchNode(node, blockId) : cleanItem(node, blockId)
    if (!clean) throw new RichTextPatchError('INVALID_BLOCK_NODE')
    return { ...operation, node: clean } as BlockPatchOperation
  }
  if (kind === 'update' || kind === 'create') {
    if (typeof text !== 'string' || text.length > 1_000_000) throw new RichTextPatchError('INVALID_PATCH')
  } else if (!['delete', 'delete listItem', 'move', 'move listItem', 'lift listItem'].includes(kind)) {
    throw new RichTextPatchError('INVALID_PATCH')
  }
  return operation
}

function cleanItem(node: unknown, blockId: string): RichTextNode | null {
  const item = node as RichTextNode | null
  if (typeof item !== 'object' || !item || !Array.isArray(item.content)) return null
  return item.attrs && blockIdOf(item) === blockId ? simpleListItem(item) : null
}

function failureOf({ type, scope }: BlockPatchOperation): string {
  if (scope !== 'listItem') return 'BLOCK_NOT_FOUND'
  return type === 'move' ? 'LIST_MOVE_INVALID' : 'LIST_STRUCTURE_INVALID'
}

function collectIds(node: RichTextNode, ids: Set<unknown>): void {
  const id = blockIdOf(node)
  if (id) ids.add(id)
  for (const child of node.content ?? []) collectIds(child, ids)
}

/** Links and later patches must find the block that came, not another of its name. */
function holdsTwice(document: RichTextDocument, ids: ReadonlySet<unknown>): boolean {
  const seen = new Set<unknown>()
  function isTwice(node: RichTextNode): boolean {
    const id = blockIdOf(node)
    if (ids.has(id)) {
      if (seen.has(id)) return true
      seen.add(id)
    }
    return node.content?.some(isTwice) ?? false
  }
  return ids.size > 0 && isTwice(document)
}
