/*
 * Compares two versions of a note's changed range and expresses the difference as block
 * operations. Top-level strategies index blocks by id with `collectBlocks`, while nested ones use
 * `readTextBlocks` to split a document into text blocks and a skeleton, and give up if the
 * skeletons differ. Blocks that are compared or sent as nodes first pass through `patchNodeOf`, so
 * that both sides have the form a patch can carry. Results go through `createPlan`, which turns an
 * empty or too long list of operations into null.
 */
import type { RichTextDocument, RichTextNode } from '../formats'
import { namesOfKinds } from '../nodeKinds'
import { toPatchForm } from './canonicalForm'
import { isSameJson } from './isSameJson'
import { type BlockPatchOperation, blockIdOf, isTextBlock } from './operations'
import { isBlockId, sanitizePatchNode } from './sanitizePatchNode'

/*
 * Strategies that describe the difference between two documents as operations on blocks. Each returns a plan or null.
 * The caller verifies that the plan leads to the new document.
 */

export interface BlockPatchPlan {
  /**
   * The order matters: a move can refer to a block that an earlier operation created.
   */
  operations: BlockPatchOperation[]
  kind:
    | 'top-level-structural'
    | 'empty-document'
    | 'text-only'
    | 'node-replace'
    | 'list-structure'
    | 'list-batch'
    | 'list-lift'
    | 'list-hierarchy'
  /** All blocks that the operations change, without duplicates. */
  affectedBlockIds: string[]
}

/**
 * Holds only the range that changed. A missing neighbour means that the range reaches the start or
 * end of the note.
 */
export interface DocumentChange {
  old: RichTextDocument
  next: RichTextDocument
  /** The unchanged blocks around the range. */
  before?: RichTextNode
  after?: RichTextNode
}

const maxOperations = 100
/**
 * Kinds that have an id and don't hold other blocks. Any other type at the top level makes
 * `collectBlocks` return null, which leaves the change to another strategy.
 */
const topLevelTypes = new Set<string>(namesOfKinds(({ hasId, holds }) => hasId === true && holds !== 'blocks'))

/**
 * No operations also gives null, so a strategy that found nothing to do doesn't count as a plan.
 * 100 operations are accepted, 101 aren't.
 */
export function createPlan(kind: BlockPatchPlan['kind'], operations: BlockPatchOperation[]): BlockPatchPlan | null {
  if (operations.length < 1 || operations.length > maxOperations) return null
  return { operations, kind, affectedBlockIds: [...new Set(operations.flatMap(affectedBlocksOf))] }
}

function affectedBlocksOf(operation: BlockPatchOperation): string[] {
  const { type, scope, blockId } = operation
  // The target counts as affected because the caller looks for duplicates of these ids: a second
  // block with the target's id would make the destination ambiguous.
  if (type === 'move') return [blockId, operation.targetBlockId]
  if (type !== 'create' || scope !== 'listItem') return [blockId]
  const paragraph = operation.node.content?.[0]
  return [blockId, operation.targetBlockId, ...(paragraph ? [String(blockIdOf(paragraph))] : [])]
}

/** Returns the block as a patch would contain it, or null if patches can't. */
export function patchNodeOf(node: RichTextNode): RichTextNode | null {
  const blockId = blockIdOf(node)
  return isBlockId(blockId) ? sanitizePatchNode(toPatchForm(node), blockId) : null
}

/** Whether the document contains no blocks, or only an empty paragraph without an id. */
export function isEmptyDocument({ content = [] }: RichTextDocument): boolean {
  const [first, ...more] = content
  if (!first) return true
  if (more.length > 0 || first.type !== 'paragraph' || isBlockId(blockIdOf(first))) return false
  const { blockId: _, ...attrs } = first.attrs ?? {}
  // Formatted content gives null instead of an empty string, so it isn't empty. Neither is a
  // paragraph with an attribute such as 1 or `center`.
  return Object.values(attrs).every(isDefault) && plainTextOf(first) === ''
}

const isDefault = (value: unknown) => [undefined, null, '', 0, false].includes(value as null)

