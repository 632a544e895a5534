import { clamp } from '@/lib/clamp'

export type MarkdownViewMode = 'source' | 'live' | 'split' | 'preview'

export const viewModes: readonly MarkdownViewMode[] = ['source', 'live', 'preview', 'split']

/** Two columns need a wide screen. */
export function coerceViewMode(mode: MarkdownViewMode, isNarrow: boolean): MarkdownViewMode {
  return mode === 'split' && isNarrow ? 'source' : mode
}

/** The source's share of the width, in percent. */
export const clampSplitRatio = (ratio: number): number => (Number.isFinite(ratio) ? clamp(ratio, 25, 75) : 50)
