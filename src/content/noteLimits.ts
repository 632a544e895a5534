/** In characters, for every way to save a note. No editor opens longer texts, and parsing them blocks the server. */
export const maxNoteText = 20_000_000
/** Images embedded in the text don't count. */
const picture = /data:[a-z]+\/[a-z0-9.+-]+;base64,[a-z0-9+/=]*/gi

/** `before`: the stored text. Notes that already exceed the limit can be saved as long as they don't grow. */
export function fitsNote(text: string, before = ''): boolean {
  if (text.length <= maxNoteText || text.length <= before.length) return true
  const length = lengthWithoutPictures(text)
  return length <= maxNoteText || length <= lengthWithoutPictures(before)
}

function lengthWithoutPictures(text: string): number {
  let length = text.length
  for (const [found] of text.matchAll(picture)) length -= found.length
  return length
}
