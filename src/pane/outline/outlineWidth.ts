import { clamp } from '@/lib/clamp'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'

const storageKey = 'sorna-outline-width'
const minWidth = 200
const maxWidth = 480
export const defaultOutlineWidth = 224

/** Returns the stored width, or the default if it is missing or out of range. */
export function readOutlineWidth(): number {
  const width = Number(readLocalStorage(storageKey) || Number.NaN)
  return width >= minWidth && width <= maxWidth ? width : defaultOutlineWidth
}

export function writeOutlineWidth(requestedWidth: number): number {
  const width = clampOutlineWidth(requestedWidth)
  writeLocalStorage(storageKey, String(width))
  return width
}

const clampOutlineWidth = (width: number) => clamp(width, minWidth, maxWidth)
