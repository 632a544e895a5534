/** Scripts without spaces between words: each character counts as a word. */
const singles = ['Han', 'Hiragana', 'Katakana', 'Thai', 'Lao', 'Khmer', 'Myanmar']
  .map((script) => `\\p{Script=${script}}`)
  .join('')
const word = `[${singles}]\\p{M}*|(?:(?![${singles}])[\\p{L}\\p{M}\\p{N}_])+`
const wordsAndSigns = new RegExp(`${word}|\\S`, 'gu')
/** Words with the space before and the punctuation behind them. */
export const spacedWords = new RegExp(`\\s*(?:(?:${word})[^\\s\\p{L}\\p{M}\\p{N}_]*|\\S)|\\s+$`, 'gu')
const startsWord = new RegExp(`^(?![${singles}])[\\p{L}\\p{N}]`, 'u')
const endsWord = new RegExp(`(?![${singles}])[^\\s]$`, 'u')

export interface Word {
  text: string
  from: number
  to: number
}

/** Words and punctuation, without spaces. */
export const readWords = (text: string): Word[] =>
  Array.from(text.matchAll(wordsAndSigns), ({ 0: text, index }) => ({ text, from: index, to: index + text.length }))

/** The separator needed between two joined texts: ' ' between words, else ''. */
export const gapBetween = (text: string, next: string) => (endsWord.test(text) && startsWord.test(next) ? ' ' : '')

/** The position of `content` in the text, as whole words. -1 if they aren't there. */
function findWords(text: string, content: string): number {
  for (let at = text.indexOf(content); at !== -1; at = text.indexOf(content, at + 1)) {
    const [before, after] = [text.slice(0, at), text.slice(at + content.length)]
    if (!gapBetween(before, content) && !gapBetween(content, after)) return at
  }
  return -1
}

export const holdsWords = (text: string, content: string) => findWords(text, content) !== -1

export function withoutWords(text: string, content: string): string {
  const at = findWords(text, content)
  return at === -1 ? text : text.slice(0, at).trimEnd() + text.slice(at + content.length)
}

export const wordsIn = (text: string): string[] => text.match(wordsAndSigns) ?? []

/**
 * Whether `later` contains all words of `text` in their order. Only the last word of `text` may be incomplete, if
 * `isBegun` allows it.
 */
export function isWordSubsequence(
  text: readonly string[],
  later: readonly string[],
  isBegun = (_word: string, _later: string) => true,
): boolean {
  let at = 0
  return text.every((word, index) => {
    const isLast = index === text.length - 1
    const isHere = (now: string) => now === word || (isLast && now.startsWith(word) && isBegun(word, now))
    while (at < later.length && !isHere(later[at] as string)) at += 1
    at += 1
    return at <= later.length
  })
}

/** The new title shares no word with the old one. */
export function isCompletelyRenamed(before: string, title: string): boolean {
  const known = new Set(wordsIn(title))
  return before !== title && !wordsIn(before).some((word) => /[\p{L}\p{N}]/u.test(word) && known.has(word))
}
