/** Extensions of files that can be dropped on the list to import them as notes. */
export const importableExtensions = ['.md', '.markdown', '.txt', '.docx'] as const
