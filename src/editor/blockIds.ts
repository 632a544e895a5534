import { Fragment, type Node } from '@tiptap/pm/model'
import { Plugin, PluginKey, type Selection, type Transaction } from '@tiptap/pm/state'
import {
  AddMarkStep,
  type Mappable,
  Mapping,
  RemoveMarkStep,
  ReplaceStep,
  Step,
  StepMap,
  StepResult,
} from '@tiptap/pm/transform'
import { blockIdTypes, deriveMissingIds } from '@/content/derivedIds'
import { blockId, generateBlockId } from '@/content/schema/blockId'
import { reuseCutId } from './cutLines'

const typesWithId = new Set(blockIdTypes)

/** The line at whose start text is typed. If Enter then splits that text off, the original text keeps its id. */
interface TrackedLine {
  id: string
  textContent: string
}

/** Text that kept its block id when Enter moved it into the lower of two blocks. */
interface MovedId {
  upperId: string
  textContent: string
}

/** Gives every block a unique id, in the same transaction that created the block. */
export const blockIds = blockId.extend({
  addProseMirrorPlugins() {
    // The last document whose ids are known to be complete: typing inside one of its text blocks can't change that.
    let checkedDocument: Node | null = null
    let trackedLine: TrackedLine | null = null
    /** Keyed by the id that moved to the lower block. */
    const movedIds = new Map<string, MovedId>()
    return [
      new Plugin({
        key: new PluginKey('blockId'),
        appendTransaction(transactions, before, after) {
          if (!transactions.some(({ docChanged }) => docChanged)) return null
          trackedLine = updateTrackedLine(before.selection, trackedLine)
          if (checkedDocument === before.doc && transactions.every(staysInTextBlocks)) {
            checkedDocument = after.doc
            return null
          }
          const ids = findMissingIds(after.doc, movedIds, trackedLine)
          if (ids.size === 0) {
            checkedDocument = after.doc
            return null
          }
          keepFormerIds(ids, transactions, before.doc, after.doc)
          const repair = after.tr.step(new BlockIdStep(ids)).setMeta('addToHistory', false)
          // Otherwise Tiptap would clear selected blank lines again, with their ids, and so on forever.
          repair.setMeta('preventClearDocument', true)
          checkedDocument = repair.doc
          return repair
        },
      }),
    ]
  },
})

/**
 * Adds missing block ids before a document is loaded into an editor. Adding one while the user types would redraw the
 * paragraph and interrupt an input method. The ids are derived from the note, so that all windows give the same ones.
 */
export function withBlockIds(document: Node, noteId: string): Node {
  const ids = deriveMissingIds(noteId, document)
  if (ids.length === 0) return document
  const missing = new Map<number, string>()
  document.descendants((node, position) => {
    if (typesWithId.has(node.type.name) && !node.attrs.blockId) missing.set(position, ids[missing.size] as string)
    return !node.isTextblock
  })
  return new BlockIdStep(missing).apply(document).doc as Node
}

function staysInTextBlocks(transaction: Transaction): boolean {
  return transaction.steps.every((step, index) => {
    if (step instanceof AddMarkStep || step instanceof RemoveMarkStep) return true
    if (!(step instanceof ReplaceStep)) return false
    const { slice, from, to } = step
    if (slice.openStart > 0 || slice.openEnd > 0 || (slice.content.firstChild && !slice.content.firstChild.isInline)) {
      return false
    }
    const start = (transaction.docs[index] as Node).resolve(from)
    return start.parent.isTextblock && to <= start.end()
  })
}

function updateTrackedLine({ $head, empty }: Selection, previous: TrackedLine | null): TrackedLine | null {
  const { textContent: text, attrs } = $head.parent
  if (!empty || $head.parentOffset > 0 || !text || !attrs.blockId) return previous
  return previous && previous.id === attrs.blockId && text.endsWith(previous.textContent)
    ? previous
    : { id: attrs.blockId, textContent: text }
}

/**
 * New ids by position: for blocks without one, and for one of two with the same id. The block with the original text
 * keeps the id: Enter at the start of a paragraph adds an empty one above, and others may be editing the paragraph.
 */
