import { UserMinus } from 'lucide-react'
import { api } from '@/api'
import type { WorkspaceMember, WorkspaceRole } from '@/api/routes/accounts'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { formatDay } from '@/lib/formatDate'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { failureText } from '@/shell/feedback/useSending'
import { IconButton } from '@/ui/IconButton'
import { Select } from '@/ui/Select'
import { givenRoles } from '../roles'
import { RoleBadge } from './RoleBadge'
import { texts, WORKSPACE_ROLE_LABELS } from './texts'

interface MemberListProps {
  workspaceId: string
  members: readonly WorkspaceMember[]
  isManager: boolean
  onChanged(): void
}

export function MemberList({ workspaceId, members, isManager, onChanged }: MemberListProps) {
  const { text, isChinese } = useInlineTexts(texts)
  const { text: roleLabel } = useInlineTexts(WORKSPACE_ROLE_LABELS)

  const changeRole = async (userId: string, role: WorkspaceRole) => {
    try {
      await api.updateWorkspaceMember(workspaceId, userId, role)
      toast.success(text('roleChanged'))
      onChanged()
    } catch (failure) {
      toast.error(failureText(failure, text('roleFailed')))
    }
  }

  const remove = async ({ userId, username }: WorkspaceMember) => {
    const title = isChinese ? `确定要移除成员「${username}」吗？` : `Remove the member "${username}"?`
    if (!(await showConfirmDialog({ title, confirmText: text('remove'), danger: true }))) return
    try {
      await api.removeWorkspaceMember(workspaceId, userId)
      toast.success(text('removed'))
      onChanged()
    } catch (failure) {
      toast.error(failureText(failure, text('removeFailed')))
    }
  }

  return (
    <ul className="divide-y divide-line">
      {members.map((member) => (
        <li key={member.userId} className="flex items-center gap-3 py-2.5">
          <span
            aria-hidden
            className="grid size-8 shrink-0 place-items-center rounded-full bg-accent-muted font-semibold text-accent-strong text-xs"
          >
            {[...member.username].slice(0, 2).join('').toUpperCase()}
          </span>
          <div className="min-w-0 flex-1">
            <p className="truncate font-medium">{member.username}</p>
            <p className="truncate text-sm text-tertiary">
              {member.email || text('noEmail')} · {text('joined')}
              {formatDay(member.joinedAt) || '—'}
            </p>
          </div>
          {isManager && member.role !== 'owner' ? (
            <>
              <Select
                aria-label={text('changeRole') + member.username}
                value={member.role}
                onValueChange={(role) => changeRole(member.userId, role)}
                options={givenRoles.map((role) => ({ value: role as WorkspaceRole, label: roleLabel(role) }))}
                className="w-32 shrink-0"
              />
              <IconButton danger label={text('removeMember')} onClick={() => remove(member)}>
                <UserMinus />
              </IconButton>
            </>
          ) : (
            <RoleBadge role={member.role} />
          )}
        </li>
      ))}
    </ul>
  )
}
