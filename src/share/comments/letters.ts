/** The letters and digits of a text. `offsets[i]` is the offset of `letters[i]` in it. */
export interface Letters {
  letters: string
  offsets: readonly number[]
}

/** Markdown that previews don't show: block markers, URLs of links and images, tags, opening lines of code blocks. */
const hiddenMarkdown =
  /[ \t]?\^blk_[\w-]+|\]\([^()\s]*(?:\s+"[^"\n]*")?\)|<\/?[a-z][^<>\n]*>|^[ \t]*(?:`{3,}|~{3,}).*$/gim

export function readLetters(text: string): Letters {
  const offsets: number[] = []
  let letters = ''
  const visible = text.replace(hiddenMarkdown, (hidden) => ' '.repeat(hidden.length))
  for (const { 0: letter, index } of visible.matchAll(/[\p{L}\p{N}]/gu)) {
    letters += letter
    for (let unit = 0; unit < letter.length; unit += 1) offsets.push(index + unit)
  }
  return { letters, offsets }
}
