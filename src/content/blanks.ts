/** Takes away blanks at both ends, not the wide spaces that indent Chinese text. */
export function trimBlanks(text: string): string {
  return text.replace(/^[ \t\n]+|(?<![ \t\n])[ \t\n]+$/g, '')
}
