/** Latin letters with accents, and accents that stand behind their letter. */
const accented = /[^\0-\u00bf\u0250-\u02ff\u0370-\u1dff\u1f00-\uffff]/
const everyAccented = /[\u00c0-\u024f\u1e00-\u1eff]/g
const plainLetters = new Map<string, string>()

interface Folded {
  /** Each letter and its accent as one sign; some devices write them as two. */
  text: string
  /** The same without accents, letter for letter. */
  plain: string
}

/** A text as search compares it: "café" is "cafe". */
export function foldAccents(text: string): Folded {
  if (!accented.test(text)) return { text, plain: text }
  const composed = text.normalize('NFC')
  return { text: composed, plain: composed.replace(everyAccented, plainLetter) }
}

function plainLetter(letter: string): string {
  const known = plainLetters.get(letter) ?? letter.normalize('NFD').charAt(0)
  plainLetters.set(letter, known)
  return known
}
