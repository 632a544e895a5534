import type { RichTextDocument, RichTextNode } from './formats'
import { isBlank } from './mergeBlock'
import { holdsBlocks, idOf } from './mergeBlockIndex'
import { toCanonicalForm } from './richTextPatch/canonicalForm'
import { isList } from './richTextPatch/operations'

/*
 * A user cuts a block, saves, and pastes it elsewhere. Another user has edited it at its old position meanwhile. Both
 * versions contain the block, but their merge base doesn't. An earlier version is used to merge its text.
 */

type Nodes = ReadonlyMap<string, RichTextNode>

/**
 * Returns `base` with such blocks inserted at the position that they had in the latest earlier version containing them.
 * `readEarlier` returns earlier versions, newest last.
 */
export function restoreMovedBlocks(
  base: RichTextDocument,
  own: RichTextDocument,
  other: RichTextDocument,
  readEarlier: () => readonly RichTextDocument[],
): RichTextDocument {
  const [known, mine, theirs] = [base, own, other].map(readNodes) as [Nodes, Nodes, Nodes]
  const missing = new Set([...mine.keys()].filter((id) => theirs.has(id) && !known.has(id)))
  if (missing.size === 0) return base
  const earlier = readEarlier()
  let merged = base
  for (let at = earlier.length - 1; at >= 0 && missing.size > 0; at -= 1) {
    const older = earlier[at] as RichTextDocument
    const returned = new Set<string>()
    for (const [id, node] of readNodes(older)) {
      if (!missing.has(id) || !isUnambiguous(node, mine.get(id) as RichTextNode, theirs.get(id) as RichTextNode))
        continue
      missing.delete(id)
      returned.add(id)
    }
    if (returned.size > 0) merged = { ...merged, content: reinsert(merged.content, older.content, returned, known) }
  }
  return merged
}

function readNodes(document: RichTextNode): Nodes {
  const nodes = new Map<string, RichTextNode>()
  function visit(node: RichTextNode): void {
    const id = idOf(node)
    if (id) nodes.set(id, node)
    if (holdsBlocks(node)) node.content?.forEach(visit)
  }
  visit(document)
  return nodes
}

/** Whether one user only moved the block, and the other has only added text to it. */
function isUnambiguous(old: RichTextNode, own: RichTextNode, other: RichTextNode): boolean {
  if (holdsBlocks(old)) return holdsBlocks(own) && holdsBlocks(other)
  if (isBlank(old)) return false
  const [before, mine, theirs] = [old, own, other].map(textOf) as [string, string, string]
  return (mine === before && containsInOrder(theirs, before)) || (theirs === before && containsInOrder(mine, before))
}

function textOf({ content }: RichTextNode): string {
  return JSON.stringify(content?.map(({ text, ...node }) => text ?? toCanonicalForm(node)) ?? [])
}

/** Whether `longer` contains all characters of `text` in the same order. */
function containsInOrder(longer: string, text: string): boolean {
  let at = 0
  for (const character of longer) if (text.startsWith(character, at)) at += character.length
  return at === text.length
}

/** Inserts the blocks after the neighbour that they had in `older`, and after blocks that were added there since. */
function reinsert(
  base: readonly RichTextNode[] = [],
  older: readonly RichTextNode[] = [],
  returned: ReadonlySet<string>,
  known: Nodes,
): RichTextNode[] {
  const positions = new Map(base.flatMap((node, index) => namesOf(node).map((name) => [name, index])))
  const positionOf = (node: RichTextNode) => namesOf(node).flatMap((name) => positions.get(name) ?? [])[0]
  const counterparts = new Map(older.map((node) => [positionOf(node), node]))
  const insertedAfter = new Map<number, RichTextNode[]>()
  let position = -1
  for (const node of older) {
    position = positionOf(node) ?? position
    const restored = positionOf(node) === undefined ? pickReturned(node, returned, known) : []
    if (restored.length === 0) continue
    while (position + 1 < base.length && !counterparts.has(position + 1)) position += 1
    insertedAfter.set(position, [...(insertedAfter.get(position) ?? []), ...restored])
  }
  const merged = base.flatMap((node, index) => {
    const counterpart = counterparts.get(index)
    const content = counterpart && holdsBlocks(node) && reinsert(node.content, counterpart.content, returned, known)
    return [content ? { ...node, content } : node, ...(insertedAfter.get(index) ?? [])]
  })
  return [...(insertedAfter.get(-1) ?? []), ...merged]
}

/** Lists have no id, and are identified by their items. */
function namesOf(node: RichTextNode): string[] {
  const id = idOf(node)
  if (id) return [id]
  return isList(node) ? (node.content ?? []).flatMap((item) => idOf(item) ?? []) : []
}

/** Returns the restored blocks inside this node, with their parents. */
function pickReturned(node: RichTextNode, returned: ReadonlySet<string>, known: Nodes): RichTextNode[] {
  const id = idOf(node)
  if (id !== undefined && known.has(id)) return []
  if (!holdsBlocks(node)) return id !== undefined && returned.has(id) ? [node] : []
  const content = (node.content ?? []).flatMap((child) => pickReturned(child, returned, known))
  return content.length > 0 ? [{ ...node, content }] : []
}
