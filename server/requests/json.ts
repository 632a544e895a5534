/**
 * Values in one JSON text from a client. Megabytes of "{}," would parse to millions of objects, which block the server
 * and exhaust its memory. The largest note that editors open has a fifth of this limit.
 */
const maxValues = 1_000_000
const maxDepth = 2000

/** For JSON from clients, including JSON within a text field. undefined if it is invalid or exceeds the limits. */
export function parseJson(text: Buffer | string): unknown {
  if (exceedsJsonLimits(text)) return undefined
  try {
    return JSON.parse(text.toString())
  } catch {
    return undefined
  }
}

/** Without limits: only for JSON that this server has written, or has already checked. */
export const parseStoredJson = <T>(text: string): T => JSON.parse(text)

export function exceedsJsonLimits(text: Buffer | string): boolean {
  return !createJsonMeter(maxValues).fits(typeof text === 'string' ? Buffer.from(text) : text)
}

/** Counts the values of a JSON text that may arrive in pieces. `fits` returns false once there are too many. */
export function createJsonMeter(limit: number) {
  let values = 0
  let depth = 0
  let isString = false
  let isEscaped = false

  function fits(piece: Uint8Array): boolean {
    for (let index = 0; index < piece.length; index += 1) {
      const byte = piece[index]
      if (isString) {
        if (isEscaped) isEscaped = false
        else if (byte === 0x5c) isEscaped = true
        else isString = byte !== 0x22
      } else if (byte === 0x22) isString = true
      else if (byte === 0x2c) values += 1
      else if (byte === 0x5b || byte === 0x7b) {
        values += 1
        depth += 1
      } else if (byte === 0x5d || byte === 0x7d) depth -= 1
      if (values > limit || depth > maxDepth) return false
    }
    return true
  }

  /** Call when the values so far were processed and released. */
  function resetCount(): void {
    values = 0
  }

  return { fits, resetCount, depth: () => depth }
}
