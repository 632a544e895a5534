/** Endings of the files that become notes when they are dropped on the list. `importFiles.ts` knows how. */
export const importableExtensions = ['.md', '.markdown', '.txt', '.docx'] as const
