import { getServerUrl } from '@/api'
import { toReadableError } from '@/api/callServer'
import { classifyFailure } from '@/api/failures'
import { getCurrentWorkspace, getTokenUserId } from '@/api/session'
import { type TextKey, t } from '@/i18n'
import { codeOf, messageOf } from '@/lib/errors'
import { createListeners } from '@/lib/listeners'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { isServerSlow } from '@/offline'
import { coalesceLoads } from './coalesceLoads'
import { knowledgeTreeApi } from './knowledgeTreeApi'
import { readLocalTree, withQueuedWrites } from './localTree'
import { applyTreeSortOrder, type KnowledgeTreeNode } from './model'
import { getTreeSortMode } from './treePrefs'

export interface TreeState {
  /** Own and shared nodes without deleted ones. Keeps the last list while the server is away. */
  nodes: readonly KnowledgeTreeNode[]
  /** The tree of this space has been loaded from the server. */
  hasLoaded: boolean
  isLoading: boolean
  /** The reason if there is nothing to show. */
  error: string | null
  /** The reason if shared folders failed to load. */
  sharedError: string | null
  expanded: ReadonlySet<string>
}

const initialState: TreeState = {
  nodes: [],
  hasLoaded: false,
  isLoading: true,
  error: null,
  sharedError: null,
  expanded: new Set(),
}

/** The tree of the current space. Not a component's state, since the phone's drawer unmounts the tree when closed. */
export function createTreeStore() {
  let state = initialState
  let listedNodes: readonly KnowledgeTreeNode[] = []
  let spaceKey: string | undefined
  let hasSharedLoaded = false
  const retryBackoff = createRetryBackoff()
  const listeners = createListeners()
  const loads = coalesceLoads(load)

  function set(patch: Partial<TreeState>): void {
    state = { ...state, ...patch }
    listeners.notify()
  }

  /** Clears the state if the account or space has changed. Returns whether it did. */
  function enterSpace(): boolean {
    const current = [getServerUrl(), getTokenUserId(), getCurrentWorkspace()].join(' ')
    if (spaceKey === current) return false
    spaceKey = current
    state = initialState
    listedNodes = []
    hasSharedLoaded = false
    retryBackoff.end()
    return true
  }

  const retryLater = () => retryBackoff.tryLater(() => loads.load())

  async function load(isCurrent: () => boolean): Promise<void> {
    set({ isLoading: true })
    const responses = Promise.allSettled([knowledgeTreeApi.list(), knowledgeTreeApi.listShared()])
    if (!state.hasLoaded && (await isServerSlow(responses))) await showLocalTree(isCurrent)
    const [own, shared] = await responses
    if (!isCurrent()) return
    if (own.status === 'rejected') {
      // No failure: notes are switched off, and the tree reloads once they are on.
      if (codeOf(own.reason) === 'FEATURE_DISABLED') return
      // The local tree is only used at the start. Later, the last list is better.
      const isServerAway = classifyFailure(own.reason) !== 'rejected'
      const isLocalTreeShown = !state.hasLoaded && isServerAway && (await showLocalTree(isCurrent))
      if (!isCurrent()) return
      if (isServerAway) retryLater()
      const hasTree = isLocalTreeShown || (isServerAway && (state.hasLoaded || state.nodes.length > 0))
      // If the server has refused, the local tree must not be shown.
      const nodes = hasTree || state.hasLoaded ? state.nodes : []
      set({ nodes, isLoading: false, error: hasTree ? null : failureMessage(own.reason, 'tree.load.failed') })
      return
    }
    const isRetrying = shared.status === 'rejected' && classifyFailure(shared.reason) !== 'rejected'
    if (isRetrying) retryLater()
    else retryBackoff.end()
    hasSharedLoaded ||= shared.status === 'fulfilled'
    // If shared folders fail to load, keeps the previous ones.
    const sharedNodes =
      shared.status === 'fulfilled' ? shared.value.nodes : state.nodes.filter(({ sharedRootId }) => sharedRootId)
    const byId = new Map([...own.value.nodes, ...sharedNodes].map((node) => [node.id, node]))
    listedNodes = [...byId.values()].filter(({ isDeleted }) => !isDeleted)
    const nodes = withQueuedWrites(listedNodes)
    const isExpanded = (node: KnowledgeTreeNode) =>
      state.expanded.has(node.id) || (!state.hasLoaded && isInitiallyExpanded(node))
    set({
      nodes,
      hasLoaded: true,
      isLoading: false,
      error: null,
      sharedError:
        shared.status === 'fulfilled' || (hasSharedLoaded && isRetrying)
          ? null
          : failureMessage(shared.reason, 'tree.load.sharedFailed'),
      expanded: new Set(nodes.filter(isExpanded).map(({ id }) => id)),
    })
  }

  async function showLocalTree(isCurrent: () => boolean): Promise<boolean> {
    const nodes = await readLocalTree()
    if (nodes.length === 0 || !isCurrent()) return false
    const isFirst = state.nodes.length === 0
    const expandedIds = nodes.filter(isInitiallyExpanded).map(({ id }) => id)
    listedNodes = nodes
    set({
      nodes: withQueuedWrites(nodes),
      error: null,
      expanded: isFirst ? new Set(expandedIds) : state.expanded,
    })
    return true
  }

  return {
    get: (): TreeState => state,
    subscribe: listeners.add,
    /** Call before the first render of a view, so that it never shows another space. */
    enterSpace,
    /** Resolves once a list that was requested after this call has loaded. */
    reload: (): Promise<void> => (enterSpace() ? loads.restart() : loads.load()),
    settled: loads.settled,
    lastLoadStartedAt: loads.lastStartedAt,
    patchNode(id: string, patch: Partial<KnowledgeTreeNode>): void {
      const nodes = state.nodes.map((node) => (node.id === id ? { ...node, ...patch } : node))
      set({ nodes: applyTreeSortOrder(nodes, getTreeSortMode()) })
    },
    /** Removes a deleted node. Nodes with children stay until the next load, which has their new positions. */
    removeLeaf(id: string): void {
      if (state.nodes.some(({ parentId }) => parentId === id)) return
      set({ nodes: state.nodes.filter((node) => node.id !== id) })
    },
    /** Call after a write was queued, to show its effect. */
    applyQueuedWrites(): void {
      const nodes = withQueuedWrites(state.nodes, listedNodes)
      if (nodes !== state.nodes) set({ nodes })
    },
    setExpanded(expanded: ReadonlySet<string>): void {
      set({ expanded })
    },
  }
}

const isInitiallyExpanded = (node: KnowledgeTreeNode) => node.parentId === null || !!node.isExpanded

/** Whether the first load is running. Until then, an empty list doesn't mean that the tree is empty. */
export function isFirstLoadPending({ nodes, hasLoaded, isLoading, error }: TreeState): boolean {
  return isLoading && !hasLoaded && nodes.length === 0 && !error
}

export const treeStore = createTreeStore()

export function failureMessage(error: unknown, fallbackKey: TextKey): string {
  // Replaces browser messages such as "Failed to fetch".
  return messageOf(toReadableError(error), t(fallbackKey))
}
