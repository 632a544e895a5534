/*
 * The words of links between the notes of an archive. Within such a link they are Markdown, in a note's own they are plain.
 */

/** What would end the words, or be more than words. Between letters an underscore is one of them. */
const mark = /[\\`*[\]<$|~]|==|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])|&(?=#?\w+;)/u
const marks = new RegExp(mark, 'gu')
const escaped = /\\([!-/:-@[-`{-~])/g

const onOneLine = (words: string) => words.replace(/\s+/g, ' ').trim()

export const escapeWords = (words: string) => onOneLine(words).replace(marks, '\\$&')

/** The words of a link that follows its note's title. */
export const titleToRead = (title: string | undefined) => onOneLine(title ?? '') || '—'

/** null: some of them are bold, or a picture. */
export function plainWords(label: string): string | null {
  return mark.test(label.replace(escaped, '')) ? null : onOneLine(label.replace(escaped, '$1'))
}
