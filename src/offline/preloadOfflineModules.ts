/*
 * Preloads the lazy modules of this folder. They are needed when the server can't be reached (to open a note with
 * unsent text), or when the connection may still be slow (to create conflict copies).
 */

export async function preloadOfflineModules(): Promise<void> {
  await Promise.all([
    import('./merging/mergeWithServerNote'),
    import('./merging/mergeWithConvertedNote'),
    import('./shared/unsentSharedText'),
    import('./conflicts/extendConflictCopy'),
  ])
}
