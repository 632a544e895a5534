/*
 * Defines the operations of a patch and applies them one at a time, changing the given document in
 * place. An operation is dispatched by scope and type to a function that looks up its blocks by
 * id, checks that the change fits, and edits the content array of the parent. Lookups return a
 * node together with its ancestors, from which parent, siblings and list depth are derived. The
 * result is false if an operation does not fit. Small helpers for node types and ids are shared
 * with the planners.
 */
import type { RichTextDocument, RichTextNode } from '../formats'
import { toCanonicalForm, toPatchForm } from './canonicalForm'
import { isBlockId, sanitizePatchNode } from './sanitizePatchNode'

/* Shared by client and server: the client verifies a patch before sending it, the server applies it. */

export interface ListItemCreate {
  type: 'create'
  scope: 'listItem'
  clientId: string
  blockId: string
  targetBlockId: string
  position: 'before' | 'after'
  /**
   * Inserted with the ids in its own attributes.
   */
  node: RichTextNode
}

interface ListItemDelete {
  type: 'delete'
  scope: 'listItem'
  blockId: string
}

export interface ListItemMove {
  type: 'move'
  scope: 'listItem'
  blockId: string
  targetBlockId: string
  /**
   * "inside" needs a target directly before the item in the same list. "after" also takes an item
   * out of its parent if the target is that parent. Otherwise both items must have the same depth.
   */
  position: 'inside' | 'after' | 'before'
}

interface ListItemLift {
  type: 'lift'
  scope: 'listItem'
  blockId: string
  position: 'before' | 'after'
}

interface BlockReplace {
  type: 'replace'
  /**
   * Absent for plain blocks. This separates them from item operations that have the same `type`.
   */
  scope?: undefined
  blockId: string
  node: RichTextNode
}

/** Applied in order. */
export type BlockPatchOperation =
  | { type: 'update'; scope?: undefined; blockId: string; text: string }
  | BlockReplace
  | { type: 'delete'; scope?: undefined; blockId: string }
  | { type: 'create'; scope?: undefined; clientId: string; blockId: string; blockType: string; text: string }
  | { type: 'move'; scope?: undefined; blockId: string; targetBlockId: string; position: 'before' }
  | ListItemCreate
  | ListItemDelete
  | ListItemMove
  | ListItemLift

/**
 * These blocks contain inline content, so the search for blocks does not descend into them.
 */
const textBlockTypes = new Set(['paragraph', 'heading', 'codeBlock'])
const itemTypes: Record<string, string> = {
  bulletList: 'listItem',
  orderedList: 'listItem',
  taskList: 'taskItem',
}

export const isTextBlock = ({ type }: RichTextNode) => textBlockTypes.has(type)

/**
 * Checking own properties keeps a type such as "toString" from matching something inherited.
 */
export const isList = ({ type }: RichTextNode) => Object.hasOwn(itemTypes, type)

/**
 * Undefined for nodes that are not lists, which findItem relies on to reject blocks outside of
 * lists.
 */
export const itemTypeOf = (list: RichTextNode) => itemTypes[list.type]

export const blockIdOf = ({ attrs }: RichTextNode) => attrs?.blockId

// The `apply…` functions change the document, and return whether the operation could be applied.

export function applyBlockOperation(document: RichTextDocument, operation: BlockPatchOperation): boolean {
  if (operation.scope === 'listItem') {
    if (operation.type === 'create') return applyListItemCreate(document, operation)
    if (operation.type === 'delete') return applyListItemDelete(document, operation)
    if (operation.type === 'move') return applyListItemMove(document, operation)
    return applyListItemLift(document, operation)
  }
  // Replacements and updates also reach nested blocks, while the remaining operations look at
  // top-level blocks alone.
  if (operation.type === 'replace') return applyNestedBlockReplace(document, operation)
  if (operation.type === 'update') return applyUpdate(document, operation)
  return applyTopLevel(document, operation)
}

type OperationOf<T extends BlockPatchOperation['type']> = Extract<BlockPatchOperation, { type: T; scope?: undefined }>

function applyUpdate(document: RichTextDocument, { blockId, text }: OperationOf<'update'>): boolean {
  const path = findBlock(document, blockId)
  if (!path || !isTextBlock(path.node)) return false
  // Keeps type and attributes. The old content, including its marks, gives way to a single plain
  // text node.
  const { content: _, ...block } = path.node
  const siblings = siblingsOf(path)
  siblings[siblings.indexOf(path.node)] = toCanonicalForm({ ...block, ...withText(text) })
  return true
}

