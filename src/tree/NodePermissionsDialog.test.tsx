/*
 * Opens the permissions dialog for one node while the first load fails, then checks that a retry
 * brings up the inheritance banner.
 */
import { render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { User } from '@/api/records'
import { changeLanguage } from '@/i18n'
import { knowledgeTreeApi } from './knowledgeTreeApi'
import type { KnowledgeTreeNode } from './model'
import { NodePermissionsDialog } from './NodePermissionsDialog'

it('shows no members and no inheritance if these could not be loaded', async () => {
  await changeLanguage('en')
  vi.spyOn(api, 'getMe').mockResolvedValue({ id: 'me' } as User)
  // The first call rejects and later ones resolve, so a single dialog passes through failure and
  // then success.
  vi.spyOn(knowledgeTreeApi, 'getPermissions')
    .mockRejectedValueOnce(new TypeError('offline'))
    .mockResolvedValue({ direct: [], inheritsFromParent: false })
  const node = { id: 'notebook:1', title: 'Plans' } as KnowledgeTreeNode
  render(<NodePermissionsDialog node={node} onClose={() => {}} onChanged={() => {}} />)
  await screen.findByText('Permissions could not be loaded')
  // Checked only after the failure text has appeared, because the banner is also absent while
  // loading.
  expect(screen.queryByText('Managed here alone')).toBeNull()
  await userEvent.click(screen.getByRole('button', { name: 'Retry' }))
  await screen.findByText('Managed here alone')
})
