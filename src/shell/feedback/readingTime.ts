const freeLength = 30
const timePerCharacter = { calm: 60, urgent: 120 }
const longestTime = 30_000
/** Characters that count as three letters. */
const ideographs = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/gu

/** Milliseconds to show a temporary message: `shortest` for a few words, more for longer text and for errors. */
export function readingTime(message: string, isUrgent: boolean, shortest: number): number {
  const length = message.length + 2 * (message.match(ideographs)?.length ?? 0)
  const more = Math.max(0, length - freeLength) * timePerCharacter[isUrgent ? 'urgent' : 'calm']
  return Math.max(shortest, Math.min(shortest + more, longestTime))
}
