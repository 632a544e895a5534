export interface TextCounts {
  chars: number
  charsNoSpace: number
  words: number
}

/** Counts plain text, not Markdown. Every ideograph is a word of its own. */
export function countText(plain: string): TextCounts {
  return {
    chars: plain.length,
    charsNoSpace: plain.replace(/\s+/g, '').length,
    words: plain.match(/[A-Za-z0-9_']+|[\u4e00-\u9fff\u3400-\u4dbf]/g)?.length ?? 0,
  }
}
