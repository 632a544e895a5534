/** How much of a file is looked at, in bytes or characters. */
const sampleLength = 20_000

/**
 * Text files are UTF-8 unless a byte order mark or the page's own `<meta charset>` says otherwise. Bytes that aren't
 * UTF-8 at all are read as Windows-1252 or GB 18030. `isPart`: the file goes on, and its last character may be cut.
 */
export function decodeText(file: ArrayBuffer | Uint8Array, isPart = false): string {
  const bytes = file instanceof Uint8Array ? file : new Uint8Array(file)
  const [first, second] = bytes
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes, { stream: isPart })
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(bytes, { stream: isPart })
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isPart })
  } catch {
    const encoding = isNearlyUtf8(bytes) ? 'utf-8' : findDeclaredEncoding(bytes)
    if (encoding) return new TextDecoder(encoding).decode(bytes, { stream: isPart })
    // Without `stream`, Node decodes windows-1252 as Latin-1, which lacks curly quotes and dashes.
    const western = new TextDecoder('windows-1252').decode(bytes, { stream: true })
    if (isWestern(western)) return western
    const chinese = new TextDecoder('gb18030').decode(bytes, { stream: isPart })
    return isDamaged(chinese) ? western : chinese
  }
}

/** UTF-8 with a few damaged characters. */
function isNearlyUtf8(bytes: Uint8Array): boolean {
  const text = new TextDecoder('utf-8').decode(bytes.subarray(0, sampleLength), { stream: true })
  const bad = text.match(/\ufffd/g)?.length ?? 0
  const good = (text.match(/[^\0-\x7f]/g)?.length ?? 0) - bad
  return good > 2 * bad
}

/** The charset that a web page declares, if it is known. */
function findDeclaredEncoding(bytes: Uint8Array): string | undefined {
  const head = new TextDecoder('windows-1252').decode(bytes.subarray(0, 2000), { stream: true })
  const name = /<meta\s[^>]*\bcharset\s*=\s*["']?\s*([\w-]+)/i.exec(head)?.[1]
  try {
    return name && !/^utf/i.test(name) ? new TextDecoder(name).encoding : undefined
  } catch {
    return undefined
  }
}

/** More than 5 % of the characters beyond ASCII are invalid: the text has another encoding. */
function isDamaged(text: string): boolean {
  const characters = text.slice(0, sampleLength).replace(/[\0-\x7f]+/g, '')
  return (characters.match(/\ufffd/g)?.length ?? 0) * 20 > characters.length
}

/** Most characters beyond ASCII stand alone or in pairs between plain letters, as accents and quotes do. */
function isWestern(text: string): boolean {
  const start = text.search(/[^\0-\x7f]/)
  const sample = text.slice(Math.max(0, start - 1), start + sampleLength)
  const alone = sample.match(
    /(?:(?<![^\0-\x7f\xa0])[^\0-\x7f\xa0]|(?<=[a-zA-Z])[Ø-þ][¡-þ])(?![^\0-\x7f\xa0]|[\0-\x7f][^\0-\x7f\xa0])/g,
  )
  return (alone ?? []).join('').length * 2 > sample.replace(/[\0-\x7f\xa0]+/g, '').length
}
