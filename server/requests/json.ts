/**
 * Of one text from outside. A few kilobytes of "{}," unpack to more values than there is memory, and twice as many take
 * seconds, for which everybody waits. The largest note that an editor opens has a fifth of them.
 */
const maxValues = 1_000_000
const maxDepth = 2000

/** What came from outside, also as a text within a text. undefined: it is no JSON, or holds more than anything of ours does. */
export function parseJson(text: Buffer | string): unknown {
  if (holdsTooMuch(text)) return undefined
  try {
    return JSON.parse(text.toString())
  } catch {
    return undefined
  }
}

/** What this server has written itself, or let in by a door that looks at its size. */
export const parseStoredJson = <T>(text: string): T => JSON.parse(text)

export function holdsTooMuch(text: Buffer | string): boolean {
  return !createJsonMeter(maxValues).fits(typeof text === 'string' ? Buffer.from(text) : text)
}

/** Counts what a JSON text holds, also as it arrives in pieces. */
export function createJsonMeter(most: number) {
  let values = 0
  let depth = 0
  let isString = false
  let isEscaped = false

  function fits(piece: Uint8Array): boolean {
    for (let at = 0; at < piece.length; at += 1) {
      const sign = piece[at]
      if (isString) {
        if (isEscaped) isEscaped = false
        else if (sign === 0x5c) isEscaped = true
        else isString = sign !== 0x22
      } else if (sign === 0x22) isString = true
      else if (sign === 0x2c) values += 1
      else if (sign === 0x5b || sign === 0x7b) {
        values += 1
        depth += 1
      } else if (sign === 0x5d || sign === 0x7d) depth -= 1
      if (values > most || depth > maxDepth) return false
    }
    return true
  }

  /** What came so far is no longer held. */
  function startOver(): void {
    values = 0
  }

  return { fits, startOver, depth: () => depth }
}
