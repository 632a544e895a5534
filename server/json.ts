/** Of one text from outside. A few kilobytes of "{}," unpack to more values than there is memory. */
const maxValues = 2_000_000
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
export const parseOwn = <T>(text: string): T => JSON.parse(text)

export function holdsTooMuch(text: Buffer | string): boolean {
  const bytes = typeof text === 'string' ? Buffer.from(text) : text
  let values = 0
  let depth = 0
  let isString = false
  for (let at = 0; at < bytes.length; at += 1) {
    const sign = bytes[at]
    if (isString) {
      if (sign === 0x5c) at += 1
      else isString = sign !== 0x22
    } else if (sign === 0x22) isString = true
    else if (sign === 0x2c) values += 1
    else if (sign === 0x5b || sign === 0x7b) {
      values += 1
      depth += 1
    } else if (sign === 0x5d || sign === 0x7d) depth -= 1
    if (values > maxValues || depth > maxDepth) return true
  }
  return false
}
