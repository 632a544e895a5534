/** Takes away blanks at both ends, not the wide spaces that indent Chinese text. */
export const trimBlanks = (text: string) => text.replace(/^[ \t\n]+|(?<![ \t\n])[ \t\n]+$/g, '')
