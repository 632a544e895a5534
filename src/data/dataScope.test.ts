/*
 * Checks who is kept from importing and exporting, and which tab opens when the wanted one is not
 * available.
 */
import { expect, it } from 'vitest'
import { getImportExportRestrictions, getTabs, pickTab } from './dataScope'

it('restricts imports and exports of an account in its personal space only, and never for administrators', () => {
  // Just an explicit false restricts: the cases below without these fields, or without a user,
  // stay open.
  const off = { personalExportEnabled: false, personalImportEnabled: false }
  const closed = { isExportOff: true, isImportOff: true }
  const open = { isExportOff: false, isImportOff: false }
  expect(getImportExportRestrictions('personal', { role: 'user', ...off })).toEqual(closed)
  expect(getImportExportRestrictions('workspace', { role: 'user', ...off })).toEqual(open)
  expect(getImportExportRestrictions('personal', { role: 'admin', ...off })).toEqual(open)
  expect(getImportExportRestrictions('personal', { role: 'user' })).toEqual(open)
  expect(getImportExportRestrictions('personal', null)).toEqual(open)
})

it('hides imports from read-only members of a workspace', () => {
  // getTabs leaves 'export' alone for read-only members, so pickTab falls back to that first tab.
  expect(pickTab(getTabs('workspace', true), 'import')).toBe('import')
  expect(pickTab(getTabs('workspace', false), 'import')).toBe('export')
})
