/** Of a note's text, on all roads, in characters. Beyond that, no editor opens it, and everybody waits while it is read. */
export const maxNoteText = 20_000_000
/** Pictures may still stand within the text. */
const picture = /data:[a-z]+\/[a-z0-9.+-]+;base64,[a-z0-9+/=]*/gi

/** `before`: as the note stands. A longer one that exists may be saved, unless it grows. */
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