const findBlock = (document: RichTextDocument, blockId: string) => find(document, (node) => blockIdOf(node) === blockId)

/** A node with its ancestors, starting with the document. */
interface NodePath {
  node: RichTextNode
  ancestors: RichTextNode[]
}

/** Returns the first matching node in document order. */
function find(
  parent: RichTextNode,
  matches: (node: RichTextNode) => boolean,
  ancestors: readonly RichTextNode[] = [],
): NodePath | null {
  for (const node of parent.content ?? []) {
    // The ancestors run from the document to the direct parent, so a top-level block has exactly
    // one.
    if (matches(node)) return { node, ancestors: [...ancestors, parent] }
    if (!node.content || isTextBlock(node)) continue
    const path = find(node, matches, [...ancestors, parent])
    if (path) return path
  }
  return null
}

/**
 * The live array of the parent: writing to it changes the document.
 */
const siblingsOf = (path: NodePath) => parentOf(path).content as RichTextNode[]

const parentOf = ({ ancestors }: NodePath) => ancestors.at(-1) as RichTextNode

/**
 * Returns false for an empty text. Spreading that adds nothing, so the block gets no `content` at
 * all.
 */
const withText = (text: string) => text !== '' && { content: [{ type: 'text', text }] }

function applyTopLevel(document: RichTextDocument, operation: OperationOf<'create' | 'delete' | 'move'>): boolean {
  document.content ??= []
  const blocks = document.content
  const { blockId } = operation
  if (operation.type === 'create') {
    const { blockType: type, text } = operation
    if (!textBlockTypes.has(type)) return false
    // The operation carries no level, so new headings start at level 2.
    const attrs = { blockId, ...(type === 'heading' && { level: 2 }) }
    // New blocks go to the end. Any other place takes a move afterwards, so a new first block c
    // needs "create c, move c".
    blocks.push(toCanonicalForm({ type, attrs, ...withText(text) }))
    return true
  }
  const block = blocks.find((node) => blockIdOf(node) === blockId)
  if (!block) return false
  if (operation.type === 'delete') {
    remove(block, document)
    return true
  }
  const target = blocks.find((node) => blockIdOf(node) === operation.targetBlockId)
  if (!target || target === block) return false
  // Removing first is fine because `insert` looks up the target's index afresh, after the shift.
  remove(block, document)
  insert(block, 'before', target, document)
  return true
}

function remove(node: RichTextNode, parent: RichTextNode): void {
  const siblings = parent.content as RichTextNode[]
  // The node must be a child of `parent`: for an index of -1, splice would remove the last sibling
  // instead.
  siblings.splice(siblings.indexOf(node), 1)
}

function insert(node: RichTextNode, position: 'before' | 'after', target: RichTextNode, parent: RichTextNode): void {
  const siblings = parent.content as RichTextNode[]
  siblings.splice(siblings.indexOf(target) + (position === 'after' ? 1 : 0), 0, node)
}

/** Nested blocks can only be replaced by the same type, since others may violate the schema. */
function applyNestedBlockReplace(document: RichTextDocument, { blockId, node }: BlockReplace): boolean {
  const path = findBlock(document, blockId)
  // More than one ancestor means that the block is nested. A top-level block may change its type.
  if (!path || (path.ancestors.length > 1 && path.node.type !== node.type)) return false
  const siblings = siblingsOf(path)
  siblings[siblings.indexOf(path.node)] = toCanonicalForm(node)
  return true
}

function applyListItemCreate(document: RichTextDocument, { targetBlockId, position, node }: ListItemCreate): boolean {
  const target = findItem(document, targetBlockId)
  if (!target || node.type !== itemTypeOf(parentOf(target))) return false
  insert(toCanonicalForm(node), position, target.node, parentOf(target))
  return true
}

function findItem(document: RichTextDocument, blockId: string): NodePath | null {
  const path = findBlock(document, blockId)
  // The block must be a direct child of a list and have the type this list expects. A paragraph
  // within an item does not qualify.
  return path && itemTypeOf(parentOf(path)) === path.node.type ? path : null
}

function applyListItemDelete(document: RichTextDocument, { blockId }: ListItemDelete): boolean {
  const path = findItem(document, blockId)
  // Items with nested lists or further blocks are refused, so their content can't vanish along
  // with them.
  if (!path || !simpleListItem(path.node)) return false
  removeItem(path)
  // An emptied document counts as a failure, although the item is already gone by then. After
  // false, the document may thus have changed.
  return document.content?.length !== 0
}

