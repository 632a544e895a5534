import { statusOf } from '@/lib/errors'
import { isEqual } from '@/lib/mergeChange'
import { classifyFailure } from './failures'

/**
 * For a form that makes something. Its answer may get lost, and whoever then corrects the name and tries again wants one thing,
 * not two: the server is asked first what became of the words that it was sent (`idempotencyKeys.ts`), and the correction
 * goes as a change of what it has made. To be called anew each time that the form is opened.
 */
export function createIdempotentSave<Words, Made>(
  make: (words: Words) => Promise<Made>,
  correct: (made: Made, words: Words) => Promise<Made>,
): (words: Words) => Promise<Made> {
  let sent: { words: Words; made?: Made; isCorrected?: boolean } | null = null

  return async function save(words: Words): Promise<Made> {
    const first = sent ?? { words }
    const differs = !isEqual(first.words, words)
    sent = first
    try {
      first.made ??= await make(first.words)
      first.isCorrected ||= differs
      const made = first.isCorrected ? await correct(first.made, words) : first.made
      sent = null
      return made
    } catch (error) {
      const isGone = first.made !== undefined && statusOf(error) === 404
      const isRefused = first.made === undefined && !['offline', 'unconfirmed'].includes(classifyFailure(error))
      if (isGone || isRefused) sent = null
      // What was refused, or deleted since, says nothing of these words.
      if (sent || !differs) throw error
    }
    return save(words)
  }
}
