/** Of one text from outside. A few kilobytes of "{}," unpack to more values than there is memory. */
const maxValues = 2_000_000
const maxDepth = 2000

/** undefined: it is no JSON, or holds more than anything of ours does. */
export function parseJson(text: Buffer): unknown {
  if (holdsTooMuch(text)) return undefined
  try {
    return JSON.parse(text.toString())
  } catch {
    return undefined
  }
}

export function holdsTooMuch(text: Buffer): boolean {
  let values = 0
  let depth = 0
  let isString = false
  for (let at = 0; at < text.length; at += 1) {
    const sign = text[at]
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
