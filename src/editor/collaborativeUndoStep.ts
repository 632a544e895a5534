import { type Fragment, type Node, Slice } from '@tiptap/pm/model'
import {
  type Mappable,
  ReplaceAroundStep,
  ReplaceStep,
  replaceStep,
  Step,
  StepMap,
  StepResult,
} from '@tiptap/pm/transform'
import { type DocumentRange, findLaterInsertions } from './laterInsertions'

type Replacement = ReplaceStep | ReplaceAroundStep

export const isReplacement = (step: unknown) => step instanceof ReplaceStep || step instanceof ReplaceAroundStep

/**
 * Lines that a change has taken from their place, by id. Undo restores them as a whole. Redo deletes or moves them again;
 * moved ones keep what others have written in them.
 */
export type RemovedLines = Map<unknown, 'deleted' | 'moved'>

/** An undo step that keeps text inserted by others: one replacement, or several around that text, in document order. */
export class CollaborativeUndoStep extends Step {
  constructor(
    protected parts: readonly Replacement[],
    protected readonly removedLines: RemovedLines,
  ) {
    super()
  }

  /** Whether the change has moved this line, rather than deleted or inserted it. */
  hasMoved(lineId: unknown): boolean {
    return this.removedLines.get(lineId) === 'moved'
  }

  apply(document: Node): StepResult {
    return this.parts.reduceRight(
      (result, part) => (result.doc ? part.apply(result.doc) : result),
      StepResult.ok(document),
    )
  }

  override getMap(): StepMap {
    const ranges: number[] = []
    for (const part of this.parts) {
      part.getMap().forEach((from, to, start, end) => void ranges.push(from, to - from, end - start))
    }
    return new StepMap(ranges)
  }

  invert(document: Node): Step {
    let shift = 0
    const parts = this.parts.map((part) => {
      const inverted = part.invert(document).map(StepMap.offset(shift)) as Replacement
      shift += inverted.to - inverted.from - (part.to - part.from)
      return inverted
    })
    return new CollaborativeUndoStep(parts, this.removedLines)
  }

  override merge(next: Step): Step | null {
    if (!(next instanceof CollaborativeUndoStep) || next.removedLines.size > 0) return null
    const [[part, more], [other, rest]] = [this.parts, next.parts]
    const merged = !more && !rest && other ? part?.merge(other) : null
    return isReplacement(merged) ? new CollaborativeUndoStep([merged], this.removedLines) : null
  }

  map(mapping: Mappable): Step | null {
    const laterInsertions = findLaterInsertions(mapping)
    const mapped = this.parts.map((part) => part.map(mapping))
    if (mapped.every((part) => part === null)) return null
    // Deleted parts become empty ones: the history maps positions by the index of each part.
    const parts = mapped.map((part, index) => part ?? emptyStep(mapping.map((this.parts[index] as Replacement).from)))
    const insertionsByPart = parts.map((part) => {
      if (part.from === part.to) return laterInsertions.filter(({ from, to }) => mayBeRestoredText(part, from, to))
      return findDeletedRanges(part).flatMap((deletedRange) =>
        laterInsertions.filter((each) => overlaps(each, deletedRange)).map((each) => intersect(each, deletedRange)),
      )
    })
    return insertionsByPart.some(({ length }) => length > 0)
      ? new SelectiveUndoStep(parts, this.removedLines, insertionsByPart)
      : new CollaborativeUndoStep(parts, this.removedLines)
  }

  toJSON() {
    return { stepType: 'sornaOwnStep', parts: this.parts.map((part) => part.toJSON()) }
  }
}

const remove = ({ from, to }: DocumentRange) => new ReplaceStep(from, to, Slice.empty)
const emptyStep = (place: number) => remove({ from: place, to: place })

const overlaps = (one: DocumentRange, other: DocumentRange) => one.from < other.to && one.to > other.from

const intersect = (one: DocumentRange, to: DocumentRange): DocumentRange => ({
  from: Math.max(one.from, to.from),
  to: Math.min(one.to, to.to),
})

/** The inserted range has the same length and is close enough to be the text that this step restores. */
const mayBeRestoredText = ({ from, slice }: Replacement, start: number, end: number) =>
  end - start === slice.size && Math.min(Math.abs(start - from), Math.abs(end - from)) <= slice.size

function findDeletedRanges(step: Replacement): readonly DocumentRange[] {
  const { from, to } = step
  if (step instanceof ReplaceStep) return [step]
  const { gapFrom, gapTo } = step
  return [
    { from, to: gapFrom },
    { from: gapTo, to },
  ]
}

