import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'

/** Reads a stored boolean; returns `defaultValue` for any other value. */
export function readFlag(key: string, defaultValue: boolean): boolean {
  const stored = readLocalStorage(key)
  return stored === 'true' || (stored !== 'false' && defaultValue)
}

export function writeFlag(key: string, value: boolean): void {
  writeLocalStorage(key, String(value))
}
