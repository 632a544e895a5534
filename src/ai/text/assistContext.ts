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
  source: 'selection' | 'before' | 'note'
  text: string
  /** `false` if the text was shortened: to its end for text before the caret, otherwise to its beginning. */
  isComplete: boolean
}

/** Tokens per request, tried in this order, because the limit of the model is unknown. */
export const tokenLimits = [6000, 3000, 1500]

/** Without a selection: the text before the caret for "continue", otherwise (or if that is empty) the whole note. */
export function selectAssistContext(action: AssistAction, input: AssistSource, maxTokens: number): AssistContext {
  const { selectedText, fullText } = input
  if (selectedText) return { source: 'selection', ...takeBeginning(selectedText, maxTokens) }
  const before = action === 'continue' ? input.textBefore() : ''
  if (before.trim()) return { source: 'before', ...takeEnd(before, maxTokens) }
  return { source: 'note', ...takeBeginning(fullText, maxTokens) }
}

function takeBeginning(text: string, maxTokens: number): { text: string; isComplete: boolean } {
  const isComplete = fits(text, maxTokens)
  return { text: isComplete ? text : truncateToTokenBudget(text.slice(0, maxTokens * 8), maxTokens), isComplete }
}

function takeEnd(text: string, maxTokens: number): { text: string; isComplete: boolean } {
  let end = text
  while (!fits(end, maxTokens)) end = sliceText(end, Math.ceil(end.length / 5), end.length)
  // Starts with a complete line if possible.
  const isComplete = end.length === text.length
  return { text: isComplete ? text : end.replace(/^[^\n]*\n+(?=\s*\S)/, ''), isComplete }
}

/** Checks the length first, because counting the tokens of very long texts is slow. */
const fits = (text: string, maxTokens: number) => text.length <= maxTokens * 8 && estimateTokens(text) <= maxTokens
