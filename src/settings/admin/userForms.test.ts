import { expect, it } from 'vitest'
import type { ManagedUser } from '@/api/routes/accounts'
import { editUserForm, passwordFault, userChange } from './userForms'

const mira: ManagedUser = {
  id: '1',
  username: 'mira',
  email: 'mira@garden.example',
  displayName: null,
  avatarUrl: null,
  role: 'user',
  isDisabled: false,
  personalImportEnabled: false,
}

it.each([
  [{}, {}],
  [{ username: ' mira ', email: 'mira@garden.example ' }, {}],
  [
    { email: ' ', displayName: 'Mira' },
    { email: null, displayName: 'Mira' },
  ],
  [
    { role: 'admin', personalExportEnabled: false },
    { role: 'admin', personalExportEnabled: false },
  ],
  [{ personalImportEnabled: true }, { personalImportEnabled: true }],
] as const)('sends of %j only what has changed', (edited, change) => {
  expect(userChange(editUserForm(mira), { ...editUserForm(mira), ...edited })).toEqual(change)
})

it('keeps spaces in passwords', () => {
  expect(passwordFault({ password: '12345', confirm: '12345' })).toBe('userManagement.passwordTooShort')
  expect(passwordFault({ password: ' 1234 ', confirm: '1234' })).toBe('userManagement.passwordMismatch')
  expect(passwordFault({ password: ' 1234 ', confirm: ' 1234 ' })).toBeUndefined()
})
