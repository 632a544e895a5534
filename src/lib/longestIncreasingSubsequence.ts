/**
 * Picks the longest chain of pairs, in their given order, whose second numbers strictly rise.
 */
export function longestIncreasingSubsequence<T extends readonly [number, number]>(pairs: readonly T[]): T[] {
  const ends: number[] = []
  const previous: (number | undefined)[] = []
  pairs.forEach(([, value], index) => {
    let low = 0
    let high = ends.length
    while (low < high) {
      const middle = (low + high) >> 1
      if ((pairs[ends[middle] as number] as T)[1] < value) low = middle + 1
      else high = middle
    }
    // For the first of a chain, `low` is 0 and this is undefined, which ends the walk back.
    previous[index] = ends[low - 1]
    ends[low] = index
  })
  const result: T[] = []
  for (let index = ends.at(-1); index !== undefined; index = previous[index]) result.push(pairs[index] as T)
  return result.reverse()
}
