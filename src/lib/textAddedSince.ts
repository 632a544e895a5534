/**
 * What was typed after `sent`, without the blanks in between. A text that doesn't go on after a blank or a new line is
 * another text, and comes back whole: "Yesterday" doesn't continue "Yes".
 */
export function textAddedSince(sent: string, text: string): string {
  const now = text.trimStart()
  const added = now.startsWith(sent) ? now.slice(sent.length) : text
  return /^\S/.test(added) ? text : added.trimStart()
}
