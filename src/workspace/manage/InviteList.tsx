/*
 * Lists the invite codes of a workspace and lets the user copy, revoke or create them. The list
 * belongs to the parent: after a code is created or revoked, onChanged asks for a fresh one, and
 * nothing is added or removed here beforehand. Expired and used-up codes stay in the list, dimmed
 * and marked, and can still be copied and revoked.
 */
import clsx from 'clsx'
import { Copy, KeyRound, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { WorkspaceInvite } from '@/api/routes/accounts'
import { messageOf } from '@/lib/errors'
import { formatDayAndTime } from '@/lib/formatDate'
import { parseServerDate } from '@/lib/serverTime'
import { copyTextToClipboard } from '@/platform/clipboard'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { CreateInviteDialog } from './CreateInviteDialog'
import './texts'

interface InviteListProps {
  workspaceId: string
  /**
   * Null means that the codes are not available, an empty array that there are none. Each has its
   * own empty state.
   */
  invites: readonly WorkspaceInvite[] | null
  onChanged(): void
  onRetry(): void
}

export function InviteList({ workspaceId, invites, onChanged, onRetry }: InviteListProps) {
  const { t } = useTranslation()
  // The dialog is mounted only while this is true, so each opening starts with the default values
  // and a new start time for the expiry.
  const [isCreating, setCreating] = useState(false)

  // Asks first, then deletes, then has the parent reload. The row stays until new data replace the
  // list.
  const revoke = async (invite: WorkspaceInvite) => {
    const question = {
      title: t('workspaceManage.revokeQuestion'),
      confirmText: t('workspaceManage.revoke'),
      danger: true,
    }
    // A declined question ends here, before a request is sent.
    if (!(await showConfirmDialog(question))) return
    try {
      await api.deleteWorkspaceInvite(workspaceId, invite.id)
      toast.success(t('workspaceManage.revoked'))
      // Not reached after a failure, which leaves the list as it was.
      onChanged()
    } catch (error) {
      toast.error(messageOf(error, t('workspaceManage.revokeFailed')))
    }
  }

  // The create button is left out here too, so the user has to load the codes first.
  if (!invites) {
    return (
      <EmptyState
        failed
        title={t('workspaceManage.loadFailed')}
        action={<Button onClick={onRetry}>{t('workspaceManage.retry')}</Button>}
      />
    )
  }
  return (
    <>
      <Button variant="outline" icon={<Plus />} onClick={() => setCreating(true)}>
        {t('workspaceManage.createInvite')}
      </Button>
      {invites.length === 0 ? (
        <EmptyState icon={<KeyRound />} title={t('workspaceManage.noInvites')} />
      ) : (
        <ul className="mt-2 divide-y divide-line">
          {invites.map((invite) => (
            <WorkspaceInviteRow key={invite.id} invite={invite} onDelete={() => void revoke(invite)} />
          ))}
        </ul>
      )}
      {isCreating && (
        <CreateInviteDialog
          workspaceId={workspaceId}
          onClose={() => setCreating(false)}
          onCreated={() => {
            // CreateInviteDialog leaves closing to its caller, so it is closed here before the
            // reload starts.
            setCreating(false)
            onChanged()
          }}
        />
      )}
    </>
  )
}

function WorkspaceInviteRow({ invite, onDelete }: { invite: WorkspaceInvite; onDelete(): void }) {
  const { t } = useTranslation()
  // Without a date the code counts as not expired and the row says that it is valid for ever.
  const expiry = parseServerDate(invite.expiresAt)
  // Compared while rendering, so a code that runs out with the list open is marked at the next
  // render.
  const isExpired = expiry !== null && expiry !== undefined && expiry.getTime() < Date.now()
  // Without a limit, or with a limit of 0, a code cannot be used up and the row shows '∞'. With a
  // limit of 10, 9 uses leave it unmarked and 10 mark it.
  const isUsedUp = !!invite.maxUses && invite.useCount >= (invite.maxUses ?? 0)
  // filter drops the false entries, so a code has no mark, one or both. A mark also dims the row's
  // text.
  const states = [isExpired && t('workspaceManage.expired'), isUsedUp && t('workspaceManage.usedUp')].filter(Boolean)

  // Serves both the code itself and the copy button. If copying fails, the message asks the user
  // to copy by hand, which select-text on the code makes possible.
  const copy = async () => {
    if (await copyTextToClipboard(invite.code)) toast.success(t('workspaceManage.copied'))
    else toast.error(t('workspaceManage.copyFailed'))
  }
  return (
    <li className="flex items-center gap-2 py-2.5">
      <div className={clsx('min-w-0 flex-1', states.length > 0 && 'opacity-60')}>
        <button
          type="button"
          title={t('workspaceManage.clickToCopy')}
          onClick={copy}
          className="select-text rounded-button font-mono font-semibold text-md tracking-wider hover:text-accent-strong"
        >
          {invite.code}
        </button>
        <p className="text-secondary text-sm">
          {t('workspaceManage.role')}: {t(`workspaceRoles.${invite.role}`)} · {t('workspaceManage.uses')}{' '}
          {invite.useCount}/{invite.maxUses || '∞'}
        </p>
        <p className="text-sm text-tertiary">
          {expiry ? t('workspaceManage.validUntil', { time: formatDayAndTime(expiry) }) : t('workspaceManage.forever')}
          {states.length > 0 && <span className="ml-2 text-danger">{states.join(' · ')}</span>}
        </p>
      </div>
      <IconButton label={t('common.copy')} onClick={copy}>
        <Copy />
      </IconButton>
      <IconButton danger label={t('workspaceManage.revoke')} onClick={onDelete}>
        <Trash2 />
      </IconButton>
    </li>
  )
}
