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

/** What the server holds, empty where it holds nothing. */
export type StoredProfile = Pick<AccountForm, 'email' | 'displayName'>

const emailShape = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
const minPasswordLength = 6

/** As the server reads it: null clears. */
export function profileIn({ email, displayName }: StoredProfile): Pick<AccountChange, 'newEmail' | 'newDisplayName'> {
  return { newEmail: email.trim() || null, newDisplayName: displayName.trim() || null }
}

/** What to send, or what is wrong with the form. Passwords are never trimmed. */
export function readAccountChange(
  form: AccountForm,
  stored: StoredProfile,
): { change: AccountChange } | { fault: TextIn<'securitySettings'> } {
  const { currentPassword, newPassword } = form
  const newUsername = form.newUsername.trim()
  const email = form.email.trim()
  const change: AccountChange = {
    currentPassword,
    ...(newUsername && { newUsername }),
    ...mergeChange({ ...profileIn(form), base: profileIn(stored) }),
    ...(newPassword && { newPassword }),
  }
  if (!currentPassword) return { fault: 'currentPasswordRequired' }
  if (Object.keys(change).length === 1) return { fault: 'noChanges' }
  if (email && !emailShape.test(email)) return { fault: 'emailInvalid' }
  if (newPassword && newPassword.length < minPasswordLength) return { fault: 'passwordTooShort' }
  if (newPassword && newPassword !== form.confirmPassword) return { fault: 'passwordNotMatch' }
  return { change }
}
