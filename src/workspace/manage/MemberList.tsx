/*
 * Lists the members and lets managers change roles or remove people. A role change is shown first
 * through showRole and then saved, while a removal waits for the user's answer and for the server.
 * The parent owns the list, so both rely on onChanged to bring it up to date: a role change calls
 * it after a failure too, a removal after a success alone. The owner's row has a plain badge, so
 * ownership can be neither given nor taken here.
 */
import { UserMinus } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { WorkspaceMember, WorkspaceRole } from '@/api/routes/accounts'
import { messageOf } from '@/lib/errors'
import { formatDay } from '@/lib/formatDate'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { IconButton } from '@/ui/IconButton'
import { Select } from '@/ui/Select'
import { describeRevokedInvitations } from '../knownInvitations'
import { assignableRoles } from '../roles'
import { RoleBadge } from './RoleBadge'
import './texts'

interface MemberListProps {
  workspaceId: string
  members: readonly WorkspaceMember[]
  isManager: boolean
  /**
   * Changes the role in the parent's copy of the data, which makes the select show it.
   */
  showRole(userId: string, role: WorkspaceRole): void
  onChanged(): void
}

export function MemberList({ workspaceId, members, isManager, showRole, onChanged }: MemberListProps) {
  const { t } = useTranslation()
  // previousRole is the role the row was rendered with. It goes to the server beside the new one
  // and is put back on failure: editor changed to viewer shows viewer at once, and editor again if
  // the save fails.
  const changeRole = async ({ userId, role: previousRole }: WorkspaceMember, role: WorkspaceRole) => {
    // Shown at once, so that another change starts from the user's own choice.
    showRole(userId, role)
    try {
      await api.updateWorkspaceMember(workspaceId, userId, role, previousRole)
      toast.success(t('workspaceManage.roleChanged'))
    } catch (error) {
      showRole(userId, previousRole)
      toast.error(messageOf(error, t('workspaceManage.roleFailed')))
    }
    // Also after a failure, since another user may have changed the role.
    onChanged()
  }

  const remove = async ({ userId, username }: WorkspaceMember) => {
    // The lookup of the invitations is inside the try as well: if it fails, no question appears,
    // nobody is removed and the user sees the removal error.
    try {
      // The user should know which links and codes end before answering, so they are fetched ahead
      // of the question.
      const question = {
        title: t('workspaceManage.removeMemberTitle', { username }),
        description: describeRevokedInvitations(await api.getKnownInvitations(workspaceId, userId)),
        confirmText: t('workspaceManage.remove'),
        danger: true,
      }
      // Declining leaves the member as is and needs no reload.
      if (!(await showConfirmDialog(question))) return
      await api.removeWorkspaceMember(workspaceId, userId)
      toast.success(t('workspaceManage.removed'))
      // The row goes away with the reload, as nothing hides it before.
      onChanged()
    } catch (error) {
      toast.error(messageOf(error, t('workspaceManage.removeFailed')))
    }
  }
  // The initials come from spreading the name, which splits by code point and so keeps an emoji's
  // surrogate pair whole: 'maria' gives 'MA'. The select offers assignableRoles, which has no
  // owner, so the owner's row must not get one.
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
            <p className="break-words text-sm text-tertiary md:truncate">
              {member.email || t('workspaceManage.noEmail')} · {t('workspaceManage.joined')}
              {formatDay(member.joinedAt) || '—'}
            </p>
          </div>
          {isManager && member.role !== 'owner' ? (
            <>
              <Select
                aria-label={t('workspaceManage.changeRole', { username: member.username })}
                value={member.role}
                options={assignableRoles.map((role) => ({
                  value: role as WorkspaceRole,
                  label: <RoleBadge role={role} />,
                }))}
                onValueChange={(role) => void changeRole(member, role)}
                className="w-32 shrink-0"
              />
              <IconButton danger label={t('workspaceManage.removeMember')} onClick={() => void remove(member)}>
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
