import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'

/** Reads a stored boolean; returns `otherwise` for any other value. */
export function readFlag(key: string, otherwise: boolean): boolean {
  const stored = readLocalStorage(key)
  return stored === 'true' || (stored !== 'false' && otherwise)
}

export function writeFlag(key: string, value: boolean): void {
  writeLocalStorage(key, String(value))
}
