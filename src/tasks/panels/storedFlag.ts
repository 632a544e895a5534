/*
 * Keeps booleans in local storage as the texts 'true' and 'false'; any other stored value reads as
 * `defaultValue`.
 */
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'

export function readFlag(key: string, defaultValue: boolean): boolean {
  const stored = readLocalStorage(key)
  return stored === 'true' || (stored !== 'false' && defaultValue)
}

export function writeFlag(key: string, value: boolean): void {
  writeLocalStorage(key, String(value))
}
