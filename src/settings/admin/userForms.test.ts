/*
 * Checks that edits are reduced to the fields that really differ, and that passwords are compared
 * exactly as typed.
 */
import { expect, it } from 'vitest'
import type { ManagedUser } from '@/api/routes/accounts'
import { createEditUserForm, getChangedFields, getPasswordErrorKey } from './userForms'

/**
 * personalExportEnabled is left out on purpose: it counts as true, so setting it to false below is
 * a change.
 */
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

// Each row holds the edits and the expected request. Outer spaces alone give {}, and a blank email
// becomes null.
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
  expect(getChangedFields(createEditUserForm(mira), { ...createEditUserForm(mira), ...edited })).toEqual(change)
})

// ' 1234 ' has six characters only with its spaces; trimmed, it would be too short.
it('keeps spaces in passwords', () => {
  expect(getPasswordErrorKey({ password: '12345', confirm: '12345' })).toBe('userManagement.passwordTooShort')
  expect(getPasswordErrorKey({ password: ' 1234 ', confirm: '1234' })).toBe('userManagement.passwordMismatch')
  expect(getPasswordErrorKey({ password: ' 1234 ', confirm: ' 1234 ' })).toBeUndefined()
})
