const storageKey = 'sorna-outline-width'
const narrowest = 200
const widest = 480

export const DEFAULT_OUTLINE_WIDTH = 224

export function clampOutlineWidth(width: number): number {
  return Math.min(Math.max(width, narrowest), widest)
}

/** The stored width; one that can't have come from here counts as none. */
export function readOutlineWidth(): number {
  try {
    const width = Number(localStorage.getItem(storageKey) || Number.NaN)
    return width >= narrowest && width <= widest ? width : DEFAULT_OUTLINE_WIDTH
  } catch {
    return DEFAULT_OUTLINE_WIDTH
  }
}

export function writeOutlineWidth(asked: number): number {
  const width = clampOutlineWidth(asked)
  try {
    localStorage.setItem(storageKey, String(width))
  } catch {
    // It lasts as long as the pane.
  }
  return width
}
