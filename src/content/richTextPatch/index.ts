/*
 * Finds a small patch that turns the stored note into the edited one. Both texts are parsed and
 * reduced to the range of top-level blocks that differ, then strategies are tried in a fixed
 * order: first those for documents, then those for lists. A plan counts only if replaying it gives
 * exactly the expected blocks and its ids are unique in the note; the first such plan is returned.
 * The last edited document is kept between calls to save parsing.
 */
import type { RichTextDocument, RichTextNode } from '../formats'
import { toCanonicalForm } from './canonicalForm'
import {
  type BlockPatchPlan,
  type DocumentChange,
  isEmptyDocument,
  planEmptyDocument,
  planNodeReplace,
  planTextOnly,
  planTopLevelStructural,
  planTopLevelTableReplace,
} from './documentPlans'
import { isSameJson } from './isSameJson'
import { planListBatch, planListHierarchy, planListLift, planListStructure } from './listPlans'
import { blockIdOf, isTextBlock } from './operations'
import { isBlockId } from './sanitizePatchNode'
import { isExactPatch } from './tryOperations'

export { applyRichTextPatch, RichTextPatchError } from './applyPatch'
export type { BlockPatchPlan } from './documentPlans'
export type { BlockPatchOperation } from './operations'
export { isBlockId } from './sanitizePatchNode'

/**
 * The first valid plan wins, so the order decides between several possible ones. Only the last two
 * drop unchanged blocks, since the others need every block of the range to work out order and
 * deletions.
 */
const documentStrategies = [
  planTopLevelTableReplace,
  planEmptyDocument,
  planTopLevelStructural,
  (change: DocumentChange) => planTextOnly(withoutSameBlocks(change)),
  (change: DocumentChange) => planNodeReplace(withoutSameBlocks(change)),
]

const listStrategies = [planListStructure, planListBatch, planListLift, planListHierarchy]
/**
 * Shared by all calls and found by its exact text, so the document in it must not be changed.
 */
let lastEdited: { text: string; document: RichTextDocument } | null = null

/** Both texts are rich-text JSON. Returns null if there is no exact patch: the full note has to be saved. */
export function computeBlockPatch(stored: string, edited: string): BlockPatchPlan | null {
  if (!stored || !edited || stored === edited) return null
  // The server usually has the last version that was written here.
  const old = lastEdited?.text === stored ? lastEdited.document : parseDocument(stored)
  const next = parseDocument(edited)
  // Must follow the lookup above, which still needs the previous entry. Unreadable text clears it.
  lastEdited = next && { text: edited, document: next }
  if (!old || !next) return null
  const change = findChange(old, next)
  const changeWithContext = { old: withNeighbours(change, change.old), next: withNeighbours(change, change.next) }
  // Deleting all blocks leaves none, while an emptied note can still hold a blank paragraph.
  // Without this, the two wouldn't match. Only the wrapper from `withNeighbours` is changed, not
  // the cached document.
  if (isEmptyDocument(changeWithContext.next) && !change.before && !change.after) changeWithContext.next.content = []
  const isValidPlan = (plan: BlockPatchPlan | null): plan is BlockPatchPlan =>
    plan !== null &&
    isExactPatch(changeWithContext.old, plan.operations, changeWithContext.next) &&
    !hasDuplicateIds(plan, old, change)
  const hasTable = stored.includes('"table"') || edited.includes('"table"')
  // With a table in either version, the document strategies run only if all ids that exist in both
  // notes, at any depth, are valid and unique. The list strategies run regardless.
  if (!hasTable || (hasValidIds(old) && hasValidIds(next))) {
    for (const strategy of documentStrategies) {
      const plan = strategy(change)
      if (isValidPlan(plan)) return plan
    }
  }
  for (const strategy of listStrategies) {
    const plan = strategy(changeWithContext.old, changeWithContext.next)
    if (isValidPlan(plan)) return plan
  }
  return null
}

