/** The colour of somebody's cursor in a shared note, the same on every screen. */
export function awarenessUserColor(userId: string): string {
  let hash = 2166136261
  for (let index = 0; index < userId.length; index += 1) {
    hash = Math.imul(hash ^ userId.charCodeAt(index), 16777619) >>> 0
  }
  return `hsl(${hash % 360}, 65%, 55%)`
}
