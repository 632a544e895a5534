const baseLength = 30
const timePerCharacter = { calm: 60, urgent: 120 }
const maxTime = 30_000
/** Characters that count as three letters. */
const ideographs = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/gu

/** Milliseconds to show a temporary message: `minTime` for a few words, more for longer text and for errors. */
export function getReadingTime(message: string, isUrgent: boolean, minTime: number): number {
  const length = message.length + 2 * (message.match(ideographs)?.length ?? 0)
  const extraTime = Math.max(0, length - baseLength) * timePerCharacter[isUrgent ? 'urgent' : 'calm']
  return Math.max(minTime, Math.min(minTime + extraTime, maxTime))
}
