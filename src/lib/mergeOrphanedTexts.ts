/** Joins the unsent texts that two closed windows left for one field. A text that the other contains is dropped. */
export function mergeOrphanedTexts(one: string, other: string, separator: string): string {
  if (other.includes(one)) return other
  return one.includes(other) ? one : one + separator + other
}
