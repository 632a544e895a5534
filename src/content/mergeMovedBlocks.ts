import type { RichTextDocument, RichTextNode } from './formats'
import { isBlank } from './mergeBlock'
import { idOf, isContainer } from './mergeBlockIndex'
import { toCanonicalForm } from './richTextPatch/canonicalForm'
import { isList } from './richTextPatch/operations'

/*
 * A user cuts a block, saves, and pastes it elsewhere. Another user has edited it at its old position meanwhile. Both
 * versions contain the block, but their merge base doesn't. An earlier version is used to merge its text.
 */

type NodeMap = ReadonlyMap<string, RichTextNode>

/** Adds such blocks to `base`, at their last earlier position. `readEarlier` returns earlier versions, newest last. */
export function restoreMovedBlocks(
  base: RichTextDocument,
  own: RichTextDocument,
  other: RichTextDocument,
  readEarlier: () => readonly RichTextDocument[],
): RichTextDocument {
  const [inBase, mine, theirs] = [base, own, other].map(indexNodes) as [NodeMap, NodeMap, NodeMap]
  const missing = new Set([...mine.keys()].filter((id) => theirs.has(id) && !inBase.has(id)))
  if (missing.size === 0) return base
  const earlier = readEarlier()
  let merged = base
  for (let at = earlier.length - 1; at >= 0 && missing.size > 0; at -= 1) {
    const older = earlier[at] as RichTextDocument
    const movedIds = new Set<string>()
    for (const [id, node] of indexNodes(older)) {
      if (!missing.has(id) || !isUnambiguous(node, mine.get(id) as RichTextNode, theirs.get(id) as RichTextNode))
        continue
      missing.delete(id)
      movedIds.add(id)
    }
    if (movedIds.size > 0) merged = { ...merged, content: reinsert(merged.content, older.content, movedIds, inBase) }
  }
  return merged
}

function indexNodes(document: RichTextNode): NodeMap {
  const nodes = new Map<string, RichTextNode>()
  function visit(node: RichTextNode): void {
    const id = idOf(node)
    if (id) nodes.set(id, node)
    if (isContainer(node)) node.content?.forEach(visit)
  }
  visit(document)
  return nodes
}

/** Whether one user only moved the block, and the other has only added text to it. */
function isUnambiguous(old: RichTextNode, own: RichTextNode, other: RichTextNode): boolean {
  if (isContainer(old)) return isContainer(own) && isContainer(other)
  if (isBlank(old)) return false
  const [before, mine, theirs] = [old, own, other].map(contentJsonOf) as [string, string, string]
  return (mine === before && containsInOrder(theirs, before)) || (theirs === before && containsInOrder(mine, before))
}

function contentJsonOf({ content }: RichTextNode): string {
  return JSON.stringify(content?.map(({ text, ...node }) => text ?? toCanonicalForm(node)) ?? [])
}

/** Whether `longer` contains all characters of `text` in the same order. */
function containsInOrder(longer: string, text: string): boolean {
  let position = 0
  for (const character of longer) if (text.startsWith(character, position)) position += character.length
  return position === text.length
}

/** Inserts the blocks after the neighbour that they had in `older`, and after blocks that were added there since. */
function reinsert(
  base: readonly RichTextNode[] = [],
  older: readonly RichTextNode[] = [],
  movedIds: ReadonlySet<string>,
  inBase: NodeMap,
): RichTextNode[] {
  const positions = new Map(base.flatMap((node, index) => idsOf(node).map((name) => [name, index])))
  const positionOf = (node: RichTextNode) => idsOf(node).flatMap((name) => positions.get(name) ?? [])[0]
  const counterparts = new Map(older.map((node) => [positionOf(node), node]))
  const insertedAfter = new Map<number, RichTextNode[]>()
  let position = -1
  for (const node of older) {
    position = positionOf(node) ?? position
    const restored = positionOf(node) === undefined ? pickMovedBlocks(node, movedIds, inBase) : []
    if (restored.length === 0) continue
    while (position + 1 < base.length && !counterparts.has(position + 1)) position += 1
    insertedAfter.set(position, [...(insertedAfter.get(position) ?? []), ...restored])
  }
  const merged = base.flatMap((node, index) => {
    const counterpart = counterparts.get(index)
    const content = counterpart && isContainer(node) && reinsert(node.content, counterpart.content, movedIds, inBase)
    return [content ? { ...node, content } : node, ...(insertedAfter.get(index) ?? [])]
  })
  return [...(insertedAfter.get(-1) ?? []), ...merged]
}

/** Lists have no id, and are identified by their items. */
function idsOf(node: RichTextNode): string[] {
  const id = idOf(node)
  if (id) return [id]
  return isList(node) ? (node.content ?? []).flatMap((item) => idOf(item) ?? []) : []
}

/** Returns the restored blocks inside this node, with their parents. */
function pickMovedBlocks(node: RichTextNode, movedIds: ReadonlySet<string>, inBase: NodeMap): RichTextNode[] {
  const id = idOf(node)
  if (id !== undefined && inBase.has(id)) return []
  if (!isContainer(node)) return id !== undefined && movedIds.has(id) ? [node] : []
  const content = (node.content ?? []).flatMap((child) => pickMovedBlocks(child, movedIds, inBase))
  return content.length > 0 ? [{ ...node, content }] : []
}
