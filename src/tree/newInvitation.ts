import { api } from '@/api'
import type { NotebookShareLink } from '@/api/routes/sharing'
import { t } from '@/i18n'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { buildPublicLink } from '@/shell/site/publicOrigin'
import './texts'

/** Long enough to find the button. */
const toastTime = 12_000

type Invitation = NotebookShareLink | null

export const inviteLinkOf = ({ token }: NotebookShareLink) => buildPublicLink(`/notebook-share/${token}`)

/** Documents have none. */
export async function findInvitation(nodeId: string): Promise<Invitation> {
  const [, folderId] = /^notebook:(.+)/.exec(nodeId) ?? []
  if (!folderId) return null
  return api.getNotebookShareLink(folderId).catch(() => null) // it is about the others, who can ask for it later
}

/** For the question before somebody is put out. */
export const describeLinkReplacement = (invitation: Invitation) => (invitation ? t('nodeMembers.linkToo') : '')

/** Whoever is put out takes the link along that they know, so the server has made another one for everybody else. */
export function notifyNewInvitation(before: Invitation, now: Invitation): void {
  if (!before || !now || before.token === now.token) return
  const copy = async () => {
    if (await copyTextToClipboard(inviteLinkOf(now))) toast.success(t('nodeMembers.linkCopied'))
    else toast.error(t('nodeMembers.linkNotCopied'))
  }
  toast.info(t('nodeMembers.linkReplaced'), toastTime, { label: t('nodeMembers.copyLink'), run: () => void copy() })
}
