/*
 * What features load only once they need it, which may be when the server is away: the rest of `preloaders`
 * (`screens.tsx`). It stands here so that the start needs to know nothing of it.
 */

type Load = () => Promise<unknown>

/** Any note opens, with the words that wait for it, and can be written in. */
const ofNotes: readonly Load[] = [
  async () => (await import('@/offline/preloadOfflineModules')).preloadOfflineModules(),
  () => import('@/offline/shared'),
  () => import('@/pane/controller/resumeTyping'),
  () => import('@/pane/controller/deliverBufferedTyping'),
  () => import('@/markdown/shell/copiedHtml'),
  () => import('@/markdown/preview/tasks'),
  () => import('@/editor/windowed/WindowedTiptapEditor'),
  () => import('@/tree/TreeNodeMenuHost'),
]

const ofAllElse: readonly Load[] = [
  () => import('@/pane/tabs/NoteTabsBar'),
  () => import('@/markdown/large/MarkdownEditorOfSize'),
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
]

export const preloadNoteCode = () => loadAll(ofNotes)
export const preloadRemainingCode = () => loadAll(ofAllElse)

async function loadAll(list: readonly Load[]): Promise<void> {
  const failures: unknown[] = []
  for (const load of list) await load().catch((error) => failures.push(error))
  if (failures.length > 0) throw failures[0]
}
