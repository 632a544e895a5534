import type { Node, Slice } from '@tiptap/pm/model'
import { EditorState, type Transaction } from '@tiptap/pm/state'
import { Mapping, Transform } from '@tiptap/pm/transform'
import { areChangesIndependent, type ChangeRange } from '@/ai/text/rebaseTextChanges'
import { createDiffTransaction } from '../applyRemoteDocument'

/** The text that the assistant was asked about, as a range of the document at that time. */
export interface PromptRange extends ChangeRange {
  document: Node
}

/** Applies the answer's changes to the current document. null if another user has changed the same text. */
export function rebaseAnswer(
  state: EditorState,
  { document, from, to }: PromptRange,
  answer: Slice,
): Transaction | null {
  const promptState = EditorState.create({ doc: document })
  const later = createDiffTransaction(promptState, state.doc).mapping
  const answerChanges = createDiffTransaction(promptState, new Transform(document).replaceRange(from, to, answer).doc)
  const hasWords = (start: number, end: number) => /[\p{L}\p{N}]/u.test(document.textBetween(start, end, ' '))
  if (!areChangesIndependent(getOriginalRanges(answerChanges.mapping), getOriginalRanges(later), hasWords)) return null
  const { tr } = state
  for (const [index, step] of answerChanges.steps.entries()) {
    const inverse = answerChanges.mapping.slice(0, index).invert()
    const mapped = step.map(new Mapping([...inverse.maps, ...later.maps, ...tr.mapping.maps]))
    if (!mapped || tr.maybeStep(mapped).failed) return null
  }
  return tr
}

/** All changed ranges, as positions before the first change. */
function getOriginalRanges(mapping: Mapping): ChangeRange[] {
  return mapping.maps.flatMap((map, index) => {
    const inverse = mapping.slice(0, index).invert()
    const found: ChangeRange[] = []
    map.forEach((from, to) => {
      const start = inverse.map(from, 1)
      found.push({ from: start, to: Math.max(start, inverse.map(to, -1)) })
    })
    return found
  })
}
