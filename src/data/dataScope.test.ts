import { expect, it } from 'vitest'
import { importExportRestrictions, tabIn, tabsOf } from './dataScope'

it('the switches of an account close its personal space, no workspace, and nothing of administrators', () => {
  const off = { personalExportEnabled: false, personalImportEnabled: false }
  const closed = { isExportOff: true, isImportOff: true }
  const open = { isExportOff: false, isImportOff: false }
  expect(importExportRestrictions('personal', { role: 'user', ...off })).toEqual(closed)
  expect(importExportRestrictions('workspace', { role: 'user', ...off })).toEqual(open)
  expect(importExportRestrictions('personal', { role: 'admin', ...off })).toEqual(open)
  expect(importExportRestrictions('personal', { role: 'user' })).toEqual(open)
  expect(importExportRestrictions('personal', null)).toEqual(open)
})

it('readers of a workspace are offered no imports', () => {
  expect(tabIn(tabsOf('workspace', true), 'import')).toBe('import')
  expect(tabIn(tabsOf('workspace', false), 'import')).toBe('export')
})
