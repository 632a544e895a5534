export interface TextCounts {
  chars: number
  charsNoSpace: number
  words: number
}

/** Scripts in which every character counts as a word. */
const singleCharacterScripts = '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}'
/** Scripts without spaces between words: `Intl.Segmenter` finds them by its dictionary. */
const unspacedScripts = '\\p{Script=Thai}\\p{Script=Lao}\\p{Script=Khmer}\\p{Script=Myanmar}'
const letters = `(?:(?![${singleCharacterScripts}${unspacedScripts}])[\\p{L}\\p{M}\\p{N}_\\u200c\\u200d])+`
const words = new RegExp(`[${singleCharacterScripts}]|[${unspacedScripts}]+|${letters}(?:['’.,-]${letters})*`, 'gu')
const unspacedPattern = new RegExp(`[${unspacedScripts}]`, 'u')
let segmenter: Intl.Segmenter | undefined

/** Counts plain text, not Markdown, in any script. "3.5", "well-known" and "don't" are one word each. */
export function countText(plain: string): TextCounts {
  let count = 0
  for (const [word] of plain.matchAll(words)) count += unspacedPattern.test(word) ? countUnspacedWords(word) : 1
  return { chars: plain.length, charsNoSpace: plain.replace(/\s+/g, '').length, words: count }
}

function countUnspacedWords(text: string): number {
  segmenter ??= new Intl.Segmenter('th', { granularity: 'word' })
  let count = 0
  for (const { isWordLike } of segmenter.segment(text)) if (isWordLike) count += 1
  return count
}
