/*
 * What this folder loads only once it needs it: to open a note whose words wait, which often means that the server is away,
 * and to put words in conflict into a copy right when it is back, over whatever line there is.
 */

export async function preloadOfflineModules(): Promise<void> {
  await Promise.all([
    import('./merging/mergeWithServerNote'),
    import('./merging/mergeWithConvertedNote'),
    import('./shared/unsentSharedText'),
    import('./conflicts/extendConflictCopy'),
  ])
}
