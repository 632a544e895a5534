const picture = /!\[[^\]\n]*\]\((?:<[^>\n]*>|[^()\s]*)(?:\s+"[^"\n]*")?\)|<img\b[^>]*>/gi

/** Adds the images of the original text that the answer omits, above the answer. */
export function withPicturesOf(asked: string, answer: string): string {
  const addressOf = (markup: string) => /\]\(<?([^)>\s]+)|\bsrc=["']([^"']+)/.exec(markup)?.slice(1).find(Boolean) ?? ''
  const lost = (asked.match(picture) ?? []).filter((markup) => !answer.includes(addressOf(markup)))
  return lost.length > 0 ? `${lost.join('\n\n')}\n\n${answer}` : answer
}
