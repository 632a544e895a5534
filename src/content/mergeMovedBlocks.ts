import type { RichTextDocument, RichTextNode } from './formats'
import { isBlank } from './mergeBlock'
import { holdsBlocks, idOf } from './mergeBlockIndex'
import { toCanonicalForm } from './richTextPatch/canonicalForm'
import { isList } from './richTextPatch/operations'

/*
 * Somebody cuts a block, and puts it elsewhere two saves later. Whoever wrote in it meanwhile has kept it where it was: both
 * have it then, but not the text in between, which both began with. An older text tells what each of them has made of it.
 */

type Nodes = ReadonlyMap<string, RichTextNode>

/** The base with such blocks in the place that they had in the last of the earlier texts, the newest at the end. */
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
  let whole = base
  for (let at = earlier.length - 1; at >= 0 && missing.size > 0; at -= 1) {
    const older = earlier[at] as RichTextDocument
    const returned = new Set<string>()
    for (const [id, node] of readNodes(older)) {
      if (!missing.has(id) || !isSure(node, mine.get(id) as RichTextNode, theirs.get(id) as RichTextNode)) continue
      missing.delete(id)
      returned.add(id)
    }
    if (returned.size > 0) whole = { ...whole, content: putBack(whole.content, older.content, returned, known) }
  }
  return whole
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

/** One has only moved it, and nothing is missing of it in what the other made of it. */
function isSure(old: RichTextNode, own: RichTextNode, other: RichTextNode): boolean {
  if (holdsBlocks(old)) return holdsBlocks(own) && holdsBlocks(other)
  if (isBlank(old)) return false
  const [before, mine, theirs] = [old, own, other].map(textOf) as [string, string, string]
  return (mine === before && holdsAll(theirs, before)) || (theirs === before && holdsAll(mine, before))
}

function textOf({ content }: RichTextNode): string {
  return JSON.stringify(content?.map(({ text, ...node }) => text ?? toCanonicalForm(node)) ?? [])
}

/** All signs of the text, in their order. */
function holdsAll(longer: string, text: string): boolean {
  let at = 0
  for (const sign of longer) if (text.startsWith(sign, at)) at += sign.length
  return at === text.length
}

/** Whatever was added since where it stood comes before it, as it does where one removes a block and adds another. */
function putBack(
  base: readonly RichTextNode[] = [],
  older: readonly RichTextNode[] = [],
  returned: ReadonlySet<string>,
  known: Nodes,
): RichTextNode[] {
  const places = new Map(base.flatMap((node, index) => namesOf(node).map((name) => [name, index])))
  const placeOf = (node: RichTextNode) => namesOf(node).flatMap((name) => places.get(name) ?? [])[0]
  const twins = new Map(older.map((node) => [placeOf(node), node]))
  const behind = new Map<number, RichTextNode[]>()
  let place = -1
  for (const node of older) {
    place = placeOf(node) ?? place
    const back = placeOf(node) === undefined ? pick(node, returned, known) : []
    if (back.length === 0) continue
    while (place + 1 < base.length && !twins.has(place + 1)) place += 1
    behind.set(place, [...(behind.get(place) ?? []), ...back])
  }
  const whole = base.flatMap((node, index) => {
    const twin = twins.get(index)
    const content = twin && holdsBlocks(node) && putBack(node.content, twin.content, returned, known)
    return [content ? { ...node, content } : node, ...(behind.get(index) ?? [])]
  })
  return [...(behind.get(-1) ?? []), ...whole]
}

/** Lists have no ids: they are known by their items. */
function namesOf(node: RichTextNode): string[] {
  const id = idOf(node)
  if (id) return [id]
  return isList(node) ? (node.content ?? []).flatMap((item) => idOf(item) ?? []) : []
}

/** What has returned of it, in what encloses it. */
function pick(node: RichTextNode, returned: ReadonlySet<string>, known: Nodes): RichTextNode[] {
  const id = idOf(node)
  if (id !== undefined && known.has(id)) return []
  if (!holdsBlocks(node)) return id !== undefined && returned.has(id) ? [node] : []
  const content = (node.content ?? []).flatMap((child) => pick(child, returned, known))
  return content.length > 0 ? [{ ...node, content }] : []
}
