/*
 * Checks which texts the workspace filter searches, using one workspace whose owner has a name and
 * a username and one whose owner has only a username.
 */
import { expect, it } from 'vitest'
import type { Workspace } from '@/api/routes/accounts'
import { filterWorkspaces } from './filterWorkspaces'

const garden: Workspace = {
  id: '1',
  name: 'Garden',
  role: 'owner',
  memberCount: 1,
  ownerName: 'Lin',
  ownerUsername: 'qiao',
}

const release: Workspace = { id: '2', name: 'Release', role: 'owner', memberCount: 1, ownerUsername: 'tomek' }

// 'qiao' finds nothing because that owner goes by 'Lin', whereas 'tomek' is the only name its
// owner has. ' GARDEN ' covers outer spaces and case.
it.each([
  ['', ['1', '2']],
  [' GARDEN ', ['1']],
  ['lin', ['1']],
  ['tomek', ['2']],
  ['qiao', []],
])('finds for "%s" the workspaces %j', (typed, ids) => {
  expect(filterWorkspaces([garden, release], typed).map(({ id }) => id)).toEqual(ids)
})
