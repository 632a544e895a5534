/*
 * Lists the Markdown view modes and limits the mode and the column width to usable values.
 */
import { clamp } from '@/lib/clamp'

export type MarkdownViewMode = 'source' | 'live' | 'split' | 'preview'

export const viewModes: readonly MarkdownViewMode[] = ['source', 'live', 'preview', 'split']

/**
 * Only `split` depends on the width: on narrow screens it becomes `source`.
 */
export function coerceViewMode(mode: MarkdownViewMode, isNarrow: boolean): MarkdownViewMode {
  return mode === 'split' && isNarrow ? 'source' : mode
}

/** Limits the width of the source column in percent. */
export const clampSplitRatio = (ratio: number): number => (Number.isFinite(ratio) ? clamp(ratio, 25, 75) : 50)