/** Returns null if the block contains formatting or objects. */
function plainTextOf({ content = [] }: RichTextNode): string | null {
  // A block without content passes and gives an empty string, so callers must compare with null
  // instead of testing for truth.
  const isPlain = content.every(({ type, marks }) => type === 'text' && !marks?.length)
  return isPlain ? content.map(({ text }) => text).join('') : null
}

export function planTopLevelTableReplace({ old, next }: DocumentChange): BlockPatchPlan | null {
  const [before, after] = [old.content?.[0], next.content?.[0]]
  if (old.content?.length !== 1 || next.content?.length !== 1) return null
  if (before?.type !== 'table' || after?.type !== 'table' || blockIdOf(before) !== blockIdOf(after)) return null
  // Both versions must fit into a patch, although only the new one is sent. Two tables without ids
  // pass the comparison above, but give null here.
  const node = patchNodeOf(before) && patchNodeOf(after)
  return node && createPlan('top-level-structural', [{ type: 'replace', blockId: String(blockIdOf(node)), node }])
}

export function planEmptyDocument({ old, next, before, after }: DocumentChange): BlockPatchPlan | null {
  // With a neighbour the note still has content, so this applies only if the range is the whole
  // note. The remaining blank paragraph may lack an id, which `planTopLevelStructural` couldn't
  // handle.
  const blocks = !before && !after && isEmptyDocument(next) ? collectBlocks(old) : null
  return blocks && createPlan('empty-document', [...blocks.keys()].map(toDeleteOperation))
}

interface Block {
  id: string
  /** Sanitized. */
  node: RichTextNode
  /**
   * Null for blocks with formatting or objects, and for those that aren't text blocks.
   */
  text: string | null
}

function collectBlocks({ content = [] }: RichTextDocument): Map<string, Block> | null {
  // Keeps the order of the document, from which the moves are calculated later.
  const blocks = new Map<string, Block>()
  for (const raw of content) {
    const node = topLevelTypes.has(raw.type) ? patchNodeOf(raw) : null
    const id = node && (blockIdOf(node) as string)
    // A missing or repeated id would make the comparison by id ambiguous, so the whole range is
    // given up.
    if (!id || blocks.has(id)) return null
    blocks.set(id, { id, node, text: isTextBlock(node) ? plainTextOf(node) : null })
  }
  return blocks
}

const toDeleteOperation = (blockId: string) => ({ type: 'delete', blockId }) as const

/** Finds changed, removed, added and moved top-level blocks. */
export function planTopLevelStructural(change: DocumentChange): BlockPatchPlan | null {
  const old = collectBlocks(change.old)
  const next = collectBlocks(change.next)
  if (!old || !next || (next.size === 0 && !change.before && !change.after)) return null
  const added = [...next.values()].filter(({ id }) => !old.has(id))
  const creations = added.map(toCreateOperation)
  // One block that can't be created rules out the plan, since the others alone wouldn't give the
  // new document.
  if (!creations.every((creation) => creation !== null)) return null
  const changes = [...next.values()].flatMap((block) => {
    const before = old.get(block.id)
    return before && !isSameJson(before.node, block.node) ? [toChangeOperation(before, block)] : []
  })
  const kept = [...old.keys()].filter((id) => next.has(id))
  const deletions = [...old.keys()].filter((id) => !next.has(id)).map(toDeleteOperation)
  // The server appends new blocks at the end of the note, so they have to move before the block after the range.
  const following = change.after && blockIdOf(change.after)
  const end = isBlockId(following) ? [following] : []
  // Example: a, b, c becomes a, x, c, and d follows the range. After deleting b and appending x
  // the order is a, c, d, x. At position 1, x is expected but c is found, so x moves before c, and
  // the rest fits.
  const moves = orderMoves([...kept, ...end, ...added.map(({ id }) => id)], [...next.keys(), ...end])
  return createPlan('top-level-structural', [...changes, ...deletions, ...creations, ...moves])
}

function toChangeOperation(before: Block, { id: blockId, node, text }: Block): BlockPatchOperation {
  // An update carries only text, so type and attributes must be the same and both versions plain.
  // A paragraph that becomes a heading is replaced instead.
  const isOnlyText =
    before.text !== null &&
    text !== null &&
    before.text !== text &&
    before.node.type === node.type &&
    isSameJson(before.node.attrs, node.attrs)
  return isOnlyText ? { type: 'update', blockId, text } : { type: 'replace', blockId, node }
}