function findMissingIds(
  document: Node,
  movedIds: Map<string, MovedId>,
  trackedLine: TrackedLine | null,
): Map<number, string> {
  const blocksById = new Map<string, { node: Node; position: number }>()
  const missing = new Map<number, string>()
  document.descendants((node, position) => {
    if (typesWithId.has(node.type.name)) {
      const id: string | null = node.attrs.blockId
      const first = id ? blocksById.get(id) : undefined
      const text = first && isTrackedLine(node, trackedLine) ? node.textContent : ''
      const newId = (text && first && reuseCutId(first.node, document)) || (!id || first ? generateBlockId() : id)
      if (id && first && !isEmpty(node) && (text || isEmpty(first.node))) {
        missing.set(first.position, newId)
        movedIds.set(id, { upperId: newId, textContent: text })
        blocksById.set(newId, first).set(id, { node, position })
      } else {
        if (newId !== id) missing.set(position, newId)
        blocksById.set(newId, { node, position })
      }
    }
    return !node.isTextblock
  })
  // After an undo, the text is back in the upper block, which gets its former id again.
  for (const [id, { upperId, textContent: text }] of movedIds) {
    const above = blocksById.get(upperId)
    if (above?.node.textContent.endsWith(text) && !blocksById.has(id)) missing.set(above.position, id)
    if (!above || !blocksById.has(id)) movedIds.delete(id)
  }
  return missing
}

/** A paragraph that becomes a heading or code keeps its id: links point to it, and others may be editing it. */
function keepFormerIds(
  ids: Map<number, string>,
  transactions: readonly Transaction[],
  before: Node,
  after: Node,
): void {
  const mapping = new Mapping(transactions.flatMap((transaction) => transaction.mapping.maps))
  const inverse = mapping.invert()
  const usedIds = new Set<string>()
  after.descendants((node) => {
    usedIds.add(node.attrs.blockId)
    return !node.isTextblock
  })
  for (const position of ids.keys()) {
    const $start = before.resolve(inverse.map(position + 1))
    const id: string | null = $start.parent.isTextblock ? $start.parent.attrs.blockId : null
    const { pos, deletedAfter } = mapping.mapResult($start.pos)
    if (id && !usedIds.has(id) && !deletedAfter && pos === position + 1) ids.set(position, id)
  }
}

function isTrackedLine(node: Node, trackedLine: TrackedLine | null): boolean {
  if (!node.isTextblock) return !!node.firstChild && isTrackedLine(node.firstChild, trackedLine)
  return node.attrs.blockId === trackedLine?.id && node.textContent === trackedLine?.textContent
}

function isEmpty(node: Node): boolean {
  return node.isTextblock ? node.childCount === 0 : node.childCount === 1 && isEmpty(node.firstChild as Node)
}

/** Sets many ids in one step: a step for each would copy the document's list of blocks every time. */
class BlockIdStep extends Step {
  constructor(private readonly ids: ReadonlyMap<number, string | null>) {
    super()
  }

  apply(document: Node): StepResult {
    return StepResult.ok(this.rebuild(document, 0))
  }

  private rebuild(parent: Node, start: number): Node {
    let position = start
    const replaced: [index: number, child: Node][] = []
    parent.forEach((child, _offset, index) => {
      let next = child.isTextblock || child.isLeaf ? child : this.rebuild(child, position + 1)
      const id = this.ids.get(position)
      if (id !== undefined) next = next.type.create({ ...next.attrs, blockId: id }, next.content, next.marks)
      if (next !== child) replaced.push([index, next])
      position += child.nodeSize
    })
    if (replaced.length === 0) return parent
    const children = [...parent.children]
    for (const [index, child] of replaced) children[index] = child
    return parent.copy(Fragment.from(children))
  }

  invert(document: Node): Step {
    return new BlockIdStep(
      new Map([...this.ids.keys()].map((position) => [position, document.nodeAt(position)?.attrs.blockId ?? null])),
    )
  }

  override getMap(): StepMap {
    return StepMap.empty
  }

  map(mapping: Mappable): Step | null {
    const ids = new Map<number, string | null>()
    for (const [position, id] of this.ids) {
      const result = mapping.mapResult(position, 1)
      if (!result.deleted) ids.set(result.pos, id)
    }
    return ids.size > 0 ? new BlockIdStep(ids) : null
  }

  toJSON() {
    return { stepType: 'sornaBlockIds', ids: [...this.ids] }
  }
}
