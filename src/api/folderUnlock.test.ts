/*
 * Exercises the unlock tokens through real session and local storage. The user id in the stored
 * session token decides which unlock tokens count, so signing in as somebody else is just another
 * write to local storage. The last test needs no storage and checks the tree filter on plain
 * nodes.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import {
  filterUnlockedBranches,
  folderUnlockHeaders,
  getFolderUnlockState,
  lockAllFolders,
  setFolderUnlockToken,
} from './folderUnlock'

const now = Math.floor(Date.now() / 1000)
/**
 * Without `exp`, JSON.stringify leaves the field out, and such a token doesn't expire.
 */
const token = (userId: string, exp?: number) => `h.${btoa(JSON.stringify({ userId, exp }))}.s`
const stored = () => Object.keys(JSON.parse(sessionStorage.getItem('sorna-knowledge-tree-folder-unlock-tokens')!))

beforeEach(() => localStorage.setItem('sorna-token', token('me')))

it('ignores and removes unlock tokens that have expired or belong to other users', () => {
  localStorage.setItem('sorna-token', token('somebody'))
  setFolderUnlockToken('theirs', token('somebody'))
  localStorage.setItem('sorna-token', token('me'))
  expect(folderUnlockHeaders()).toEqual({})
  // A new token is stored unchecked, only those already there are filtered. This call therefore
  // drops 'theirs', and the next one drops 'expired'.
  setFolderUnlockToken('expired', token('me', now - 1))
  setFolderUnlockToken('open', token('me'))
  setFolderUnlockToken('soon', token('me', now + 60))
  expect(stored()).toEqual(['open', 'soon'])
  expect(folderUnlockHeaders()['X-Folder-Unlock-Tokens']).toBe(`${token('me')},${token('me', now + 60)}`)
  expect(getFolderUnlockState().earliestExpiresAt).toBe((now + 60) * 1000)
  sessionStorage.setItem('sorna-knowledge-tree-folder-unlock-tokens', '[1]')
  expect(folderUnlockHeaders()).toEqual({})
})

it('reports all locked folders, including those with expired tokens', () => {
  setFolderUnlockToken('expired', token('me', now - 1))
  const locked = vi.fn()
  window.addEventListener('sorna:knowledge-tree-password-locked', (event) => locked((event as CustomEvent).detail), {
    once: true,
  })
  // Locking reads the stored tokens unfiltered, otherwise 'expired' would be missing from the
  // event.
  lockAllFolders({ reason: 'idle' })
  expect(locked).toHaveBeenCalledWith({ reason: 'idle', folderIds: ['expired'] })
})

it('hides everything below a locked folder, but not the folder itself', () => {
  const nodes = [
    { id: 'locked', parentId: null, isPasswordProtected: 1 },
    { id: 'open', parentId: 'locked' },
    { id: 'note', parentId: 'open' },
    { id: 'loop', parentId: 'loop', isPasswordProtected: 1 },
  ]
  const ids = (unlocked: string[]) => filterUnlockedBranches(nodes, new Set(unlocked)).map(({ id }) => id)
  // 'note' is hidden by its grandparent. 'loop' is its own parent, and the walk up stops before it
  // could hide itself.
  expect(ids([])).toEqual(['locked', 'loop'])
  expect(ids(['locked'])).toEqual(['locked', 'open', 'note', 'loop'])
})
