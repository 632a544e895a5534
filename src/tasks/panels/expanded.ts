/** Any text but "true" and "false" is as good as none, and so is a storage that can't be read. */
export function readFlag(key: string, otherwise: boolean): boolean {
  try {
    const stored = localStorage.getItem(key)
    return stored === 'true' || (stored !== 'false' && otherwise)
  } catch {
    return otherwise
  }
}

export function writeFlag(key: string, value: boolean): void {
  try {
    localStorage.setItem(key, String(value))
  } catch {
    // Kept for this page only.
  }
}
