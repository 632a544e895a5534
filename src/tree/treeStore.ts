import { getServerUrl } from '@/api'
import { toReadableError } from '@/api/callServer'
import { classifyFailure } from '@/api/failures'
import { getCurrentWorkspace, getTokenUserId } from '@/api/session'
import { type TextKey, t } from '@/i18n'
import { codeOf, messageOf } from '@/lib/errors'
import { createListeners } from '@/lib/listeners'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { isServerSilent } from '@/offline'
import { coalesceLoads } from './coalesceLoads'
import { knowledgeTreeApi } from './knowledgeTreeApi'
import { readLocalTree, withWaitingWrites } from './localTree'
import { applyTreeSortOrder, type KnowledgeTreeNode } from './model'
import { getTreeSortMode } from './treePrefs'

export interface TreeState {
  /** Own and shared nodes in one list, without deleted ones. The last list stays while the server is away. */
  nodes: readonly KnowledgeTreeNode[]
  /** The server has answered for this space at least once. */
  isKnown: boolean
  isLoading: boolean
  /** Why there is nothing to show. */
  error: string | null
  /** Why nothing is known of what others share. */
  sharedError: string | null
  expanded: ReadonlySet<string>
}

const unknown: TreeState = {
  nodes: [],
  isKnown: false,
  isLoading: true,
  error: null,
  sharedError: null,
  expanded: new Set(),
}

/**
 * The tree of the current space as this page knows it. The phone's drawer puts its tree away each time it closes, so the
 * list and what is open in it live here.
 */
export function createTreeStore() {
  let state = unknown
  let listed: readonly KnowledgeTreeNode[] = []
  let space: string | undefined
  let isSharedKnown = false
  const tries = createRetryBackoff()
  const listeners = createListeners()
  const loads = coalesceLoads(load)

  function set(patch: Partial<TreeState>): void {
    state = { ...state, ...patch }
    listeners.tell()
  }

  /** Nothing of one account or space may show in another. */
  function enterSpace(): boolean {
    const current = [getServerUrl(), getTokenUserId(), getCurrentWorkspace()].join(' ')
    if (space === current) return false
    space = current
    state = unknown
    listed = []
    isSharedKnown = false
    tries.end()
    return true
  }

  const loadAgain = () => tries.tryLater(() => loads.load())

  async function load(isCurrent: () => boolean): Promise<void> {
    set({ isLoading: true })
    const answers = Promise.allSettled([knowledgeTreeApi.list(), knowledgeTreeApi.listShared()])
    if (!state.isKnown && (await isServerSilent(answers))) await showTreeOfDevice(isCurrent)
    const [own, shared] = await answers
    if (!isCurrent()) return
    if (own.status === 'rejected') {
      // Nothing failed: it loads again once notes are on.
      if (codeOf(own.reason) === 'FEATURE_DISABLED') return
      // Without an answer at the start, the device shows what it has. Later, the last list is better.
      const isAway = classifyFailure(own.reason) !== 'rejected'
      const isOfDevice = !state.isKnown && isAway && (await showTreeOfDevice(isCurrent))
      if (!isCurrent()) return
      if (isAway) loadAgain()
      const isShown = isOfDevice || (isAway && (state.isKnown || state.nodes.length > 0))
      // What the device has doesn't stand against the server's word.
      const nodes = isShown || state.isKnown ? state.nodes : []
      set({ nodes, isLoading: false, error: isShown ? null : failureMessage(own.reason, 'tree.load.failed') })
      return
    }
    const hasToWait = shared.status === 'rejected' && classifyFailure(shared.reason) !== 'rejected'
    if (hasToWait) loadAgain()
    else tries.end()
    isSharedKnown ||= shared.status === 'fulfilled'
    // While the shared list fails, what it held before is better than nothing.
    const sharedNodes =
      shared.status === 'fulfilled' ? shared.value.nodes : state.nodes.filter(({ sharedRootId }) => sharedRootId)
    const byId = new Map([...own.value.nodes, ...sharedNodes].map((node) => [node.id, node]))
    listed = [...byId.values()].filter(({ isDeleted }) => !isDeleted)
    const nodes = withWaitingWrites(listed)
    const isOpen = (node: KnowledgeTreeNode) => state.expanded.has(node.id) || (!state.isKnown && isOpenAtFirst(node))
    set({
      nodes,
      isKnown: true,
      isLoading: false,
      error: null,
      sharedError:
        shared.status === 'fulfilled' || (isSharedKnown && hasToWait)
          ? null
          : failureMessage(shared.reason, 'tree.load.sharedFailed'),
      expanded: new Set(nodes.filter(isOpen).map(({ id }) => id)),
    })
  }

  /** false: it has nothing of the space. */
  async function showTreeOfDevice(isCurrent: () => boolean): Promise<boolean> {
    const nodes = await readLocalTree()
    if (nodes.length === 0 || !isCurrent()) return false
    const isFirst = state.nodes.length === 0
    const open = nodes.filter(isOpenAtFirst).map(({ id }) => id)
    listed = nodes
    set({ nodes: withWaitingWrites(nodes), error: null, expanded: isFirst ? new Set(open) : state.expanded })
    return true
  }

  return {
    get: (): TreeState => state,
    subscribe: listeners.add,
    /** For a view that appears: shows nothing that belongs elsewhere, before anything has loaded. */
    enterSpace,
    /** Settles when a list that was asked for after this moment has arrived. */
    reload: (): Promise<void> => (enterSpace() ? loads.restart() : loads.load()),
    /** Settles when nothing is under way any more. */
    settled: loads.settled,
    lastLoadStartedAt: loads.lastStartedAt,
    patchNode(id: string, patch: Partial<KnowledgeTreeNode>): void {
      const nodes = state.nodes.map((node) => (node.id === id ? { ...node, ...patch } : node))
      set({ nodes: applyTreeSortOrder(nodes, getTreeSortMode()) })
    },
    /** A node that is gone leaves at once; one with children waits for the list that says where they are now. */
    dropLeaf(id: string): void {
      if (state.nodes.some(({ parentId }) => parentId === id)) return
      set({ nodes: state.nodes.filter((node) => node.id !== id) })
    },
    /** Something has just begun to wait for the server. */
    takeWaitingWrites(): void {
      const nodes = withWaitingWrites(state.nodes, listed)
      if (nodes !== state.nodes) set({ nodes })
    },
    setExpanded(expanded: ReadonlySet<string>): void {
      set({ expanded })
    },
  }
}

const isOpenAtFirst = (node: KnowledgeTreeNode) => node.parentId === null || !!node.isExpanded

/** Nothing can be said of the space yet. One that is known to be empty stays as it is while it loads again. */
export function isFirstLoadPending({ nodes, isKnown, isLoading, error }: TreeState): boolean {
  return isLoading && !isKnown && nodes.length === 0 && !error
}

export const treeStore = createTreeStore()

export function failureMessage(error: unknown, fallbackKey: TextKey): string {
  // Browsers say it in English, each in its own words.
  return messageOf(toReadableError(error), t(fallbackKey))
}