/** Decides in `apply` which parts can be deleted, because that depends on the current document. */
class SelectiveUndoStep extends CollaborativeUndoStep {
  constructor(
    private readonly allParts: readonly Replacement[],
    removedLines: RemovedLines,
    private readonly insertionsByPart: readonly DocumentRange[][],
  ) {
    super([], removedLines)
  }

  override apply(document: Node): StepResult {
    const remainingParts = this.allParts.map((part, index) => {
      const added =
        this.insertionsByPart[index]?.filter((range) => hasContent(document, range, this.removedLines)) ?? []
      return added.length > 0 ? keepInserted(document, part, added) : [part]
    })
    const toSinglePart = (parts: readonly Replacement[], index: number) =>
      parts.length === 1 ? parts : emptyStep((this.allParts[index] as Replacement).from)
    this.parts = remainingParts.length === 1 ? remainingParts.flat() : remainingParts.flatMap(toSinglePart)
    return this.parts.length > 0 ? super.apply(document) : StepResult.fail('Others have written in all of it')
  }
}

/** Returns what remains of a step when the text that others have inserted in its range is kept. */
function keepInserted(document: Node, step: Replacement, added: readonly DocumentRange[]): readonly Replacement[] {
  if (step.from === step.to) return added.some((each) => isAlreadyRestored(document, step, each)) ? [] : [step]
  if (step instanceof ReplaceAroundStep) return []
  const [first, ...rest] = findDeletableRanges(document, 0, step, added)
  if (!first) return []
  const restoringStep = step.slice.size > 0 ? replaceStep(document, first.from, first.to, step.slice) : remove(first)
  return restoringStep instanceof ReplaceStep ? [restoringStep, ...rest.map(remove)] : []
}

/** Another user has inserted or restored the same text here: restoring it again would duplicate it. */
function isAlreadyRestored(document: Node, { from, slice }: Replacement, insertion: DocumentRange): boolean {
  const $start = document.resolve(from)
  const start = $start.start()
  if (!$start.parent.inlineContent || insertion.from < start || insertion.to > $start.end()) return false
  const text = textOf($start.parent.content)
  const rest = text.slice(0, insertion.from - start) + text.slice(insertion.to - start)
  const position = from < insertion.to ? Math.min(from, insertion.from) : from - slice.size
  return rest.slice(0, position - start) + textOf(slice.content) + rest.slice(position - start) === text
}

const textOf = (content: Fragment) => content.textBetween(0, content.size, null, '\uFFFC')

/** Ignores restored lines: `removeUndoDuplicates` merges them with the existing ones later. */
function hasContent(document: Node, { from, to }: DocumentRange, removedLines: RemovedLines): boolean {
  let isFound = false
  document.nodesBetween(from, to, (node, position) => {
    const isWhole = position >= from && position + node.nodeSize <= to
    const removal = removedLines.get(node.attrs.blockId)
    if (node.isTextblock && (removal === 'moved' || (removal === 'deleted' && isWhole))) return false
    isFound ||= node.isLeaf
    return !isFound
  })
  return isFound
}

/** The parts of the range that can be deleted: text and whole blocks without text of other users. */
function findDeletableRanges(
  parent: Node,
  start: number,
  range: DocumentRange,
  added: readonly DocumentRange[],
): DocumentRange[] {
  const deletable: DocumentRange[] = []
  let runStart = 0
  parent.forEach((child, offset, index) => {
    const [from, to] = [start + offset, start + offset + child.nodeSize]
    const last = deletable.at(-1)
    if (last?.to !== from) runStart = index
    if (to <= range.from || from >= range.to) return
    const isFree = from >= range.from && to <= range.to && !added.some((each) => overlaps(each, { from, to }))
    const canDelete =
      parent.inlineContent || (parent.type.spec.tableRole !== 'row' && parent.canReplace(runStart, index + 1))
    if (isFree && canDelete) {
      if (last?.to === from) last.to = to
      else deletable.push({ from, to })
    } else if (child.isText) deletable.push(...subtract(Math.max(from, range.from), Math.min(to, range.to), added))
    else if (!child.isLeaf) deletable.push(...findDeletableRanges(child, from + 1, range, added))
  })
  return deletable
}

function subtract(from: number, to: number, added: readonly DocumentRange[]): DocumentRange[] {
  let remaining: DocumentRange[] = [{ from, to }]
  for (const insertion of added) {
    remaining = remaining.flatMap((each) => [
      { from: each.from, to: Math.min(each.to, insertion.from) },
      { from: Math.max(each.from, insertion.to), to: each.to },
    ])
  }
  return remaining.filter((each) => each.from < each.to)
}
