/** Whether an ordered list of this `type` has letters or Roman numerals, which Markdown doesn't support. */
export const isLetteredListType = (type: unknown) => /^[ai]$/i.test(String(type ?? ''))
