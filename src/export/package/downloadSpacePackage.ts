import { api } from '@/api'
import { personalWorkspace } from '@/api/session'
import { saveBlob, saveBlobLocally } from '@/files/download'
import { t } from '@/i18n'
import { sendWaitingNotes } from '@/offline'
import { isNativeApp } from '@/platform/nativeApp'
import { toast } from '@/shell/feedback'
import { describeMissingFile } from '../archiveForm'
import { packageExportQuestions } from './packageExportQuestions'

/**
 * Asks what belongs in the package of a space ("personal" or a team's id), fetches it and saves it. Only those who manage a
 * team may take its members along. Fails with the words of the server, such as the name of a folder that is locked.
 */
export async function downloadSpacePackage(workspaceId: string, { mayManage = false } = {}): Promise<void> {
  const waiting = await sendWaitingNotes()
  const { blob, filename, missing } = await fetchPackage(workspaceId || personalWorkspace, mayManage)
  // It came from the server, and only the phone's shell needs an address there to save it.
  if (isNativeApp()) await saveBlob(blob, filename)
  else void saveBlobLocally(blob, filename)
  if (missing) {
    const { failed, failures } = missing
    const said = t('spacePackage.filesLost', { failed })
    toast.warning(
      [said, ...failures.map(describeMissingFile), ...(failed > failures.length ? ['…'] : [])].join('\n'),
      0,
    )
  }
  if (waiting.size > 0) toast.warning(t('spacePackage.wordsWaiting', { size: waiting.size }))
}

async function fetchPackage(workspaceId: string, mayManage: boolean) {
  if (workspaceId !== personalWorkspace) {
    const includePermissions = mayManage && (await packageExportQuestions.ask({ workspaceId }))
    return api.fetchSpacePackage({ workspaceId, includePermissions })
  }
  try {
    return await api.fetchSpacePackage({ workspaceId })
  } catch {
    // Older servers know only this way. Whatever else was wrong, it says so as well.
    return api.downloadSornaPackage({ workspaceId })
  }
}
