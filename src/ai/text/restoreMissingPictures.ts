const picturePattern = /!\[[^\]\n]*\]\((?:<[^>\n]*>|[^()\s]*)(?:\s+"[^"\n]*")?\)|<img\b[^>]*>/gi

/** Adds the images of the original text that the answer omits, above the answer. */
export function restoreMissingPictures(original: string, answer: string): string {
  const getUrl = (markup: string) => /\]\(<?([^)>\s]+)|\bsrc=["']([^"']+)/.exec(markup)?.slice(1).find(Boolean) ?? ''
  const missing = (original.match(picturePattern) ?? []).filter((markup) => !answer.includes(getUrl(markup)))
  return missing.length > 0 ? `${missing.join('\n\n')}\n\n${answer}` : answer
}
