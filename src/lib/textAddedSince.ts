/** What somebody has gone on to write in a field since `sent`, without blanks around it, left from there. */
export function textAddedSince(sent: string, text: string): string {
  const now = text.trimStart()
  return now.startsWith(sent) ? now.slice(sent.length).trimStart() : text
}
