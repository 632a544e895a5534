const signsReadAtOnce = 30
const timePerSign = { calm: 60, urgent: 120 }
const longestTime = 30_000
/** One of these says as much as three letters. */
const ideographs = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/gu

/**
 * How long a message stands that goes by itself, in milliseconds: `shortest` for a few words, longer for what takes longer
 * to read. What went wrong comes unexpected, and has to be understood, too.
 */
export function readingTime(message: string, isUrgent: boolean, shortest: number): number {
  const signs = message.length + 2 * (message.match(ideographs)?.length ?? 0)
  const more = Math.max(0, signs - signsReadAtOnce) * timePerSign[isUrgent ? 'urgent' : 'calm']
  return Math.max(shortest, Math.min(shortest + more, longestTime))
}
