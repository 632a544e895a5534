import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'

/** Any text but "true" and "false" is as good as none. */
export function readFlag(key: string, otherwise: boolean): boolean {
  const stored = readLocalStorage(key)
  return stored === 'true' || (stored !== 'false' && otherwise)
}

export function writeFlag(key: string, value: boolean): void {
  writeLocalStorage(key, String(value))
}