/** Removes an item, and the list if it is empty then. */
function removeItem(path: NodePath, removesEmptyList = true): void {
  const list = parentOf(path)
  remove(path.node, list)
  // The second to last ancestor is the node that contains the list.
  if (removesEmptyList && list.content?.length === 0) remove(list, path.ancestors.at(-2) as RichTextNode)
}

function applyListItemMove(document: RichTextDocument, operation: ListItemMove): boolean {
  const item = findItem(document, operation.blockId)
  const target = findItem(document, operation.targetBlockId)
  if (!item || !target || item.node === target.node || parentOf(item).type !== parentOf(target).type) return false
  const { position } = operation
  if (position === 'inside') return indent(item, target)
  // Must precede the comparison of depths, which would reject this move.
  if (position === 'after' && depthOf(item) === depthOf(target) + 1) return outdent(item, target)
  // Equal depth also rules out a target inside the moved item, which would otherwise be removed
  // with it.
  if (depthOf(item) !== depthOf(target)) return false
  // A move to another list can empty the old one. Within one list, the target remains.
  removeItem(item, parentOf(item) !== parentOf(target))
  insert(item.node, position, target.node, parentOf(target))
  return true
}

const depthOf = ({ ancestors }: NodePath) => ancestors.filter(isList).length

/** The item becomes the last child of the previous one. */
function indent(item: NodePath, target: NodePath): boolean {
  const list = parentOf(item)
  const siblings = siblingsOf(item)
  if (list !== parentOf(target) || siblings.indexOf(target.node) !== siblings.indexOf(item.node) - 1) return false
  const inner = target.node.content?.filter(isList) ?? []
  // With several nested lists, or one of another type, there is no clear place for the item.
  if (inner.length > 1 || (inner[0] && inner[0].type !== list.type)) return false
  const { type, attrs } = list
  const hasAttributes = attrs && Object.keys(attrs).length > 0
  // An existing nested list is extended. A new one takes over the type and a copy of the
  // attributes, so both lists don't share one object.
  const nested = inner[0] ?? { type, ...(hasAttributes && { attrs: { ...attrs } }), content: [] }
  remove(item.node, list)
  nested.content?.push(item.node)
  if (!inner[0]) target.node.content = [...(target.node.content ?? []), nested]
  return true
}

/** The item moves out of its parent item, and follows it. */
function outdent(item: NodePath, target: NodePath): boolean {
  // The target must be the item that directly contains this list. Later siblings stay behind:
  // moving b out of a with [b, c] leaves c in a and puts b after a.
  if (!target.node.content?.includes(parentOf(item))) return false
  removeItem(item)
  insert(item.node, 'after', target.node, parentOf(target))
  return true
}

function applyListItemLift(document: RichTextDocument, { blockId, position }: ListItemLift): boolean {
  const item = findItem(document, blockId)
  const [paragraph, ...more] = item?.node.content ?? []
  // Two ancestors, the document and the list, mean a list at the top level. A missing item ends
  // here too, since its count is undefined.
  if (item?.ancestors.length !== 2 || more.length > 0) return false
  if (paragraph?.type !== 'paragraph' || !isBlockId(blockIdOf(paragraph))) return false
  const list = parentOf(item)
  // The paragraph goes in first because removing the item may also remove the list, which marks
  // the place.
  insert(paragraph, position, list, document)
  removeItem(item)
  return true
}

/** Returns an item with a single paragraph as patches contain it, or null for other items. */
export function simpleListItem(node: RichTextNode): RichTextNode | null {
  const { type, attrs = {}, content = [], ...more } = toPatchForm(node)
  const { blockId, checked, ...others } = attrs
  const [paragraph] = content
  // Task items need a boolean `checked`, and other items must not have that attribute at all.
  const hasOtherState = type === 'taskItem' ? typeof checked !== 'boolean' : 'checked' in attrs
  // Anything a patch can't carry for an item, such as an additional attribute, leads to null
  // instead of being dropped silently.
  if (!isBlockId(blockId) || hasOtherState || Object.keys({ ...others, ...more }).length > 0) return null
  if (content.length !== 1 || paragraph?.type !== 'paragraph') return null
  const paragraphId = blockIdOf(paragraph)
  if (!isBlockId(paragraphId) || paragraphId === blockId) return null
  const clean = sanitizePatchNode(paragraph, paragraphId)
  // Built anew from the checked parts. The result is null if the paragraph was refused.
  return clean && { type, attrs: { blockId, ...(type === 'taskItem' && { checked }) }, content: [clean] }
}
