/*
 * Loads and stores the file manager's page size, grouping and collapsed groups in local storage.
 * Stored values are checked when read, so callers always get a usable one.
 */
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import type { FileGroupMode } from './fileGroups'

export const filePageSizes = [10, 20, 50, 100] as const
const pageSizeKey = 'sorna.fileManager.pageSize'
const groupKey = 'sorna-file-group'
const collapsedKey = 'sorna-file-collapsed-groups'

export function loadFileManagerPageSize(): number {
  // A stored "50" gives 50. A missing value, or one that isn't offered, such as "30", gives 10.
  return filePageSizes.find((size) => size === Number(readLocalStorage(pageSizeKey))) ?? 10
}

export const storePageSize = (pageSize: number) => writeLocalStorage(pageSizeKey, String(pageSize))

export function loadGroupMode(): FileGroupMode {
  const stored = readLocalStorage(groupKey)
  return stored === 'notebook' || stored === 'folder' ? stored : 'flat'
}

export const storeGroupMode = (mode: FileGroupMode) => writeLocalStorage(groupKey, mode)

export function loadCollapsedGroups(): ReadonlySet<string> {
  // Invalid JSON, or JSON that isn't an array, gives an empty set; entries that aren't strings are
  // dropped.
  try {
    const stored = JSON.parse(readLocalStorage(collapsedKey) ?? '[]')
    return new Set(Array.isArray(stored) ? stored.filter((key) => typeof key === 'string') : [])
  } catch {
    return new Set()
  }
}

export const storeCollapsedGroups = (keys: ReadonlySet<string>) =>
  writeLocalStorage(collapsedKey, JSON.stringify([...keys]))
