/**
 * Files without a word on their encoding are UTF-8, or come from a Chinese Windows. `isPart`: the file goes on, and its last
 * character may be cut.
 */
export function decodeText(bytes: ArrayBuffer | Uint8Array, isPart = false): string {
  const [first, second] = new Uint8Array(bytes instanceof Uint8Array ? bytes.subarray(0, 2) : bytes.slice(0, 2))
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes, { stream: isPart })
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(bytes, { stream: isPart })
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isPart })
  } catch {
    return new TextDecoder('gb18030').decode(bytes, { stream: isPart })
  }
}
