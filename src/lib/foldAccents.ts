/** Latin letters with accents, and accents that stand behind their letter. */
const accented = /[^\0-\u00bf\u0250-\u02ff\u0370-\u1dff\u1f00-\uffff]/
/** By their numbers; 0 where nobody has asked yet. */
const plainLetters = new Uint16Array(0x1f00)
const letters = new TextDecoder('utf-16le', { ignoreBOM: true })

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
  return { text: composed, plain: withPlainLetters(composed) }
}

/** A long text may have millions of them: to replace each in the text itself would take seconds. */
function withPlainLetters(text: string): string {
  const codes = new Uint16Array(text.length)
  for (let at = 0; at < text.length; at += 1) codes[at] = plainLetter(text.charCodeAt(at))
  return letters.decode(codes)
}

function plainLetter(code: number): number {
  const isAccented = (code >= 0xc0 && code < 0x250) || (code >= 0x1e00 && code < 0x1f00)
  if (!isAccented) return code
  const known = plainLetters[code] || String.fromCharCode(code).normalize('NFD').charCodeAt(0)
  plainLetters[code] = known
  return known
}
