/*
 * Estimates the tokens of a text by counting characters and words, and shortens texts to fit a
 * budget. takeLeadingParagraphs chains the steps: it cleans up whitespace, splits paragraphs,
 * joins the first six and cuts the result. Headings and list items come from one shared line
 * filter.
 */
import { sliceText } from '@/lib/sliceText'

export const DEFAULT_CHUNK_TOKENS = 1800

/**
 * Chinese characters weigh 1.1, words 1.3, and characters that aren't Chinese another 1/6 each.
 * "笔记 ab" gives 2.2 + 1.3 + 3/6 = 4 tokens.
 */
export function estimateTokens(text: string): number {
  if (!text) return 0
  const chinese = text.match(/[\u3400-\u4dbf\u4e00-\u9fff]/g)?.length ?? 0
  const words = text.match(/[\w-]+/g)?.length ?? 0
  return Math.ceil((chinese * 11 + words * 13) / 10 + (text.length - chinese) / 6)
}

export function truncateToTokenBudget(text: string, budget: number): string {
  const estimate = estimateTokens(text)
  if (estimate <= budget) return text.trim()
  const ratio = Math.max(0.05, budget / estimate)
  let length = Math.max(200, Math.floor(text.length * ratio))
  let cut = sliceText(text, 0, length)
  // The first cut assumes evenly spread tokens, so a dense beginning may still exceed the budget.
  // Each round drops about 14%. Starting from 200 characters, it stops at 92 at the latest, even
  // if that is over a tiny budget.
  while (length > 100 && estimateTokens(cut) > budget) {
    length = Math.floor(length * 0.86)
    cut = sliceText(text, 0, length)
  }
  return cut.trim()
}

export function normalizeWhitespace(text = ''): string {
  return text
    .replace(/\r\n/g, '\n')
    .replace(/[ \t]+/g, ' ')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

export function splitParagraphs(text: string): string[] {
  return text
    .split(/\n\s*\n/)
    .map((paragraph) => paragraph.trim())
    .filter(Boolean)
}

export function takeLeadingParagraphs(text: string, budget: number): string {
  return truncateToTokenBudget(splitParagraphs(normalizeWhitespace(text)).slice(0, 6).join('\n\n'), budget)
}

export const extractMarkdownHeadings = (text: string, max = 12) => textAfterMarker(text.split('\n'), /^#{1,4}\s+/, max)

export function extractMarkdownListItems(text: string, max = 10): string[] {
  const lines = text.split('\n').map((line) => line.trim())
  return textAfterMarker(lines, /^(?:[-*+]|\d+[.)、])\s+/, max)
}

function textAfterMarker(lines: readonly string[], marker: RegExp, max: number): string[] {
  return lines
    .filter((line) => marker.test(line))
    .map((line) => line.replace(marker, '').trim())
    .filter(Boolean)
    .slice(0, max)
}
