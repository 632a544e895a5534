import type { Notebook } from '@/api/records'

/** A folder and all below it, in the order of the tree: the names that lead to each, by its id. */
export function foldersFromTop(
  notebooks: readonly Notebook[],
  top: string,
  path: readonly string[],
): Map<string, string[]> {
  const paths = new Map([[top, [...path]]])
  function open(id: string, above: readonly string[]): void {
    const inside = notebooks.filter(({ parentId }) => parentId === id)
    for (const folder of [...inside].sort((a, b) => a.sortOrder - b.sortOrder)) {
      if (paths.has(folder.id)) continue
      const names = [...above, folder.name]
      paths.set(folder.id, names)
      open(folder.id, names)
    }
  }
  open(top, path)
  return paths
}
