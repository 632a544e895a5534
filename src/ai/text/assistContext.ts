import { sliceText } from '@/lib/sliceText'
import type { AssistAction } from './prompts'
import { estimateTokens, truncateToTokenBudget } from './tokens'

/** What the writing assistant can be asked about. */
export interface AssistSource {
  /** Empty: nothing is selected. */
  selectedText: string
  fullText: string
  textBefore(): string
}

export interface AssistContext {
  of: 'selection' | 'before' | 'note'
  text: string
  /** Else it is the end of what stands before the caret, or the beginning of all others. */
  isWhole: boolean
}

/** How much text goes into one request, most first: nobody knows how much a model takes before it complains. */
export const requestSizes = [6000, 3000, 1500]

/**
 * The selected text; without a selection the whole note, or for "continue" the text before the caret. In front of the
 * first word, where the caret stands in a note that was just opened, "continue" reads the note, too.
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
  // It begins with a whole line, unless there is none.
  const isWhole = end.length === text.length
  return { text: isWhole ? text : end.replace(/^[^\n]*\n+(?=\s*\S)/, ''), isWhole }
}

/** No token is longer than eight characters, so that a whole book needn't be counted. */
const fits = (text: string, size: number) => text.length <= size * 8 && estimateTokens(text) <= size
