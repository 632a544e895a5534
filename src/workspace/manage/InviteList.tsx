import clsx from 'clsx'
import { Copy, KeyRound, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { api } from '@/api'
import type { WorkspaceInvite } from '@/api/routes/accounts'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { formatDayAndTime } from '@/lib/formatDate'
import { parseServerDate } from '@/lib/serverTime'
import { copyTextToClipboard } from '@/platform/clipboard'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { failureText } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { CreateInviteDialog } from './CreateInviteDialog'
import { texts, WORKSPACE_ROLE_LABELS } from './texts'

interface InviteListProps {
  workspaceId: string
  invites: readonly WorkspaceInvite[] | null
  onChanged(): void
  onRetry(): void
}

export function InviteList({ workspaceId, invites, onChanged, onRetry }: InviteListProps) {
  const { text } = useInlineTexts(texts)
  const [isCreating, setIsCreating] = useState(false)

  const revoke = async (invite: WorkspaceInvite) => {
    const question = { title: text('revokeQuestion'), confirmText: text('revoke'), danger: true }
    if (!(await showConfirmDialog(question))) return
    try {
      await api.deleteWorkspaceInvite(workspaceId, invite.id)
      toast.success(text('revoked'))
      onChanged()
    } catch (failure) {
      toast.error(failureText(failure, text('revokeFailed')))
    }
  }

  if (!invites) {
    return <EmptyState failed title={text('loadFailed')} action={<Button onClick={onRetry}>{text('retry')}</Button>} />
  }
  return (
    <>
      <Button variant="outline" icon={<Plus />} onClick={() => setIsCreating(true)}>
        {text('createInvite')}
      </Button>
      {invites.length === 0 ? (
        <EmptyState icon={<KeyRound />} title={text('noInvites')} />
      ) : (
        <ul className="mt-2 divide-y divide-line">
          {invites.map((invite) => (
            <WorkspaceInviteRow key={invite.id} invite={invite} onDelete={() => revoke(invite)} />
          ))}
        </ul>
      )}
      {isCreating && (
        <CreateInviteDialog
          workspaceId={workspaceId}
          onClose={() => setIsCreating(false)}
          onCreated={() => {
            setIsCreating(false)
            onChanged()
          }}
        />
      )}
    </>
  )
}

function WorkspaceInviteRow({ invite, onDelete }: { invite: WorkspaceInvite; onDelete(): void }) {
  const { text } = useInlineTexts(texts)
  const { text: roleLabel } = useInlineTexts(WORKSPACE_ROLE_LABELS)
  const end = parseServerDate(invite.expiresAt)
  const isExpired = end !== null && end !== undefined && end.getTime() < Date.now()
  const isUsedUp = Boolean(invite.maxUses) && invite.useCount >= (invite.maxUses ?? 0)
  const states = [isExpired && text('expired'), isUsedUp && text('usedUp')].filter(Boolean)

  const copy = async () => {
    if (await copyTextToClipboard(invite.code)) toast.success(text('copied'))
    else toast.error(text('copyFailed'))
  }
  return (
    <li className="flex items-center gap-2 py-2.5">
      <div className={clsx('min-w-0 flex-1', states.length > 0 && 'opacity-60')}>
        <button
          type="button"
          title={text('clickToCopy')}
          className="select-text rounded-button font-mono font-semibold text-md tracking-wider hover:text-accent-strong"
          onClick={copy}
        >
          {invite.code}
        </button>
        <p className="text-secondary text-sm">
          {text('role')}: {roleLabel(invite.role)} · {text('uses')} {invite.useCount}/{invite.maxUses || '∞'}
        </p>
        <p className="text-sm text-tertiary">
          {end ? text('validUntil') + formatDayAndTime(end) : text('forever')}
          {states.length > 0 && <span className="ml-2 text-danger">{states.join(' · ')}</span>}
        </p>
      </div>
      <IconButton label={text('copy')} onClick={copy}>
        <Copy />
      </IconButton>
      <IconButton danger label={text('revoke')} onClick={onDelete}>
        <Trash2 />
      </IconButton>
    </li>
  )
}