/** The server can only create blocks with a text and default attributes. */
function toCreateOperation({ id: blockId, node, text }: Block): BlockPatchOperation | null {
  const { type: blockType, attrs } = node
  // A missing level counts as 2. A new heading of level 3 gives null, since the operation has no
  // field for the level.
  const { blockId: _, level = 2, ...others } = attrs ?? {}
  if (text === null || level !== 2 || !Object.values(others).every(isDefault)) return null
  return { type: 'create', clientId: blockId, blockId, blockType, text }
}

function orderMoves(order: string[], expected: string[]): BlockPatchOperation[] {
  const moves: BlockPatchOperation[] = []
  // Settles one position after the other, so a block that has to move is always found further
  // back. From a, b, c to c, a, b takes one move, but to b, c, a takes two, since blocks only move
  // forward.
  expected.forEach((blockId, position) => {
    const targetBlockId = order[position]
    if (targetBlockId === undefined || targetBlockId === blockId) return
    moves.push({ type: 'move', blockId, targetBlockId, position: 'before' })
    // Repeats the move in the local list, so that the next position is compared with the order
    // that the server has by then.
    order.splice(order.indexOf(blockId), 1)
    order.splice(position, 0, blockId)
  })
  return moves
}

/** Finds changed plain text at any depth. */
export function planTextOnly({ old, next }: DocumentChange): BlockPatchPlan | null {
  // Type and attributes stay in the skeleton, so a change to them rules out this plan instead of
  // being lost.
  const read = (block: RichTextNode) => ({ value: plainTextOf(block), rest: { ...block, content: [] } })
  const before = readTextBlocks(old, read)
  const after = readTextBlocks(next, read)
  if (!before || !after || !isSameJson(before.skeleton, after.skeleton)) return null
  const updates = [...after.blocks].flatMap(([blockId, { value: text }]) =>
    before.blocks.get(blockId)?.value === text ? [] : [{ type: 'update' as const, blockId, text }],
  )
  return createPlan('text-only', updates)
}

interface FoundBlock<T> {
  value: T
  parentType: string
}

/** Separates text blocks, by id, from the structure. Returns null if one can't be read or is part of a table. */
function readTextBlocks<T>(
  document: RichTextDocument,
  read: (block: RichTextNode) => { value: T | null; rest: RichTextNode },
): { skeleton: RichTextNode; blocks: Map<string, FoundBlock<T>> } | null {
  const blocks = new Map<string, FoundBlock<T>>()
  let isReadable = true
  function walk(node: RichTextNode, parentType: string): RichTextNode {
    if (node.type === 'table') isReadable = false
    // After the first unreadable block, the rest of the walk is cut short and its result
    // discarded.
    if (!isReadable) return node
    if (!isTextBlock(node)) return { ...node, content: node.content?.map((child) => walk(child, node.type)) }
    const id = blockIdOf(node)
    const { value, rest } = read(node)
    if (value === null || !isBlockId(id) || blocks.has(id)) isReadable = false
    else blocks.set(id, { value, parentType })
    return rest
  }
  const skeleton = walk(document, '')
  return isReadable ? { skeleton, blocks } : null
}

/** Finds changed text blocks at any depth, if the structure is the same. */
export function planNodeReplace({ old, next }: DocumentChange): BlockPatchPlan | null {
  function read(block: RichTextNode) {
    return {
      value: patchNodeOf(block),
      rest: { type: 'textBlock', attrs: { blockId: blockIdOf(block) } },
    }
  }
  const before = readTextBlocks(old, read)
  const after = readTextBlocks(next, read)
  if (!before || !after || !isSameJson(before.skeleton, after.skeleton)) return null
  const operations: BlockPatchOperation[] = []
  for (const [blockId, { value: node, parentType }] of after.blocks) {
    const previous = before.blocks.get(blockId)
    // Directly in the document, a paragraph may become a heading. Inside other blocks, the type
    // has to stay the same.
    if (previous?.parentType !== parentType || (parentType !== 'doc' && previous.value.type !== node.type)) return null
    if (!isSameJson(previous.value, node)) operations.push({ type: 'replace', blockId, node })
  }
  return createPlan('node-replace', operations)
}
