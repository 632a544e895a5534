/* Code that features load on demand, but may need offline. A module of its own, to keep the first load small. */

type ModuleLoader = () => Promise<unknown>

/** Everything needed to open and edit a note, including unsent text. */
const noteModules: readonly ModuleLoader[] = [
  async () => (await import('@/offline/preloadOfflineModules')).preloadOfflineModules(),
  () => import('@/offline/shared'),
  () => import('@/pane/controller/resumeTyping'),
  () => import('@/pane/controller/deliverBufferedTyping'),
  () => import('@/markdown/shell/copiedHtml'),
  () => import('@/markdown/preview/tasks'),
  () => import('@/editor/windowed/WindowedTiptapEditor'),
  () => import('@/share/comments/InlineCommentPanel'),
  () => import('@/tree/TreeNodeMenuHost'),
]

/**
 * Last in the `preloaders` of `screens.tsx`, so it doesn't delay what editing a note needs. Some
 * pages there, such as `./FilesPage`, are preloaded only through this list.
 */
const remainingModules: readonly ModuleLoader[] = [
  () => import('@/pane/tabs/NoteTabsBar'),
  () => import('@/markdown/large/MarkdownEditorBySize'),
  () => import('@/tasks/offline/api'),
  () => import('@/tasks/model/repeat'),
  () => import('@/tasks/detail/TaskDescriptionPreview'),
  async () => (await import('@/tasks/page/planningScreens')).loadPlanningScreens(),
  () => import('@/notes/convertNote'),
  () => import('@/notes/exportNote'),
  () => import('@/workspace/WorkspaceList'),
  () => import('@/auth/LoginPage'),
  () => import('@/tree/TreeMovePanel'),
  () => import('eventsource-parser'),
  () => import('@/api/routes/transfer'),
  () => import('@/api/routes/packageImports'),
  () => import('@/api/routes/admin'),
  () => import('@/share/links/ShareManagementPage'),
  () => import('./AiChatPage'),
  () => import('./FilesPage'),
]

/**
 * Rejects if a module failed, but only after trying all of them.
 */
export const preloadNoteCode = () => loadAll(noteModules)
export const preloadRemainingCode = () => loadAll(remainingModules)

/**
 * Loads one module after the other, so that the preloading doesn't start many requests at once.
 */
async function loadAll(list: readonly ModuleLoader[]): Promise<void> {
  const failures: unknown[] = []
  // A failure is only collected here, so the modules after it are still loaded. If the second of
  // nine fails, the other seven follow.
  for (const load of list) await load().catch((error) => failures.push(error))
  // Reports just the first failure, which is enough for the caller to know that the list is
  // incomplete.
  if (failures.length > 0) throw failures[0]
}
