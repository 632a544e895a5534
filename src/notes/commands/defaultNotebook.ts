import { api } from '@/api'
import { isWritableNote, type Notebook } from '@/api/records'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { isServerOffline } from '@/lib/serverOffline'
import { wait } from '@/lib/wait'
import { isServerSlow } from '@/offline'
import { toast } from '@/shell/feedback'
import { mayWriteInSpace, refusalText } from '@/workspace/workspaces'
import { findDefaultNotebook, warnNoNotebook } from '../lockedNotebooks'
import { spaceNotebookId } from '../notebookPaths'
import { notifyKnowledgeTreeChanged } from '../refreshSpace'
import type { NoteContext } from './context'

/** Milliseconds. */
const deviceReadTimeout = 500
/** The notebook being created, so that pressing twice doesn't create two. */
let pendingCreation: { workspaceId: string; promise: Promise<Notebook> } | null = null

/**
 * The folder of a note for which none was chosen: the current folder, or the first one. A space that has none yet
 * gets one together with its first note. Returns `null` when there is no possible folder and the user was notified.
 */
export async function resolveDefaultNotebook({
  app,
  getState,
}: Pick<NoteContext, 'app' | 'getState'>): Promise<string | null> {
  const findLoadedId = () => findDefaultNotebook(getState())?.id
  const known = findLoadedId()
  if (known) return known
  // Right after the start, the folders are still loading.
  const workspaceId = getCurrentWorkspace()
  const refreshing = app.refreshNotebooks()
  const isSlow = await isServerSlow(refreshing)
  // Those stored on this device are read only now.
  if (isSlow) await Promise.race([refreshing, wait(deviceReadTimeout)])
  if (isSlow && getCurrentWorkspace() === workspaceId && mayWriteInSpace()) return findLoadedId() ?? spaceNotebookId()
  const areLoaded = await refreshing
  if (getCurrentWorkspace() !== workspaceId) return null
  const loaded = findLoadedId()
  if (loaded) return loaded
  // This device may know no folders although the server has some, so it doesn't create a first one.
  if (isServerOffline.get() && mayWriteInSpace()) return spaceNotebookId()
  if (!areLoaded || !mayWriteInSpace() || getState().notebooks.some(isWritableNote)) {
    warnNoNotebook()
    return null
  }
  if (pendingCreation?.workspaceId !== workspaceId) {
    const isPersonal = workspaceId === personalWorkspace
    pendingCreation = {
      workspaceId,
      promise: api.createNotebook({ name: t(isPersonal ? 'notes.firstNotebook' : 'notes.firstOfTeam'), icon: '📒' }),
    }
  }
  try {
    const notebook = await pendingCreation!.promise
    if (getCurrentWorkspace() !== workspaceId) return null
    app.addNotebook(notebook)
    notifyKnowledgeTreeChanged('folder-created')
    return notebook.id
  } catch (error) {
    toast.error(refusalText(error, t('noteList.createFailed')))
    return null
  } finally {
    pendingCreation = null
  }
}
