/*
 * Defines a ProseMirror step that replaces many text ranges at once. The ranges refer to the
 * document before the step, must not overlap and have to lie within text blocks, because `apply`
 * goes through the tree and the sorted list together in one pass.
 */
import { Fragment, type Node } from '@tiptap/pm/model'
import { type Mappable, Step, StepMap, StepResult } from '@tiptap/pm/transform'
import { findLaterInsertions } from '../laterInsertions'

interface TextReplacement {
  from: number
  to: number
  content: Fragment
}

/** Replaces many texts in one step. Thousands of steps would take seconds: each copies the list of blocks. */
export class ReplaceTextsStep extends Step {
  /** `replacements`: in document order. */
  constructor(private readonly replacements: readonly TextReplacement[]) {
    super()
  }

  apply(document: Node): StepResult {
    // Shared by all levels of the recursion, so each block continues where the previous one
    // stopped.
    let next = 0
    const rebuild = (parent: Node, start: number): Node => {
      if (parent.isTextblock) {
        let content = Fragment.empty
        let offset = 0
        for (; (this.replacements[next]?.from ?? Number.POSITIVE_INFINITY) < start + parent.content.size; next += 1) {
          const { from, to, content: replacement } = this.replacements[next] as TextReplacement
          // Offsets count from the start of the block: in a block that starts at 11, a range from
          // 13 to 15 keeps the text from 0 to 2 and continues at 4.
          content = content.append(parent.content.cut(offset, from - start)).append(replacement)
          offset = to - start
        }
        return parent.copy(content.append(parent.content.cut(offset)))
      }
      const children = [...parent.children]
      let position = start
      for (const [index, child] of children.entries()) {
        const following = this.replacements[next]
        if (!following) break
        // Children without a replacement are reused as they are. The content of a child starts one
        // position after the child itself.
        if (following.from < position + child.nodeSize) children[index] = rebuild(child, position + 1)
        position += child.nodeSize
      }
      return parent.copy(Fragment.from(children))
    }
    return StepResult.ok(rebuild(document, 0))
  }

  invert(document: Node): Step {
    // Converts positions to the changed document: if 1 to 2 and 3 to 4 each become two characters
    // long, the second range starts at 4.
    let shift = 0
    return new ReplaceTextsStep(
      this.replacements.map(({ from, to, content }) => {
        const start = from + shift
        shift += content.size - (to - from)
        return { from: start, to: start + content.size, content: document.slice(from, to).content }
      }),
    )
  }

  override getMap(): StepMap {
    return new StepMap(this.replacements.flatMap(({ from, to, content }) => [from, to - from, content.size]))
  }

  map(mapping: Mappable): Step | null {
    const laterInsertions = findLaterInsertions(mapping)
    const mapped = this.replacements.flatMap(({ from, to, content }) => {
      // The sides point inwards, so text inserted exactly at an edge stays outside the range.
      const [start, end] = [mapping.mapResult(from, 1), mapping.mapResult(to, -1)]
      // Text that others have changed since isn't replaced.
      const isChangedByOthers = laterInsertions.some((each) => each.from < end.pos && each.to > start.pos)
      return start.deletedAcross || end.deletedAcross || start.pos > end.pos || isChangedByOthers
        ? []
        : [{ from: start.pos, to: end.pos, content }]
    })
    return mapped.length > 0 ? new ReplaceTextsStep(mapped) : null
  }

  toJSON() {
    return { stepType: 'sornaReplaceTexts', replacements: this.replacements }
  }
}
