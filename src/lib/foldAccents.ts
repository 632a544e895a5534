const accentedPattern = /[^\0-\u00bf\u0250-\u02ff\u0370-\u1dff\u1f00-\uffff]/
/** Cache: the plain letter of each accented one, by character code. 0: not computed yet. */
const plainLetters = new Uint16Array(0x1f00)
const utf16Decoder = new TextDecoder('utf-16le', { ignoreBOM: true })

interface Folded {
  /** Normalized to NFC. */
  text: string
  /** `text` without accents. Both have the same length, so that positions match. */
  plain: string
}

/** For searches in which "cafe" finds "café". */
export function foldAccents(text: string): Folded {
  const composed = text.normalize('NFC')
  return { text: composed, plain: accentedPattern.test(composed) ? removeAccents(composed) : composed }
}

/** Works on character codes: `replace` would take seconds for texts with millions of accents. */
function removeAccents(text: string): string {
  const codes = new Uint16Array(text.length)
  for (let index = 0; index < text.length; index += 1) codes[index] = removeAccent(text.charCodeAt(index))
  return utf16Decoder.decode(codes)
}

function removeAccent(code: number): number {
  const isAccented = (code >= 0xc0 && code < 0x250) || (code >= 0x1e00 && code < 0x1f00)
  if (!isAccented) return code
  const plainCode = plainLetters[code] || String.fromCharCode(code).normalize('NFD').charCodeAt(0)
  plainLetters[code] = plainCode
  return plainCode
}
