/** The same color on every device. */
export function awarenessUserColor(userId: string, opacity?: number): string {
  let hash = 2166136261
  for (let index = 0; index < userId.length; index += 1) {
    // `Math.imul` keeps the product within 32 bits, and `>>> 0` makes it unsigned: the hue can't
    // be negative.
    hash = Math.imul(hash ^ userId.charCodeAt(index), 16777619) >>> 0
  }
  const alpha = opacity === undefined ? '' : `, ${opacity}`
  return `hsl(${hash % 360}, 65%, 55%${alpha})`
}
