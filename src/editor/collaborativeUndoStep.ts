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
 * An undo step that keeps text inserted by other users. It consists of one replacement, or of several, in document
 * order, if other users have inserted text within the range.
 */
export class CollaborativeUndoStep extends Step {
  constructor(
    protected parts: readonly Replacement[],
    /** The ids of lines that this undo restores. */
    protected readonly lines: ReadonlySet<unknown>,
  ) {
    super()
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
    return new CollaborativeUndoStep(parts, this.lines)
  }

  override merge(next: Step): Step | null {
    if (!(next instanceof CollaborativeUndoStep) || next.lines.size > 0) return null
    const [[part, more], [other, rest]] = [this.parts, next.parts]
    const merged = !more && !rest && other ? part?.merge(other) : null
    return isReplacement(merged) ? new CollaborativeUndoStep([merged], this.lines) : null
  }

  map(mapping: Mappable): Step | null {
    const written = findLaterInsertions(mapping)
    const mapped = this.parts.map((part) => part.map(mapping))
    if (mapped.every((part) => part === null)) return null
    // Deleted parts become empty ones: the history maps positions by the index of each part.
    const parts = mapped.map((part, index) => part ?? nothingAt(mapping.map((this.parts[index] as Replacement).from)))
    const later = parts.map((part) => {
      if (part.from === part.to) return written.filter(({ from, to }) => isBeside(part, from, to))
      return findGone(part).flatMap((gone) =>
        written.filter((each) => overlaps(each, gone)).map((each) => clip(each, gone)),
      )
    })
    return later.some(({ length }) => length > 0)
      ? new SparingStep(parts, this.lines, later)
      : new CollaborativeUndoStep(parts, this.lines)
  }

  toJSON() {
    return { stepType: 'sornaOwnStep', parts: this.parts.map((part) => part.toJSON()) }
  }
}

const remove = ({ from, to }: DocumentRange) => new ReplaceStep(from, to, Slice.empty)
const nothingAt = (place: number) => remove({ from: place, to: place })

const overlaps = (one: DocumentRange, other: DocumentRange) => one.from < other.to && one.to > other.from

const clip = (one: DocumentRange, to: DocumentRange): DocumentRange => ({
  from: Math.max(one.from, to.from),
  to: Math.min(one.to, to.to),
})

/** The inserted range has the same length and is close enough to be the text that this step restores. */
const isBeside = ({ from, slice }: Replacement, start: number, end: number) =>
  end - start === slice.size && Math.min(Math.abs(start - from), Math.abs(end - from)) <= slice.size

function findGone(step: Replacement): readonly DocumentRange[] {
  const { from, to } = step
  if (step instanceof ReplaceStep) return [step]
  const { gapFrom, gapTo } = step
  return [
    { from, to: gapFrom },
    { from: gapTo, to },
  ]
}

/** Decides in `apply` which parts can be deleted, because that depends on the current document. */
class SparingStep extends CollaborativeUndoStep {
  constructor(
    private readonly whole: readonly Replacement[],
    lines: ReadonlySet<unknown>,
    private readonly later: readonly DocumentRange[][],
  ) {
    super([], lines)
  }

  override apply(document: Node): StepResult {
    const spared = this.whole.map((part, index) => {
      const words = this.later[index]?.filter((range) => holdsWords(document, range, this.lines)) ?? []
      return words.length > 0 ? spare(document, part, words) : [part]
    })
    const oneEach = (parts: readonly Replacement[], index: number) =>
      parts.length === 1 ? parts : nothingAt((this.whole[index] as Replacement).from)
    this.parts = spared.length === 1 ? spared.flat() : spared.flatMap(oneEach)
    return this.parts.length > 0 ? super.apply(document) : StepResult.fail('Others have written in all of it')
  }
}

/** Returns what remains of a step when the text that others have inserted in its range is kept. */
function spare(document: Node, step: Replacement, words: readonly DocumentRange[]): readonly Replacement[] {
  if (step.from === step.to) return words.some((each) => isBack(document, step, each)) ? [] : [step]
  if (step instanceof ReplaceAroundStep) return []
  const [first, ...rest] = findOwn(document, 0, step, words)
  if (!first) return []
  const back = step.slice.size > 0 ? replaceStep(document, first.from, first.to, step.slice) : remove(first)
  return back instanceof ReplaceStep ? [back, ...rest.map(remove)] : []
}

/** Another user has inserted or restored the same text here: restoring it again would duplicate it. */
function isBack(document: Node, { from, slice }: Replacement, word: DocumentRange): boolean {
  const $place = document.resolve(from)
  const start = $place.start()
  if (!$place.parent.inlineContent || word.from < start || word.to > $place.end()) return false
  const text = textOf($place.parent.content)
  const rest = text.slice(0, word.from - start) + text.slice(word.to - start)
  const place = from < word.to ? Math.min(from, word.from) : from - slice.size
  return rest.slice(0, place - start) + textOf(slice.content) + rest.slice(place - start) === text
}

const textOf = (content: Fragment) => content.textBetween(0, content.size, null, '\uFFFC')

/** Ignores completely restored lines: `removeUndoDuplicates` merges them with the existing ones later. */
function holdsWords(document: Node, { from, to }: DocumentRange, broughtBack: ReadonlySet<unknown>): boolean {
  let isFound = false
  document.nodesBetween(from, to, (node, position) => {
    const isWhole = position >= from && position + node.nodeSize <= to
    if (node.isTextblock && isWhole && broughtBack.has(node.attrs.blockId)) return false
    isFound ||= node.isLeaf
    return !isFound
  })
  return isFound
}

/** The parts of the range that can be deleted: text and whole blocks without text of other users. */
function findOwn(parent: Node, start: number, range: DocumentRange, words: readonly DocumentRange[]): DocumentRange[] {
  const own: DocumentRange[] = []
  let runStart = 0
  parent.forEach((child, offset, index) => {
    const [from, to] = [start + offset, start + offset + child.nodeSize]
    const last = own.at(-1)
    if (last?.to !== from) runStart = index
    if (to <= range.from || from >= range.to) return
    const isFree = from >= range.from && to <= range.to && !words.some((each) => overlaps(each, { from, to }))
    const canGo =
      parent.inlineContent || (parent.type.spec.tableRole !== 'row' && parent.canReplace(runStart, index + 1))
    if (isFree && canGo) {
      if (last?.to === from) last.to = to
      else own.push({ from, to })
    } else if (child.isText) own.push(...leaveOut(Math.max(from, range.from), Math.min(to, range.to), words))
    else if (!child.isLeaf) own.push(...findOwn(child, from + 1, range, words))
  })
  return own
}

function leaveOut(from: number, to: number, words: readonly DocumentRange[]): DocumentRange[] {
  let left: DocumentRange[] = [{ from, to }]
  for (const word of words) {
    left = left.flatMap((each) => [
      { from: each.from, to: Math.min(each.to, word.from) },
      { from: Math.max(each.from, word.to), to: each.to },
    ])
  }
  return left.filter((each) => each.from < each.to)
}