function parseDocument(text: string): RichTextDocument | null {
  try {
    const value = JSON.parse(text)
    return value?.type === 'doc' && Array.isArray(value.content) ? value : null
  } catch {
    return null
  }
}

interface FoundChange extends DocumentChange {
  /** Block range in the old document. */
  from: number
  /**
   * Exclusive, so it is also the index of the block after the range.
   */
  to: number
}

/** Limits all further steps to the changed range, since long notes usually change in one place. */
function findChange({ content: old = [] }: RichTextDocument, { content: next = [] }: RichTextDocument): FoundChange {
  const shorter = Math.min(old.length, next.length)
  let from = 0
  while (from < shorter && isSameBlock(old[from], next[from])) from += 1
  let sameAtEnd = 0
  // The limit keeps both ends from counting the same block twice. If a, a becomes a, a, a, the
  // start takes two blocks and the end none, which leaves one added block.
  while (sameAtEnd < shorter - from && isSameBlock(old[old.length - 1 - sameAtEnd], next[next.length - 1 - sameAtEnd]))
    sameAtEnd += 1
  const toDoc = (blocks: readonly RichTextNode[]) =>
    toCanonicalForm<RichTextDocument>({ type: 'doc', content: blocks.slice(from, blocks.length - sameAtEnd) })
  const to = old.length - sameAtEnd
  return {
    old: toDoc(old),
    next: toDoc(next),
    before: next[from - 1],
    after: next[next.length - sameAtEnd],
    from,
    to,
  }
}

/** Imported notes may lack attributes that the editor adds. */
function isSameBlock(one: RichTextNode | undefined, other: RichTextNode | undefined): boolean {
  // The direct comparison comes first, since it spares most unchanged blocks the conversion.
  return isSameJson(one, other) || (!!one && !!other && isSameJson(toCanonicalForm(one), toCanonicalForm(other)))
}

/** If all blocks kept their position, removes unchanged ones. */
function withoutSameBlocks({ old, next }: DocumentChange): DocumentChange {
  const [before, after] = differingParts(old, next)
  return { old: before, next: after }
}

function differingParts<T extends RichTextNode>(old: T, next: T): [T, T] {
  const [before, after] = [old.content ?? [], next.content ?? []]
  // Text blocks stay whole, and so do parents whose number of children changed, because their
  // children can't be paired by position.
  if (isTextBlock(old) || isTextBlock(next) || before.length !== after.length) return [old, next]
  const pairs = before.flatMap((block, index) => {
    const other = after[index] as RichTextNode
    return isSameJson(block, other) ? [] : [differingParts(block, other)]
  })
  return [
    { ...old, content: pairs.map(([block]) => block) },
    { ...next, content: pairs.map(([, block]) => block) },
  ]
}

function withNeighbours({ before, after }: DocumentChange, { content = [] }: RichTextDocument): RichTextDocument {
  return { type: 'doc', content: [...(before ? [before] : []), ...content, ...(after ? [after] : [])] }
}

function hasValidIds(document: RichTextDocument): boolean {
  const seen = new Set<unknown>()
  function isValid(node: RichTextNode): boolean {
    // Blocks without an id are accepted, however many there are.
    const id = blockIdOf(node) ?? null
    if (id !== null && (!isBlockId(id) || seen.has(id))) return false
    seen.add(id)
    return node.content?.every(isValid) ?? true
  }
  return isValid(document)
}

/** Whether the plan's ids also occur elsewhere in the note: the server might change the wrong block. */
function hasDuplicateIds(plan: BlockPatchPlan, { content = [] }: RichTextDocument, { from, to }: FoundChange): boolean {
  const ids = new Set<unknown>(plan.affectedBlockIds)
  const hasId = (node: RichTextNode): boolean => ids.has(blockIdOf(node)) || (node.content?.some(hasId) ?? false)
  // The range and its two neighbours are left out, since the replay already covers them. With a
  // range from 3 to 5, blocks 0 and 1 and those from 6 on are searched.
  return content.some((block, index) => (index < from - 1 || index > to) && hasId(block))
}
