/*
 * Turns the raw text of the account form into a change for the API, or into the key of an error
 * text. Form and stored profile both go through `toApiFields`, so that they are compared in the
 * same format.
 */
import type { AccountChange } from '@/api/routes/accounts'
import type { TextIn } from '@/i18n'
import { mergeChange } from '@/lib/mergeChange'

export interface AccountForm {
  currentPassword: string
  newUsername: string
  email: string
  displayName: string
  newPassword: string
  confirmPassword: string
}

/** The stored values; '' if there are none. */
export type StoredProfile = Pick<AccountForm, 'email' | 'displayName'>

const emailPattern = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
const minPasswordLength = 6

/** The server's format: null clears a field. */
export function toApiFields({ email, displayName }: StoredProfile): Pick<AccountChange, 'newEmail' | 'newDisplayName'> {
  return { newEmail: email.trim() || null, newDisplayName: displayName.trim() || null }
}

/** Validates the form, and returns the changed fields. Passwords are never trimmed. */
export function readAccountChange(
  form: AccountForm,
  stored: StoredProfile,
): { change: AccountChange } | { fault: TextIn<'securitySettings'> } {
  const { currentPassword, newPassword } = form
  const newUsername = form.newUsername.trim()
  const email = form.email.trim()
  // Built before the checks, because the `noChanges` check counts its keys. An empty username or
  // new password spreads as nothing and adds no key.
  const change: AccountChange = {
    currentPassword,
    ...(newUsername && { newUsername }),
    ...mergeChange({ ...toApiFields(form), base: toApiFields(stored) }),
    ...(newPassword && { newPassword }),
  }
  if (!currentPassword) return { fault: 'currentPasswordRequired' }
  // The one key that is always there is `currentPassword`.
  if (Object.keys(change).length === 1) return { fault: 'noChanges' }
  // An empty email passes, since it clears the stored one.
  if (email && !emailPattern.test(email)) return { fault: 'emailInvalid' }
  if (newPassword && newPassword.length < minPasswordLength) return { fault: 'passwordTooShort' }
  if (newPassword && newPassword !== form.confirmPassword) return { fault: 'passwordNotMatch' }
  return { change }
}
