/** Characters that one answer brings of what people have written. */
const maxText = 16 * 2 ** 20

/** The first rows, as far as one answer can bear their texts, and always one: a list that grows by small requests has no other end. */
export function limitRowsBySize<T extends object>(rows: Iterable<T>): T[] {
  const taken: T[] = []
  let length = 0
  for (const row of rows) {
    for (const value of Object.values(row)) if (typeof value === 'string') length += value.length
    if (length > maxText && taken.length > 0) break
    taken.push(row)
  }
  return taken
}
