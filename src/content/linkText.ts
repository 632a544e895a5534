/* Text of links between notes. In archives, these are ordinary Markdown links; the text of note links is plain. */

/** Characters that would end the link text or format it. Underscores within words don't. */
const formattingCharacter = /[\\`*[\]<$|~]|==|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])|&(?=#?\w+;)/u
const formattingCharacters = new RegExp(formattingCharacter, 'gu')
const escaped = /\\([!-/:-@[-`{-~])/g

const toSingleLine = (text: string) => text.replace(/\s+/g, ' ').trim()

export const escapeLinkText = (text: string) => toSingleLine(text).replace(formattingCharacters, '\\$&')

/** Text of a link that displays its note's title. */
export const linkTitleText = (title: string | undefined) => toSingleLine(title ?? '') || '—'

/** Returns null if the text contains formatting or images. */
export function plainLinkText(label: string): string | null {
  return formattingCharacter.test(label.replace(escaped, '')) ? null : toSingleLine(label.replace(escaped, '$1'))
}
