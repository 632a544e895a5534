import type { Processor } from 'unified'
import { formattingCharacters, maxFormattingCharacters } from '@/content/readingLimits'

/** The used part of micromark's types, which isn't a direct dependency. */
interface Effects {
  enter(type: string): void
  exit(type: string): void
  consume(code: number | null): void
}
type State = (code: number | null) => State | undefined

/** Character codes of the parser: line endings are -5 to -3, and "!" also consumes the following bracket. */
const lineFeed = -4
const exclamation = 33
/** Number of delimiters found so far, by the tokenizer of a text. */
const counts = new WeakMap<object, number>()

/** Treats the rest of a line as plain text after too many inline delimiters, which would block the page. */
const restAsText = {
  name: 'restAsText',
  tokenize(this: object, effects: Effects, ok: State, nok: State): State {
    const count = (counts.get(this) ?? 0) + 1
    counts.set(this, count)
    function consumeRest(code: number | null): State | undefined {
      if (code !== null && code > lineFeed + 1) {
        effects.consume(code)
        return consumeRest
      }
      effects.exit('data')
      return ok(code)
    }
    return (code) => {
      if (count <= maxFormattingCharacters) return nok(code)
      effects.enter('data')
      return consumeRest(code)
    }
  },
}

export function remarkInlineMarkLimit(this: Processor): void {
  const data = this.data() as { micromarkExtensions?: unknown[] }
  data.micromarkExtensions ??= []
  data.micromarkExtensions.push({
    text: Object.fromEntries([exclamation, ...formattingCharacters].map((code) => [code, restAsText])),
  })
}
