import type { Notebook } from '@/api/records'

/** The folder names from the top for `top` and each folder below it, by id, in the order of the tree. */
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
