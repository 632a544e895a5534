import { sliceText } from '@/lib/sliceText'
import type { AssistAction } from './prompts'
import { estimateTokens, truncateToTokenBudget } from './tokens'

export interface AssistSource {
  /** Empty without a selection. */
  selectedText: string
  fullText: string
  textBefore(): string
}

export interface AssistContext {
  of: 'selection' | 'before' | 'note'
  text: string
  /** `false` if the text was shortened: to its end for text before the caret, otherwise to its beginning. */
  isWhole: boolean
}

/** Tokens per request, tried in this order, because the limit of the model is unknown. */
export const requestSizes = [6000, 3000, 1500]

/**
 * Returns the selected text. Without a selection, it is the whole note, or for "continue" the text before the caret. At the
 * start of the note, where the caret is after opening it, "continue" uses the whole note as well.
 */
export function selectAssistContext(action: AssistAction, writing: AssistSource, size: number): AssistContext {
  const { selectedText, fullText } = writing
  if (selectedText) return { of: 'selection', ...beginningOf(selectedText, size) }
  const before = action === 'continue' ? writing.textBefore() : ''
  if (before.trim()) return { of: 'before', ...endOf(before, size) }
  return { of: 'note', ...beginningOf(fullText, size) }
}

function beginningOf(text: string, size: number): { text: string; isWhole: boolean } {
  const isWhole = fits(text, size)
  return { text: isWhole ? text : truncateToTokenBudget(text.slice(0, size * 8), size), isWhole }
}

function endOf(text: string, size: number): { text: string; isWhole: boolean } {
  let end = text
  while (!fits(end, size)) end = sliceText(end, Math.ceil(end.length / 5), end.length)
  // Starts with a complete line if possible.
  const isWhole = end.length === text.length
  return { text: isWhole ? text : end.replace(/^[^\n]*\n+(?=\s*\S)/, ''), isWhole }
}

/** Checks the length first, because counting the tokens of very long texts is slow. */
const fits = (text: string, size: number) => text.length <= size * 8 && estimateTokens(text) <= size
