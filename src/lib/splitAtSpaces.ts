/** Splits at white space, for long lists in the code. */
export const splitAtSpaces = (text: string) => text.trim().split(/\s+/)
