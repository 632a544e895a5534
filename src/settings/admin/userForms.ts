import type { ManagedUser, NewUser, UserChange } from '@/api/routes/accounts'
import './texts'

export interface CreateUserForm {
  username: string
  password: string
  confirm: string
  email: string
  displayName: string
  role: NewUser['role']
}

export interface EditUserForm
  extends Required<Pick<UserChange, 'role' | 'personalExportEnabled' | 'personalImportEnabled'>> {
  username: string
  email: string
  displayName: string
}

export const emptyUser: CreateUserForm = {
  username: '',
  password: '',
  confirm: '',
  email: '',
  displayName: '',
  role: 'user',
}

const minPasswordLength = 6

export function passwordFault({ password, confirm }: Pick<CreateUserForm, 'password' | 'confirm'>) {
  if (password.length < minPasswordLength) return 'userManagement.passwordTooShort'
  return password === confirm ? undefined : 'userManagement.passwordMismatch'
}

/** A switch that the server doesn't name is on. */
export function editUserForm(user: ManagedUser): EditUserForm {
  return {
    username: user.username,
    email: user.email ?? '',
    displayName: user.displayName ?? '',
    role: user.role,
    personalExportEnabled: user.personalExportEnabled !== false,
    personalImportEnabled: user.personalImportEnabled !== false,
  }
}

/** Only what differs from the account as it was listed; null clears. */
export function userChange(user: ManagedUser, form: EditUserForm): UserChange {
  const stored = editUserForm(user)
  const username = form.username.trim()
  const email = form.email.trim()
  const displayName = form.displayName.trim()
  return {
    ...(username !== stored.username && { username }),
    ...(email !== stored.email && { email: email || null }),
    ...(displayName !== stored.displayName && { displayName: displayName || null }),
    ...(form.role !== stored.role && { role: form.role }),
    ...(form.personalExportEnabled !== stored.personalExportEnabled && {
      personalExportEnabled: form.personalExportEnabled,
    }),
    ...(form.personalImportEnabled !== stored.personalImportEnabled && {
      personalImportEnabled: form.personalImportEnabled,
    }),
  }
}
