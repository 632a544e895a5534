/*
 * Keeps the page size, grouping and collapsed groups of the file manager through the choices
 * module. Each loader validates what it reads and falls back to a default.
 */
import { readChoice, writeChoice } from '@/lib/choices'
import type { FileGroupMode } from './fileGroups'

export const filePageSizes = [10, 20, 50, 100] as const
const pageSizeKey = 'sorna.fileManager.pageSize'
const groupKey = 'sorna-file-group'
const collapsedKey = 'sorna-file-collapsed-groups'

export function loadFileManagerPageSize(): number {
  // Comparing as numbers turns a stored "20" into 20; text that isn't a number matches no size and
  // gives 10.
  return filePageSizes.find((size) => size === Number(readChoice(pageSizeKey))) ?? 10
}

export const storePageSize = (pageSize: number) => writeChoice(pageSizeKey, String(pageSize))

export function loadGroupMode(): FileGroupMode {
  const stored = readChoice(groupKey)
  return stored === 'notebook' || stored === 'folder' ? stored : 'flat'
}

export const storeGroupMode = (mode: FileGroupMode) => writeChoice(groupKey, mode)

export function loadCollapsedGroups(): ReadonlySet<string> {
  try {
    // A set can't be written as JSON directly, so it is stored as an array and checked for being
    // one here.
    const stored = JSON.parse(readChoice(collapsedKey) ?? '[]')
    return new Set(Array.isArray(stored) ? stored.filter((key) => typeof key === 'string') : [])
  } catch {
    return new Set()
  }
}

export const storeCollapsedGroups = (keys: ReadonlySet<string>) => writeChoice(collapsedKey, JSON.stringify([...keys]))
