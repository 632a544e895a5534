/** The text that was typed after `sent`, if the field still begins with it; otherwise the whole text. */
export function textAddedSince(sent: string, text: string): string {
  const now = text.trimStart()
  return now.startsWith(sent) ? now.slice(sent.length).trimStart() : text
}
