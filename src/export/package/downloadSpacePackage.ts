import { api } from '@/api'
import { personalWorkspace } from '@/api/session'
import { saveBlob, saveBlobLocally } from '@/files/download'
import { t } from '@/i18n'
import { sendWaitingNotes } from '@/offline'
import { isNativeApp } from '@/platform/nativeApp'
import { toast } from '@/shell/feedback'
import { describeMissingFile } from '../archiveMetadata'
import { packageExportQuestions } from './packageExportQuestions'

/**
 * Downloads the package of a space: "personal" or the id of a workspace. `mayManage`: the user may include members and
 * permissions, and is asked about it. Throws the server's message, for example if a folder is locked.
 */
export async function downloadSpacePackage(workspaceId: string, { mayManage = false } = {}): Promise<void> {
  const unsentIds = await sendWaitingNotes()
  const { blob, filename, missing } = await fetchPackage(workspaceId || personalWorkspace, mayManage)
  // Phones can only save files by a URL of the server, which `saveBlob` provides.
  if (isNativeApp()) await saveBlob(blob, filename)
  else void saveBlobLocally(blob, filename)
  if (missing) {
    const { failed, failures } = missing
    const summary = t('spacePackage.filesLost', { failed })
    toast.warning(
      [summary, ...failures.map(describeMissingFile), ...(failed > failures.length ? ['…'] : [])].join('\n'),
      0,
    )
  }
  if (unsentIds.size > 0) toast.warning(t('spacePackage.wordsWaiting', { size: unsentIds.size }))
}

async function fetchPackage(workspaceId: string, mayManage: boolean) {
  if (workspaceId !== personalWorkspace) {
    const includePermissions = mayManage && (await packageExportQuestions.ask({ workspaceId }))
    return api.fetchSpacePackage({ workspaceId, includePermissions })
  }
  try {
    return await api.fetchSpacePackage({ workspaceId })
  } catch {
    // Older servers only have this route. After other errors, it fails with the same message.
    return api.downloadSornaPackage({ workspaceId })
  }
}
