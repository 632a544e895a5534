import { expect, it } from 'vitest'
import { importExportRestrictions, tabIn, tabsOf } from './dataScope'

it('restricts imports and exports of an account in its personal space only, and never for administrators', () => {
  const off = { personalExportEnabled: false, personalImportEnabled: false }
  const closed = { isExportOff: true, isImportOff: true }
  const open = { isExportOff: false, isImportOff: false }
  expect(importExportRestrictions('personal', { role: 'user', ...off })).toEqual(closed)
  expect(importExportRestrictions('workspace', { role: 'user', ...off })).toEqual(open)
  expect(importExportRestrictions('personal', { role: 'admin', ...off })).toEqual(open)
  expect(importExportRestrictions('personal', { role: 'user' })).toEqual(open)
  expect(importExportRestrictions('personal', null)).toEqual(open)
})

it('hides imports from read-only members of a workspace', () => {
  expect(tabIn(tabsOf('workspace', true), 'import')).toBe('import')
  expect(tabIn(tabsOf('workspace', false), 'import')).toBe('export')
})
