/** The letters and digits of a text, and where each stands in it. */
export interface Letters {
  letters: string
  places: readonly number[]
}

/** What nobody reads in Markdown: hidden markers, the addresses of links and pictures, tags, the language of code. */
const unread = /[ \t]?\^blk_[\w-]+|\]\([^()\s]*(?:\s+"[^"\n]*")?\)|<\/?[a-z][^<>\n]*>|^[ \t]*(?:`{3,}|~{3,}).*$/gim

export function readLetters(text: string): Letters {
  const places: number[] = []
  let letters = ''
  const seen = text.replace(unread, (hidden) => ' '.repeat(hidden.length))
  for (const { 0: letter, index } of seen.matchAll(/[\p{L}\p{N}]/gu)) {
    letters += letter
    for (let unit = 0; unit < letter.length; unit += 1) places.push(index + unit)
  }
  return { letters, places }
}
