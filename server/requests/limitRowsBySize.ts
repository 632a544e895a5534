/** Characters of all texts in one response. */
const maxText = 16 * 2 ** 20

/**
 * The first rows whose texts fit into one response, at least one. For lists without a limit on their length, such as
 * comments.
 */
export function limitRowsBySize<T extends object>(rows: Iterable<T>): T[] {
  const result: T[] = []
  let length = 0
  for (const row of rows) {
    for (const value of Object.values(row)) if (typeof value === 'string') length += value.length
    if (length > maxText && result.length > 0) break
    result.push(row)
  }
  return result
}
