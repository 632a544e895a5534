/*
 * Draws one account as a list row with avatar, names, role and state badges, note count, last
 * login and four action buttons. It holds no state and sends no requests: each button calls a
 * callback, and the parent opens the dialog or changes the account, then passes in new data.
 */
import { KeyRound, Pencil, Trash2, UserCheck, UserX } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import type { ManagedUser } from '@/api/routes/accounts'
import { formatDayAndTime } from '@/lib/formatDate'
import { Badge } from '@/ui/Badge'
import { IconButton } from '@/ui/IconButton'
import { UserAvatar } from '@/workspace/UserAvatar'
import { userDisplayName } from '@/workspace/userDisplayName'
import './texts'

interface UserEntryProps {
  user: ManagedUser
  /** The administrator's own account, which can't be deleted. */
  isCurrentUser: boolean
  /**
   * The callbacks take no arguments, so the parent has to bind them to this row's account.
   */
  onEdit(): void
  onReset(): void
  onToggleDisabled(): void
  onDelete(): void
}

/**
 * For the administrator's own account, the button that disables is off like the one that deletes,
 * while editing and resetting the password stay possible. A missing note count is shown as 0, a
 * missing last login as a dash, and an empty email is left out together with its separator.
 */
export function UserEntry({ user, isCurrentUser, onEdit, onReset, onToggleDisabled, onDelete }: UserEntryProps) {
  const { t } = useTranslation()
  const { username, email, avatarUrl, role, isDisabled } = user
  // The username also stands on the second line with an @, so accounts with equal display names
  // can be told apart.
  const name = userDisplayName(user)
  // The icon stands for what a click will do, while the badge shows the present state: a disabled
  // account gets the UserCheck icon and the label for enabling, next to a badge that says
  // disabled.
  const StateIcon = isDisabled ? UserCheck : UserX
  return (
    <li className="flex items-center gap-x-3 py-2.5 max-sm:flex-wrap">
      <UserAvatar name={name} avatarUrl={avatarUrl} className="size-8" />
      <div className="min-w-0 flex-1 max-sm:basis-[calc(100%-44px)]">
        <p className="flex flex-wrap items-center gap-x-1.5 gap-y-1">
          <span className="truncate font-medium">{name}</span>
          {isCurrentUser && <span className="text-sm text-tertiary">{t('userManagement.you')}</span>}
          <Badge tone={role === 'admin' ? 'accent' : 'plain'}>
            {t(role === 'admin' ? 'userManagement.roleAdmin' : 'userManagement.roleUser')}
          </Badge>
          <Badge tone={isDisabled ? 'danger' : 'success'}>
            {t(isDisabled ? 'userManagement.statusDisabled' : 'userManagement.statusActive')}
          </Badge>
        </p>
        <p className="truncate text-sm text-tertiary">
          @{username}
          {email && ` · ${email}`}
        </p>
        <p className="flex flex-wrap gap-x-4 text-sm text-tertiary tabular-nums">
          <span>
            {t('userManagement.colNotes')}: {user.noteCount ?? 0}
          </span>
          <span>
            {t('userManagement.colLastLogin')}: {user.lastLoginAt ? formatDayAndTime(user.lastLoginAt) : '—'}
          </span>
        </p>
      </div>
      <div className="flex shrink-0 gap-0.5 max-sm:ml-auto [&_svg]:size-4">
        <IconButton size="md" label={t('userManagement.edit')} onClick={onEdit}>
          <Pencil />
        </IconButton>
        <IconButton size="md" label={t('userManagement.resetPassword')} onClick={onReset}>
          <KeyRound />
        </IconButton>
        <IconButton
          size="md"
          label={t(isDisabled ? 'userManagement.enable' : 'userManagement.disable')}
          disabled={isCurrentUser}
          onClick={onToggleDisabled}
        >
          <StateIcon />
        </IconButton>
        <IconButton size="md" danger label={t('userManagement.delete')} disabled={isCurrentUser} onClick={onDelete}>
          <Trash2 />
        </IconButton>
      </div>
    </li>
  )
}
