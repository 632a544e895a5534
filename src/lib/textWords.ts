/** Scripts without spaces between words: each character counts as a word. */
const unspacedScripts = ['Han', 'Hiragana', 'Katakana', 'Thai', 'Lao', 'Khmer', 'Myanmar']
  .map((script) => `\\p{Script=${script}}`)
  .join('')
const letter = `(?![${unspacedScripts}])[\\p{L}\\p{M}\\p{N}_]`
const word = `[${unspacedScripts}]\\p{M}*|(?:${letter})+`
const tokenPattern = new RegExp(`${word}|\\S`, 'gu')
/** Words with the space before and the punctuation behind them. */
export const spacedWords = new RegExp(`\\s*(?:(?:${word})[^\\s\\p{L}\\p{M}\\p{N}_]*|\\S)|\\s+$`, 'gu')
const startsWord = new RegExp(`^(?![${unspacedScripts}])[\\p{L}\\p{N}]`, 'u')
const restOfWord = new RegExp(`(?<=${letter})(?:['’]?${letter})+`, 'uy')
const endsWord = new RegExp(`(?![${unspacedScripts}])[^\\s]$`, 'u')

export interface Word {
  text: string
  from: number
  to: number
}

export const readWords = (text: string): Word[] =>
  Array.from(text.matchAll(tokenPattern), ({ 0: text, index }) => ({
    text,
    from: index,
    to: index + text.length,
  }))

/** The end of the word that a position is in, or the position itself outside of words. */
export function findWordEnd(text: string, position: number): number {
  restOfWord.lastIndex = position
  return position + (restOfWord.exec(text)?.[0].length ?? 0)
}

/** The separator needed between two joined texts: ' ' between words, else ''. */
export const getSeparator = (text: string, next: string) => (endsWord.test(text) && startsWord.test(next) ? ' ' : '')

/** The position of `content` in the text, as whole words. -1 if they aren't there. */
function findWords(text: string, content: string): number {
  for (let position = text.indexOf(content); position !== -1; position = text.indexOf(content, position + 1)) {
    const [before, after] = [text.slice(0, position), text.slice(position + content.length)]
    if (!getSeparator(before, content) && !getSeparator(content, after)) return position
  }
  return -1
}

export const containsWords = (text: string, content: string) => findWords(text, content) !== -1

export function removeWords(text: string, content: string): string {
  const position = findWords(text, content)
  return position === -1 ? text : text.slice(0, position).trimEnd() + text.slice(position + content.length)
}

export const splitWords = (text: string): string[] => text.match(tokenPattern) ?? []

/** Whether `later` has all words of `text` in order. `canBeIncomplete`: the last one may be the start of a word. */
export function isWordSubsequence(
  text: readonly string[],
  later: readonly string[],
  canBeIncomplete = (_word: string, _later: string) => true,
): boolean {
  let laterIndex = 0
  return text.every((word, index) => {
    const isLast = index === text.length - 1
    const isMatch = (now: string) => now === word || (isLast && now.startsWith(word) && canBeIncomplete(word, now))
    while (laterIndex < later.length && !isMatch(later[laterIndex] as string)) laterIndex += 1
    laterIndex += 1
    return laterIndex <= later.length
  })
}

export function isCompletelyRenamed(before: string, title: string): boolean {
  const titleWords = new Set(splitWords(title))
  return before !== title && !splitWords(before).some((word) => /[\p{L}\p{N}]/u.test(word) && titleWords.has(word))
}
