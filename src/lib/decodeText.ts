/** As many signs as tell one language from another. */
const sampleLength = 20_000

/**
 * Files without a word on their encoding are UTF-8, or come from a Chinese or Western Windows. `isPart`: the file goes on,
 * and its last character may be cut.
 */
export function decodeText(bytes: ArrayBuffer | Uint8Array, isPart = false): string {
  const [first, second] = new Uint8Array(bytes instanceof Uint8Array ? bytes.subarray(0, 2) : bytes.slice(0, 2))
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes, { stream: isPart })
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(bytes, { stream: isPart })
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isPart })
  } catch {
    // Node knows quotes and dashes only in a stream.
    const western = new TextDecoder('windows-1252').decode(bytes, { stream: true })
    if (isWestern(western)) return western
    const chinese = new TextDecoder('gb18030').decode(bytes, { stream: isPart })
    return isDamaged(chinese) ? western : chinese
  }
}

/** More than a bad spot or two: another encoding. */
function isDamaged(text: string): boolean {
  const signs = text.slice(0, sampleLength).replace(/[\0-\x7f]+/g, '')
  return (signs.match(/\ufffd/g)?.length ?? 0) * 20 > signs.length
}

/** Western letters with accents, and curly quotes, stand alone or in twos among plain ones; Chinese has few of those. */
function isWestern(text: string): boolean {
  const start = text.search(/[^\0-\x7f]/)
  const sample = text.slice(Math.max(0, start - 1), start + sampleLength)
  const alone = sample.match(
    /(?:(?<![^\0-\x7f\xa0])[^\0-\x7f\xa0]|(?<=[a-zA-Z])[Ø-þ][¡-þ])(?![^\0-\x7f\xa0]|[\0-\x7f][^\0-\x7f\xa0])/g,
  )
  return (alone ?? []).join('').length * 2 > sample.replace(/[\0-\x7f\xa0]+/g, '').length
}
