/** Whether both values have the same JSON. The order of keys matters. */
export function isSameJson(one: unknown, other: unknown): boolean {
  if (one === other) return true
  // The values are not identical here, so a primitive or null on either side settles it, as with 1
  // and '1'.
  if (typeof one !== 'object' || typeof other !== 'object' || one === null || other === null) return false
  if (Array.isArray(one)) {
    if (!Array.isArray(other) || one.length !== other.length) return false
    for (let at = 0; at < one.length; at += 1) if (!isSameJson(one[at], other[at])) return false
    return true
  }
  const keys = Object.keys(one)
  const otherKeys = Object.keys(other)
  // Without the array check, {} and [] would count as the same, since neither has keys.
  if (Array.isArray(other) || keys.length !== otherKeys.length) return false
  for (let at = 0; at < keys.length; at += 1) {
    const key = keys[at] as string
    // {a: 1, b: 2} and {b: 2, a: 1} already differ at position 0.
    if (key !== otherKeys[at]) return false
    if (!isSameJson((one as Record<string, unknown>)[key], (other as Record<string, unknown>)[key])) return false
  }
  return true
}
