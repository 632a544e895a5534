import type { FileGroupMode } from './fileGroups'

export const filePageSizes = [10, 20, 50, 100] as const

const pageSizeKey = 'sorna.fileManager.pageSize'
const groupKey = 'sorna-file-group'
const collapsedKey = 'sorna-file-collapsed-groups'

function read(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

function write(key: string, value: string): void {
  try {
    localStorage.setItem(key, value)
  } catch {
    // The choice then lasts as long as the page.
  }
}

export function loadFileManagerPageSize(): number {
  return filePageSizes.find((size) => size === Number(read(pageSizeKey))) ?? 10
}

export const storePageSize = (pageSize: number) => write(pageSizeKey, String(pageSize))

export function loadGroupMode(): FileGroupMode {
  const stored = read(groupKey)
  return stored === 'notebook' || stored === 'folder' ? stored : 'flat'
}

export const storeGroupMode = (mode: FileGroupMode) => write(groupKey, mode)

export function loadCollapsedGroups(): ReadonlySet<string> {
  try {
    const stored = JSON.parse(read(collapsedKey) ?? '[]')
    return new Set(Array.isArray(stored) ? stored.filter((key) => typeof key === 'string') : [])
  } catch {
    return new Set()
  }
}

export const storeCollapsedGroups = (keys: ReadonlySet<string>) => write(collapsedKey, JSON.stringify([...keys]))
