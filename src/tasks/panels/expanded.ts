import { readChoice, writeChoice } from '@/lib/choices'

/** Any text but "true" and "false" is as good as none. */
export function readFlag(key: string, otherwise: boolean): boolean {
  const stored = readChoice(key)
  return stored === 'true' || (stored !== 'false' && otherwise)
}

export function writeFlag(key: string, value: boolean): void {
  writeChoice(key, String(value))
}
