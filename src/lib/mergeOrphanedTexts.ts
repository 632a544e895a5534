/** Combines the unsent texts of one field that two closed windows left. If one contains the other, only the longer is kept. */
export function mergeOrphanedTexts(one: string, other: string, between: string): string {
  if (other.includes(one)) return other
  return one.includes(other) ? one : one + between + other
}
