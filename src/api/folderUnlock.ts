import { announce, type SornaEvents } from '@/lib/events'
import { randomUuid } from '@/lib/randomUuid'
import type { Notebook } from './records'
import { decodeTokenPayload, getTokenUserId } from './session'

export { decodeTokenPayload }

type FoldersLocked = SornaEvents['sorna:knowledge-tree-password-locked']
export type FolderLockReason = FoldersLocked['reason']

/** Key in local storage. Each value written to it notifies the other tabs. */
export const folderLockBroadcastKey = 'sorna:knowledge-tree-password-lock-broadcast'
const tokensKey = 'sorna-knowledge-tree-folder-unlock-tokens'

export const getUnlockedFolderIds = () => new Set(Object.keys(getValidFolderUnlockTokens()))

/** Unlock tokens by folder id. They are stored for this tab until it closes. */
type FolderUnlockTokenMap = Record<string, string>

/** Leaves out expired tokens and those of other users. */
function getValidFolderUnlockTokens(): FolderUnlockTokenMap {
  try {
    const userId = getTokenUserId()
    if (!userId) return {}
    const now = Math.floor(Date.now() / 1000)
    function isValid(token: string): boolean {
      const payload = decodeTokenPayload(token)
      return payload?.userId === userId && (!payload.exp || payload.exp > now)
    }
    return Object.fromEntries(Object.entries(readStoredTokens()).filter(([, token]) => isValid(token)))
  } catch {
    return {}
  }
}

function readStoredTokens(): FolderUnlockTokenMap {
  try {
    const stored: unknown = JSON.parse(sessionStorage.getItem(tokensKey) ?? '{}')
    if (!stored || typeof stored !== 'object' || Array.isArray(stored)) return {}
    return Object.fromEntries(Object.entries(stored).filter(([, token]) => typeof token === 'string' && token !== ''))
  } catch {
    return {}
  }
}

/** The notebooks behind a password, including all below them. `unlocked`: ids of tree nodes (`notebook:<id>`). */
export function findLockedNotebookIds(notebooks: readonly Notebook[], unlocked: ReadonlySet<string>): Set<string> {
  const byId = new Map(notebooks.map((notebook) => [notebook.id, notebook]))

  function isLocked({ id, isPasswordProtected }: Notebook): boolean {
    return !!isPasswordProtected && !unlocked.has(`notebook:${id}`) && !unlocked.has(id)
  }

  /** Each notebook is checked once, however deep the tree is. */
  const lockedStates = new Map<Notebook, boolean>()
  for (const notebook of notebooks) {
    const path: Notebook[] = []
    let current: Notebook | undefined = notebook
    while (current && !lockedStates.has(current)) {
      lockedStates.set(current, isLocked(current))
      path.push(current)
      if (lockedStates.get(current)) break
      current = byId.get(current.parentId ?? '')
    }
    const isInLocked = !!current && lockedStates.get(current) === true
    for (const below of path) lockedStates.set(below, isInLocked)
  }
  return new Set(notebooks.filter((notebook) => lockedStates.get(notebook)).map(({ id }) => id))
}

/** `earliestExpiresAt`: when the first folder locks again, in milliseconds since the epoch. */
export function getFolderUnlockState(): { folderIds: Set<string>; earliestExpiresAt: number | null } {
  const tokens = getValidFolderUnlockTokens()
  const expiries = Object.values(tokens).flatMap((token) => decodeTokenPayload(token)?.exp || [])
  return {
    folderIds: new Set(Object.keys(tokens)),
    earliestExpiresAt: expiries.length > 0 ? Math.min(...expiries) * 1000 : null,
  }
}

export function folderUnlockHeaders(): Record<string, string> {
  const tokens = Object.values(getValidFolderUnlockTokens())
  return tokens.length > 0 ? { 'X-Folder-Unlock-Tokens': tokens.join(',') } : {}
}

export function setFolderUnlockToken(folderId: string, token: string): Set<string> {
  return storeTokens({ ...getValidFolderUnlockTokens(), [folderId]: token })
}

export function removeFolderUnlockToken(folderId: string): Set<string> {
  const { [folderId]: _removed, ...others } = getValidFolderUnlockTokens()
  return storeTokens(others)
}

function storeTokens(tokens: FolderUnlockTokenMap): Set<string> {
  ignoreStorageFailure(() => sessionStorage.setItem(tokensKey, JSON.stringify(tokens)))
  announce('sorna:knowledge-tree-password-session-changed')
  return new Set(Object.keys(tokens))
}

interface LockOptions {
  reason?: FolderLockReason
  broadcast?: boolean
}

/** Locks all folders of this tab. `broadcast`: also in the other tabs. */
export function lockAllFolders({ reason = 'manual', broadcast = false }: LockOptions = {}): void {
  const folderIds = Object.keys(readStoredTokens())
  ignoreStorageFailure(() => sessionStorage.removeItem(tokensKey))
  announce('sorna:knowledge-tree-password-session-changed')
  if (folderIds.length > 0) announce('sorna:knowledge-tree-password-locked', { reason, folderIds })
  if (broadcast) {
    // A repeated value would trigger no storage event.
    const message = JSON.stringify({ reason, at: Date.now(), nonce: randomUuid() })
    ignoreStorageFailure(() => localStorage.setItem(folderLockBroadcastKey, message))
  }
}

function ignoreStorageFailure(write: () => void): void {
  try {
    write()
  } catch {
    // Without storage, folders just stay locked.
  }
}

interface TreeNode {
  id: string
  parentId?: string | null
  isPasswordProtected?: number
}

export function isNodeUnlocked(node: TreeNode, unlocked: ReadonlySet<string>): boolean {
  return !node.isPasswordProtected || unlocked.has(node.id)
}

/** Removes everything below locked folders. The folders themselves stay. */
export function filterUnlockedBranches<T extends TreeNode>(nodes: readonly T[], unlocked: ReadonlySet<string>): T[] {
  const byId = new Map(nodes.map((node) => [node.id, node]))
  return nodes.filter((node) => {
    const visited = new Set([node.id])
    let parent = byId.get(node.parentId ?? '')
    while (parent && !visited.has(parent.id)) {
      if (!isNodeUnlocked(parent, unlocked)) return false
      visited.add(parent.id)
      parent = byId.get(parent.parentId ?? '')
    }
    return true
  })
}
