/** Whether a list of this `type` counts a, b, c or i, ii, iii. Markdown knows 1, 2, 3 alone. */
export const isLetteredListType = (type: unknown) => /^[ai]$/i.test(String(type ?? ''))
