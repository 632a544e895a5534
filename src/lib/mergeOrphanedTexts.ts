/** What two windows have left of one field: one text may have grown from the other. */
export function mergeOrphanedTexts(one: string, other: string, between: string): string {
  if (other.includes(one)) return other
  return one.includes(other) ? one : one + between + other
}
