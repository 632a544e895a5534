import type { Node, Slice } from '@tiptap/pm/model'
import { EditorState, type Transaction } from '@tiptap/pm/state'
import { Mapping, Transform } from '@tiptap/pm/transform'
import { areChangesIndependent, type ChangeRange } from '@/ai/text/rebaseTextChanges'
import { createDiffTransaction } from '../changeDocument'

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
  const asked = EditorState.create({ doc: document })
  const later = createDiffTransaction(asked, state.doc).mapping
  const answered = createDiffTransaction(asked, new Transform(document).replaceRange(from, to, answer).doc)
  const hasWords = (start: number, end: number) => /[\p{L}\p{N}]/u.test(document.textBetween(start, end, ' '))
  if (!areChangesIndependent(changedStretches(answered.mapping), changedStretches(later), hasWords)) return null
  const { tr } = state
  for (const [index, step] of answered.steps.entries()) {
    const back = answered.mapping.slice(0, index).invert()
    const mapped = step.map(new Mapping([...back.maps, ...later.maps, ...tr.mapping.maps]))
    if (!mapped || tr.maybeStep(mapped).failed) return null
  }
  return tr
}

/** All changed ranges, as positions before the first change. */
function changedStretches(mapping: Mapping): ChangeRange[] {
  return mapping.maps.flatMap((map, index) => {
    const back = mapping.slice(0, index).invert()
    const found: ChangeRange[] = []
    map.forEach((from, to) => {
      const start = back.map(from, 1)
      found.push({ from: start, to: Math.max(start, back.map(to, -1)) })
    })
    return found
  })
}
