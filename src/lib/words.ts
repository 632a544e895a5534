/** Splits at white space, for long lists in the code. */
export const words = (text: string) => text.trim().split(/\s+/)
