/** Trims spaces, tabs and line breaks. Keeps ideographic spaces, which indent Chinese text. */
export const trimBlanks = (text: string) => text.replace(/^[ \t\n]+|(?<![ \t\n])[ \t\n]+$/g, '')
