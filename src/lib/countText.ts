export interface TextCounts {
  chars: number
  charsNoSpace: number
  words: number
}

/** Scripts in which every character counts as a word. */
const signs = '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}'
/** Scripts without spaces between words: `Intl.Segmenter` finds them by its dictionary. */
const unparted = '\\p{Script=Thai}\\p{Script=Lao}\\p{Script=Khmer}\\p{Script=Myanmar}'
const letters = `(?:(?![${signs}${unparted}])[\\p{L}\\p{M}\\p{N}_\\u200c\\u200d])+`
const words = new RegExp(`[${signs}]|[${unparted}]+|${letters}(?:['’.,-]${letters})*`, 'gu')
const isUnparted = new RegExp(`[${unparted}]`, 'u')
let dictionary: Intl.Segmenter | undefined

/** Counts plain text, not Markdown, in any script. "3.5", "well-known" and "don't" are one word each. */
export function countText(plain: string): TextCounts {
  let count = 0
  for (const [word] of plain.matchAll(words)) count += isUnparted.test(word) ? countUnparted(word) : 1
  return { chars: plain.length, charsNoSpace: plain.replace(/\s+/g, '').length, words: count }
}

function countUnparted(text: string): number {
  dictionary ??= new Intl.Segmenter('th', { granularity: 'word' })
  let count = 0
  for (const { isWordLike } of dictionary.segment(text)) if (isWordLike) count += 1
  return count
}
