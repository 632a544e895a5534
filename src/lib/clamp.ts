/** The value, or the bound that it lies beyond. Where there is no room between them, the lower one holds. */
export const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most))
