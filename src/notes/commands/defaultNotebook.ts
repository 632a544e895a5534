import { api } from '@/api'
import { isWritableNote, type Notebook } from '@/api/records'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { isServerOffline } from '@/lib/serverOffline'
import { isServerSilent } from '@/offline'
import { toast } from '@/shell/feedback'
import { mayWriteInSpace, refusalText } from '@/workspace/workspaces'
import { findDefaultNotebook, warnOfNoPlace } from '../lockedNotebooks'
import { spaceNotebookId } from '../notebookPaths'
import { notifyKnowledgeTreeChanged } from '../refreshSpace'
import type { NoteContext } from './context'

/** The notebook being created, so that pressing twice doesn't create two. */
let making: { workspaceId: string; made: Promise<Notebook> } | null = null

/**
 * The folder of a note for which none was chosen: the current folder, or the first one. A space that has none yet
 * gets one together with its first note. Returns `null` when there is no possible folder and the user was notified.
 */
export async function resolveDefaultNotebook({
  app,
  getState,
}: Pick<NoteContext, 'app' | 'getState'>): Promise<string | null> {
  const atHand = () => findDefaultNotebook(getState())?.id
  const known = atHand()
  if (known) return known
  // Right after the start, the folders are still loading.
  const workspaceId = getCurrentWorkspace()
  const coming = app.refreshNotebooks()
  const isSilent = await isServerSilent(coming)
  if (isSilent && getCurrentWorkspace() === workspaceId && mayWriteInSpace()) return atHand() ?? spaceNotebookId()
  const areKnown = await coming
  if (getCurrentWorkspace() !== workspaceId) return null
  const loaded = atHand()
  if (loaded) return loaded
  // This device may know no folders although the server has some, so it doesn't create a first one.
  if (isServerOffline.get() && mayWriteInSpace()) return spaceNotebookId()
  if (!areKnown || !mayWriteInSpace() || getState().notebooks.some(isWritableNote)) {
    warnOfNoPlace()
    return null
  }
  if (making?.workspaceId !== workspaceId) {
    const isPersonal = workspaceId === personalWorkspace
    making = {
      workspaceId,
      made: api.createNotebook({ name: t(isPersonal ? 'notes.firstNotebook' : 'notes.firstOfTeam'), icon: '📒' }),
    }
  }
  try {
    const notebook = await making!.made
    if (getCurrentWorkspace() !== workspaceId) return null
    app.addNotebook(notebook)
    notifyKnowledgeTreeChanged('folder-created')
    return notebook.id
  } catch (error) {
    toast.error(refusalText(error, t('noteList.createFailed')))
    return null
  } finally {
    making = null
  }
}
