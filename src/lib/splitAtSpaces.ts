/** Splits at white space, for long lists in the code. */
export const toWords = (text: string) => text.trim().split(/\s+/)
