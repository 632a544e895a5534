import { clamp } from '@/lib/clamp'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import type { EditorSplitState } from '@/shell/store'

/* The main editor's share of the space, stored for each split direction. */

export const minRatio = 0.2
export const maxRatio = 0.8

export const clampSplitRatio = (ratio: number) => (Number.isFinite(ratio) ? clamp(ratio, minRatio, maxRatio) : 0.5)

type Direction = EditorSplitState['direction']

export function readSplitRatio(direction: Direction): number {
  const stored = readLocalStorage(keyOf(direction))?.trim()
  return clampSplitRatio(stored ? Number(stored) : Number.NaN)
}

const keyOf = (direction: Direction) => `sorna.editorSplit.ratio.${direction}`

/** Stores the ratio within its limits and returns it. */
export function writeSplitRatio(direction: Direction, ratio: number): number {
  const clamped = clampSplitRatio(ratio)
  writeLocalStorage(keyOf(direction), String(clamped))
  return clamped
}
