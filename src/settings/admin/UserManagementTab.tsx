/*
 * Lets an administrator filter, create, edit, disable and delete accounts and reset their
 * passwords. Filters go to useUsers, which fetches the matching list; the rows' callbacks either
 * open a dialog or toggle the disabled state directly. Actions that need the administrator's
 * password share one withTabSudo, so a token obtained for one can serve the next. After a change
 * the list is fetched again instead of being patched here.
 */
import { Users } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { ManagedUser } from '@/api/routes/accounts'
import { messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { SearchField } from '@/ui/SearchField'
import { Select } from '@/ui/Select'
import { describeRevokedInvitations } from '@/workspace/knownInvitations'
import { AdminHeader, AdminList } from './AdminList'
import { CreateUserDialog } from './CreateUserDialog'
import { DeleteUserDialog } from './DeleteUserDialog'
import { EditUserDialog } from './EditUserDialog'
import { RegistrationSwitch } from './RegistrationSwitch'
import { ResetPasswordDialog } from './ResetPasswordDialog'
import { UserEntry } from './UserEntry'
import { emptyUser } from './userForms'
import { useTabSudo } from './useTabSudo'
import { type UserFilters, useUsers } from './useUsers'
import './texts'

/**
 * Only the creation dialog has no account. Checking `kind` first is what lets the markup read
 * `dialog.user` without a further test.
 */
type OpenDialog = { kind: 'create' } | { kind: 'edit' | 'reset' | 'delete'; user: ManagedUser }

export function UserManagementTab({ currentUserId }: { currentUserId: string }) {
  const { t } = useTranslation()
  // 'all' stands for no restriction. Every change makes a new object from the current one, so the
  // other two filters keep their values.
  const [filters, setFilters] = useState<UserFilters>({ q: '', role: 'all', status: 'all' })
  const { users, isLoading, load } = useUsers(filters)
  // The prompt has to be rendered somewhere in this tab: without it, an action that waits for a
  // token would never go on.
  const [withTabSudo, sudoPrompt] = useTabSudo()
  // One value for all kinds keeps at most one of these dialogs open. It holds the account as it
  // was listed at the click, so a reload in the background doesn't alter an open dialog's account.
  const [dialog, setDialog] = useState<OpenDialog | null>(null)
  /** Kept when the dialog is closed, and cleared once the user was created. */
  const [newUser, setNewUser] = useState(emptyUser)

  const close = () => setDialog(null)
  // Fetching again also applies the filters to the changed account: one whose role was changed to
  // admin drops out of a list filtered by 'user'.
  const closeAndReload = () => {
    close()
    void load()
  }

  /** Asks for confirmation if invitations of the user would end, too. */
  const confirmRevokedInvitations = async ({ id, username }: ManagedUser): Promise<boolean> => {
    // A failed summary request rejects and ends in the catch block of toggleDisabled, so an
    // account isn't disabled without this check. An empty description means there is nothing to
    // confirm and gives true without a dialog.
    const description = describeRevokedInvitations(await api.adminGetUserDataSummary(id))
    const title = t('userManagement.disableTitle', { name: username })
    return (
      !description || showConfirmDialog({ title, description, confirmText: t('userManagement.disable'), danger: true })
    )
  }

  const toggleDisabled = async (user: ManagedUser) => {
    // The value to be saved, not the present one: an active account (false) gives true here.
    // Enabling gives false and so skips the summary request and the confirmation.
    const isDisabled = !user.isDisabled
    try {
      // Confirmation comes before the password prompt, so declining it ends the action without
      // asking for a password or sending an update.
      if (isDisabled && !(await confirmRevokedInvitations(user))) return
      const saved = await withTabSudo((token) => api.adminUpdateUser(user.id, { isDisabled }, 'one value', token))
      // Nothing was saved, so there is neither a toast nor a reload.
      if (saved === 'cancelled') return
      toast.success(t(isDisabled ? 'userManagement.disabled' : 'userManagement.enabled'))
      void load()
    } catch (error) {
      toast.error(messageOf(error, t('userManagement.updateFailed')))
    }
  }
  return (
    <>
      <AdminHeader
        icon={<Users />}
        title={t('userManagement.title')}
        description={t('userManagement.description')}
        totalText={users && t('userManagement.total', { count: users.length })}
      >
        <Button onClick={() => setDialog({ kind: 'create' })}>{t('userManagement.createUser')}</Button>
      </AdminHeader>
      <RegistrationSwitch />
      <div className="my-4 flex flex-wrap gap-2">
        <SearchField
          value={filters.q}
          onChange={(q) => setFilters({ ...filters, q })}
          label={t('userManagement.searchPlaceholder')}
          className="w-full sm:w-auto sm:flex-1"
        />
        <Select
          aria-label={t('userManagement.fieldRole')}
          value={filters.role}
          options={[
            { value: 'all', label: t('userManagement.filterRoleAll') },
            { value: 'admin', label: t('userManagement.roleAdmin') },
            { value: 'user', label: t('userManagement.roleUser') },
          ]}
          onValueChange={(role) => setFilters({ ...filters, role })}
          className="flex-1 sm:max-w-32"
        />
        <Select
          aria-label={t('userManagement.colStatus')}
          value={filters.status}
          options={[
            { value: 'all', label: t('userManagement.filterStatusAll') },
            { value: 'active', label: t('userManagement.statusActive') },
            { value: 'disabled', label: t('userManagement.statusDisabled') },
          ]}
          onValueChange={(status) => setFilters({ ...filters, status })}
          className="flex-1 sm:max-w-32"
        />
      </div>
      <AdminList
        items={users}
        loading={isLoading}
        onRetry={load}
        errorTitle={t('userManagement.loadFailed')}
        emptyTitle={t('userManagement.noResult')}
      >
        {(user) => (
          <UserEntry
            key={user.id}
            user={user}
            isCurrentUser={user.id === currentUserId}
            onEdit={() => setDialog({ kind: 'edit', user })}
            onReset={() => setDialog({ kind: 'reset', user })}
            onToggleDisabled={() => void toggleDisabled(user)}
            onDelete={() => setDialog({ kind: 'delete', user })}
          />
        )}
      </AdminList>
      {dialog?.kind === 'create' && (
        <CreateUserDialog
          form={newUser}
          onChange={setNewUser}
          withTabSudo={withTabSudo}
          onClose={close}
          onCreated={() => {
            // Also drops the typed password from the tab's state, which outlives the dialog.
            setNewUser(emptyUser)
            closeAndReload()
          }}
        />
      )}
      {dialog?.kind === 'edit' && (
        <EditUserDialog
          user={dialog.user}
          withTabSudo={withTabSudo}
          onClose={close}
          onSaved={(change) => {
            // Closing doesn't affect the check below: `dialog` is the constant of this render and
            // still holds the edited account after setDialog(null).
            closeAndReload()
            // Administrators who remove their own role lose the administration pages at once.
            if (change.role && dialog.user.id === currentUserId) announce('sorna:token-changed')
          }}
        />
      )}
      {dialog?.kind === 'reset' && <ResetPasswordDialog user={dialog.user} withTabSudo={withTabSudo} onClose={close} />}
      {dialog?.kind === 'delete' && (
        <DeleteUserDialog user={dialog.user} withTabSudo={withTabSudo} onClose={close} onDeleted={closeAndReload} />
      )}
      {sudoPrompt}
    </>
  )
}
