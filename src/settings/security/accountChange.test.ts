/*
 * Runs `readAccountChange` on a table of inputs. Each row gives only the fields that differ from
 * an untouched form, and the result it must lead to, either a fault or a change.
 */
import { expect, it } from 'vitest'
import { type AccountForm, readAccountChange } from './accountChange'

const stored = { email: 'ada@home.example', displayName: 'Ada' }
const untouched: AccountForm = {
  ...stored,
  currentPassword: ' secret ',
  newUsername: '',
  newPassword: '',
  confirmPassword: '',
}

// Two rows depend on passwords staying untrimmed: '123456' and '123456 ' don't match, and ' 12345'
// is long enough only because its space is the sixth character.
it.each<[Partial<AccountForm>, object]>([
  [{ currentPassword: '' }, { fault: 'currentPasswordRequired' }],
  [{ newUsername: '   ' }, { fault: 'noChanges' }],
  [{ email: 'ada@home' }, { fault: 'emailInvalid' }],
  [{ newPassword: '12345', confirmPassword: '12345' }, { fault: 'passwordTooShort' }],
  [{ newPassword: '123456', confirmPassword: '123456 ' }, { fault: 'passwordNotMatch' }],
  [{ email: ' ' }, { change: { currentPassword: ' secret ', newEmail: null } }],
  [{ email: ' ada@work.example ' }, { change: { currentPassword: ' secret ', newEmail: 'ada@work.example' } }],
  [
    { newUsername: ' ada2 ', displayName: '', newPassword: ' 12345', confirmPassword: ' 12345' },
    {
      change: { currentPassword: ' secret ', newUsername: 'ada2', newDisplayName: null, newPassword: ' 12345' },
    },
  ],
])('%j', (typed, result) => expect(readAccountChange({ ...untouched, ...typed }, stored)).toEqual(result))
