/*
 * Holds the form shapes for creating and editing accounts and converts between them and the
 * server's data. An edit starts with createEditUserForm; on saving, getChangedFields compares that
 * starting form with the edited one, both in the server's format.
 */
import type { ManagedUser, NewUser, UserChange } from '@/api/routes/accounts'
import { mergeChange } from '@/lib/mergeChange'
import './texts'

export interface CreateUserForm {
  username: string
  password: string
  confirm: string
  email: string
  displayName: string
  role: NewUser['role']
}

/**
 * Texts are plain strings here, never null, because text fields need a string.
 */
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

/**
 * Returns a text key for the first problem, or undefined if there is none. Spaces count towards
 * the length and in the comparison.
 */
export function getPasswordErrorKey({ password, confirm }: Pick<CreateUserForm, 'password' | 'confirm'>) {
  if (password.length < minPasswordLength) return 'userManagement.passwordTooShort'
  return password === confirm ? undefined : 'userManagement.passwordMismatch'
}

/** Permissions that the server doesn't send count as granted. */
export function createEditUserForm(user: ManagedUser): EditUserForm {
  return {
    username: user.username,
    email: user.email ?? '',
    displayName: user.displayName ?? '',
    role: user.role,
    personalExportEnabled: user.personalExportEnabled !== false,
    personalImportEnabled: user.personalImportEnabled !== false,
  }
}

/** The server's format: null clears a field. */
export function toAccountFields(form: EditUserForm): Required<Omit<UserChange, 'isDisabled'>> {
  // Only email and display name can become null; a blank username stays ''.
  return {
    ...form,
    username: form.username.trim(),
    email: form.email.trim() || null,
    displayName: form.displayName.trim() || null,
  }
}

/**
 * Both forms are converted before they are compared, so ' mira ' equals 'mira', and a display name
 * that was null and is still blank isn't sent.
 */
export function getChangedFields(base: EditUserForm, form: EditUserForm): UserChange {
  return mergeChange({ ...toAccountFields(form), base: toAccountFields(base) })
}
