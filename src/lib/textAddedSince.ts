/**
 * The text typed after `sent`, without the space between them. Returns the whole text unless it continues `sent` after
 * a space or line break: "Yesterday" doesn't continue "Yes". With `isFinished`, all that follows was typed afterwards.
 */
export function textAddedSince(sent: string, text: string, isFinished = false): string {
  const trimmed = text.trimStart()
  const added = trimmed.startsWith(sent) ? trimmed.slice(sent.length) : text
  return !isFinished && /^\S/.test(added) ? text : added.trimStart()
}
