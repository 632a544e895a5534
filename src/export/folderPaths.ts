import type { Notebook } from '@/api/records'

/** Paths of `topId` and all folders below it, by id, in the order of the tree. `path`: the path of `topId`. */
export function getFolderPaths(
  notebooks: readonly Notebook[],
  topId: string,
  path: readonly string[],
): Map<string, string[]> {
  const paths = new Map([[topId, [...path]]])
  function addSubfolders(id: string, parentNames: readonly string[]): void {
    const subfolders = notebooks.filter(({ parentId }) => parentId === id)
    for (const folder of [...subfolders].sort((a, b) => a.sortOrder - b.sortOrder)) {
      if (paths.has(folder.id)) continue
      const names = [...parentNames, folder.name]
      paths.set(folder.id, names)
      addSubfolders(folder.id, names)
    }
  }
  addSubfolders(topId, path)
  return paths
}
