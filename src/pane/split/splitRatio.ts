import { readChoice, writeChoice } from '@/lib/choices'
import type { EditorSplitState } from '@/shell/store'

/** The main editor's share of the room, stored for each direction. */

type Direction = EditorSplitState['direction']

export const SMALLEST_RATIO = 0.2
export const LARGEST_RATIO = 0.8

const keyOf = (direction: Direction) => `sorna.editorSplit.ratio.${direction}`

export function clampSplitRatio(ratio: number): number {
  return Number.isFinite(ratio) ? Math.min(LARGEST_RATIO, Math.max(SMALLEST_RATIO, ratio)) : 0.5
}

export function readSplitRatio(direction: Direction): number {
  const stored = readChoice(keyOf(direction))?.trim()
  return clampSplitRatio(stored ? Number(stored) : Number.NaN)
}

/** Gives the ratio as stored. */
export function writeSplitRatio(direction: Direction, ratio: number): number {
  const clamped = clampSplitRatio(ratio)
  writeChoice(keyOf(direction), String(clamped))
  return clamped
}
