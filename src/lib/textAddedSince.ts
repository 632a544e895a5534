/**
 * The text typed after `sent`, without the space between them. Returns the whole text unless it continues `sent` after
 * a space or line break: "Yesterday" doesn't continue "Yes".
 */
export function textAddedSince(sent: string, text: string): string {
  const trimmed = text.trimStart()
  const added = trimmed.startsWith(sent) ? trimmed.slice(sent.length) : text
  return /^\S/.test(added) ? text : added.trimStart()
}
