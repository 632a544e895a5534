import type { Processor } from 'unified'
import { inlineMarks, maxMarks } from '@/content/readingLimits'

/** Micromark's own types are no package of ours. */
interface Effects {
  enter(type: string): void
  exit(type: string): void
  consume(code: number | null): void
}
type State = (code: number | null) => State | undefined

const lineFeed = -4
/** Takes the bracket behind it along. */
const exclamation = 33
/** How many marks a stretch of text has had so far. */
const counts = new WeakMap<object, number>()

/** Where a paragraph holds more marks than anybody can mean, the rest of the line is text. */
const restAsText = {
  name: 'restAsText',
  tokenize(this: object, effects: Effects, ok: State, nok: State): State {
    const count = (counts.get(this) ?? 0) + 1
    counts.set(this, count)
    function takeRest(code: number | null): State | undefined {
      if (code !== null && code > lineFeed + 1) {
        effects.consume(code)
        return takeRest
      }
      effects.exit('data')
      return ok(code)
    }
    return (code) => {
      if (count <= maxMarks) return nok(code)
      effects.enter('data')
      return takeRest(code)
    }
  },
}

export function remarkInlineMarkLimit(this: Processor): void {
  const data = this.data() as { micromarkExtensions?: unknown[] }
  data.micromarkExtensions ??= []
  data.micromarkExtensions.push({
    text: Object.fromEntries([exclamation, ...inlineMarks].map((code) => [code, restAsText])),
  })
}
