/** Compares the numbers of two versions: -1 if `a` is lower, 1 if it is higher. */
export function compareVersions(a: string, b: string): -1 | 0 | 1 {
  const [partsA, partsB] = [a, b].map((version) =>
    version.split(/[.+-]/).map((piece) => Number.parseInt(piece, 10) || 0),
  )
  for (let index = 0; index < Math.max(partsA?.length ?? 0, partsB?.length ?? 0); index += 1) {
    const difference = (partsA?.[index] ?? 0) - (partsB?.[index] ?? 0)
    if (difference !== 0) return difference < 0 ? -1 : 1
  }
  return 0
}
