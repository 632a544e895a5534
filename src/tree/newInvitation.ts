import { api } from '@/api'
import type { NotebookShareLink } from '@/api/routes/sharing'
import { t } from '@/i18n'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { buildPublicLink } from '@/shell/site/publicOrigin'
import './texts'

/** Milliseconds. Longer than usual, since the toast has a button. */
const toastDuration = 12_000

type Invitation = NotebookShareLink | null

export const inviteLinkOf = ({ token }: NotebookShareLink) => buildPublicLink(`/notebook-share/${token}`)

export async function findInvitation(nodeId: string): Promise<Invitation> {
  const [, folderId] = /^notebook:(.+)/.exec(nodeId) ?? []
  if (!folderId) return null
  return api.getNotebookShareLink(folderId).catch(() => null) // only used for a hint
}

/** A sentence for the confirmation before a member is removed. */
export const describeLinkReplacement = (invitation: Invitation) => (invitation ? t('nodeMembers.linkToo') : '')

/** Offers to copy a new invitation link. The server replaces the link when a member who knows it is removed. */
export function notifyNewInvitation(previous: Invitation, current: Invitation): void {
  if (!previous || !current || previous.token === current.token) return
  const copy = async () => {
    if (await copyTextToClipboard(inviteLinkOf(current))) toast.success(t('nodeMembers.linkCopied'))
    else toast.error(t('nodeMembers.linkNotCopied'))
  }
  toast.info(t('nodeMembers.linkReplaced'), toastDuration, { label: t('nodeMembers.copyLink'), run: () => void copy() })
}
