const picture = /!\[[^\]\n]*\]\((?:<[^>\n]*>|[^()\s]*)(?:\s+"[^"\n]*")?\)|<img\b[^>]*>/gi

/** A model writes words. Pictures of the text that it was asked about stand above its answer where it has left them out. */
export function withPicturesOf(asked: string, answer: string): string {
  const addressOf = (markup: string) => /\]\(<?([^)>\s]+)|\bsrc=["']([^"']+)/.exec(markup)?.slice(1).find(Boolean) ?? ''
  const lost = (asked.match(picture) ?? []).filter((markup) => !answer.includes(addressOf(markup)))
  return lost.length > 0 ? `${lost.join('\n\n')}\n\n${answer}` : answer
}
