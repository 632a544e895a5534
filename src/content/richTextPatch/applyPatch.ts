/*
 * Parses a note, then checks and applies the received operations one by one to the same object, so
 * later ones work on the result of earlier ones. Ids that the patch brings in are collected on the
 * way and checked for duplicates once, at the end. A failed check throws before anything is
 * returned, which drops the partly changed document. The result is returned in canonical form.
 */
import type { RichTextDocument, RichTextNode } from '../formats'
import { toCanonicalForm } from './canonicalForm'
import { applyBlockOperation, type BlockPatchOperation, blockIdOf, simpleListItem } from './operations'
import { isBlockId, sanitizePatchNode } from './sanitizePatchNode'

/**
 * Kinds without an entry have no position check: `get` returns undefined, which isn't `false` in
 * `checkOperation`. A plain `move` with `after` is rejected.
 */
const allowedPositions: ReadonlyMap<string, readonly unknown[]> = new Map([
  ['create listItem', ['before', 'after']],
  ['move listItem', ['inside', 'before', 'after']],
  ['lift listItem', ['before', 'after']],
  ['move', ['before']],
])

/** `message` is an error code. The client saves the full note in this case. */
export class RichTextPatchError extends Error {}

/** Applies operations from a client: all of them, or it throws. */
export function applyRichTextPatch(content: string, operations: readonly unknown[]): RichTextDocument {
  const document = parseDocument(content)
  const newIds = new Set<unknown>()
  for (const received of operations) {
    const operation = checkOperation(received)
    if (!applyBlockOperation(document, operation)) throw new RichTextPatchError(errorCodeOf(operation))
    // A plain creation carries only text, so its id isn't found by `collectIds`.
    if (operation.type === 'create') newIds.add(operation.blockId)
    if ('node' in operation) collectIds(operation.node, newIds)
  }
  // Only ids from this patch count, so duplicates that the note already had don't block unrelated
  // edits.
  if (hasDuplicates(document, newIds)) throw new RichTextPatchError('BLOCK_ID_CONFLICT')
  if (document.content?.length === 0) document.content.push({ type: 'paragraph' })
  return toCanonicalForm(document)
}

function parseDocument(content: string): RichTextDocument {
  try {
    // The text `null` parses, but reading its `type` throws, so it ends in the same error as
    // broken JSON.
    const document = JSON.parse(content)
    if (document.type === 'doc' && Array.isArray(document.content)) return document
  } catch {
    // Throws below.
  }
  throw new RichTextPatchError('INVALID_TIPTAP_DOCUMENT')
}

/** Validates an operation, and sanitizes its node. */
function checkOperation(received: unknown): BlockPatchOperation {
  // A missing operation becomes an empty object and fails the id check below with an error code
  // instead of a TypeError.
  const operation = (received ?? {}) as BlockPatchOperation & Record<string, unknown>
  const { type, scope, blockId, targetBlockId, position, node, text } = operation as Record<string, unknown>
  // An unknown scope gives a kind such as `move table`, which matches none of the lists below and
  // ends as `INVALID_PATCH`.
  const kind = scope === undefined ? String(type) : `${type} ${scope}`
  if (!isBlockId(blockId)) throw new RichTextPatchError('INVALID_BLOCK_ID')
  if (allowedPositions.get(kind)?.includes(position) === false) throw new RichTextPatchError('INVALID_PATCH')
  if (kind === 'move' || kind === 'move listItem' || kind === 'create listItem') {
    if (!isBlockId(targetBlockId)) throw new RichTextPatchError('INVALID_BLOCK_ID')
    if (targetBlockId === blockId) throw new RichTextPatchError('BLOCK_MOVE_SELF')
  }
  if (kind === 'replace' || kind === 'create listItem') {
    const clean = kind === 'replace' ? sanitizePatchNode(node, blockId) : sanitizeItem(node, blockId)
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

function sanitizeItem(node: unknown, blockId: string): RichTextNode | null {
  const item = node as RichTextNode | null
  if (typeof item !== 'object' || !item || !Array.isArray(item.content)) return null
  // The item's own id must equal the operation's, otherwise the patch would be checked for one id
  // and insert another.
  return item.attrs && blockIdOf(item) === blockId ? simpleListItem(item) : null
}

function errorCodeOf({ type, scope }: BlockPatchOperation): string {
  if (scope !== 'listItem') return 'BLOCK_NOT_FOUND'
  return type === 'move' ? 'LIST_MOVE_INVALID' : 'LIST_STRUCTURE_INVALID'
}

function collectIds(node: RichTextNode, ids: Set<unknown>): void {
  const id = blockIdOf(node)
  if (id) ids.add(id)
  for (const child of node.content ?? []) collectIds(child, ids)
}

/** Whether one of these ids occurs more than once: links and later patches would find the wrong block. */
function hasDuplicates(document: RichTextDocument, ids: ReadonlySet<unknown>): boolean {
  const seen = new Set<unknown>()
  function isDuplicate(node: RichTextNode): boolean {
    const id = blockIdOf(node)
    // The set never contains undefined, so blocks without an id don't count as duplicates of each
    // other.
    if (ids.has(id)) {
      if (seen.has(id)) return true
      seen.add(id)
    }
    return node.content?.some(isDuplicate) ?? false
  }
  return ids.size > 0 && isDuplicate(document)
}
