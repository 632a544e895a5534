/** A long list, written as a text. */
export const words = (text: string) => text.trim().split(/\s+/)
