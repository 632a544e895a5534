/*
 * Keeps the tree's sort orders, view modes and recently opened nodes in local storage, and lets
 * components follow some of these settings. A setter stores its value through `write`, and those
 * with a hook then announce an event. The hooks listen for these events and for the browser's
 * `storage` event, and read the value again through a getter. What could not be stored stays in
 * `unsavedSettings`, where `read` looks first.
 */
import { useSyncExternalStore } from 'react'
import { announce, on } from '@/lib/events'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { notifyKnowledgeTreeChanged } from '@/notes/refreshSpace'
import { type TreeSortMode, treeSortModes } from './model'

/* Tree settings of this device. If storage is blocked, they have their defaults. */

export interface RecentNodeEntry {
  nodeId: string
  /** Milliseconds since the epoch. */
  openedAt: number
}

const keys = {
  sort: 'sorna.knowledgeTree.sort',
  navigatorSort: 'sorna.mobileKnowledgeTree.sort.v1',
  recent: 'sorna.mobileKnowledgeTree.recent.v1',
  desktopViewMode: 'sorna.desktopKnowledgeTree.viewMode.v1',
  mobileViewMode: 'sorna.mobileKnowledgeTree.viewMode.v1',
  mobileCompact: 'sorna.mobileKnowledgeTree.compact.v1',
}

const maxRecent = 100
/** Choices that could not be stored. They last as long as the page. */
const unsavedSettings = new Map<string, string>()

export const getTreeSortMode = () => oneOf(treeSortModes, read(keys.sort), 'manual')

/**
 * An unsaved choice is newer than the stored one, so it wins: if 'quick' is stored and saving
 * 'tree' fails, this returns 'tree'.
 */
const read = (key: string) => unsavedSettings.get(key) ?? readLocalStorage(key)

/**
 * Stored text may be missing or unknown, so it is matched against the valid choices instead of
 * being cast. For the desktop view, a stored 'grid' gives 'tree'.
 */
function oneOf<T extends string>(choices: readonly T[], stored: string | null, fallback: T): T {
  return choices.find((choice) => choice === stored) ?? fallback
}

export function setTreeSortMode(mode: TreeSortMode): void {
  // Must come before the announcement, because listeners read the setting again when they are
  // called.
  write(keys.sort, mode)
  announce('sorna:knowledge-tree-sort-changed', { mode })
  notifyKnowledgeTreeChanged('sort-mode-changed')
}

function write(key: string, value: string): void {
  // A successful write has to drop the unsaved value, or `read` would keep returning it instead of
  // the stored one.
  if (writeLocalStorage(key, value)) unsavedSettings.delete(key)
  else unsavedSettings.set(key, value)
}

export const getNavigatorSortMode = () => oneOf(treeSortModes, read(keys.navigatorSort), 'updated-desc')

/**
 * Announces nothing, so `subscribe` doesn't report this change within the same window.
 */
export const setNavigatorSortMode = (mode: TreeSortMode) => write(keys.navigatorSort, mode)

type DesktopTreeViewMode = 'quick' | 'tree'

export function setDesktopTreeViewMode(mode: DesktopTreeViewMode): void {
  write(keys.desktopViewMode, mode)
  announce('sorna:desktop-knowledge-tree-view-mode-changed', { mode })
}

type MobileTreeViewMode = 'navigator' | 'tree'

export function setMobileTreeViewMode(mode: MobileTreeViewMode): void {
  write(keys.mobileViewMode, mode)
  announce('sorna:mobile-knowledge-tree-view-mode-changed', { mode })
}

export function setMobileTreeCompact(compact: boolean): void {
  write(keys.mobileCompact, String(compact))
  announce('sorna:mobile-knowledge-tree-compact-changed', { compact })
}

/**
 * The getters return strings or booleans, which React compares by value. A getter that built a new
 * object on each call would make React render without end.
 */
export const useTreeSortMode = () => useSyncExternalStore(subscribe, getTreeSortMode)

export const useDesktopTreeViewMode = () => useSyncExternalStore(subscribe, getDesktopTreeViewMode)

const getDesktopTreeViewMode = () => oneOf<DesktopTreeViewMode>(['quick', 'tree'], read(keys.desktopViewMode), 'tree')

export const useMobileTreeViewMode = () => useSyncExternalStore(subscribe, getMobileTreeViewMode)

function getMobileTreeViewMode(): MobileTreeViewMode {
  return oneOf<MobileTreeViewMode>(['navigator', 'tree'], read(keys.mobileViewMode), 'navigator')
}

export const useMobileTreeCompact = () => useSyncExternalStore(subscribe, isMobileTreeCompact)

const isMobileTreeCompact = () => read(keys.mobileCompact) === 'true'

/** Changes in this and in other windows. */
function subscribe(listener: () => void): () => void {
  const unsubscribers = [
    on('sorna:knowledge-tree-sort-changed', listener),
    on('sorna:desktop-knowledge-tree-view-mode-changed', listener),
    on('sorna:mobile-knowledge-tree-view-mode-changed', listener),
    on('sorna:mobile-knowledge-tree-compact-changed', listener),
  ]
  // Browsers send `storage` only to the other windows, hence the events above for this one. It
  // comes for any key, but React skips the render if the setting's value is unchanged.
  window.addEventListener('storage', listener)
  return () => {
    for (const stop of unsubscribers) stop()
    window.removeEventListener('storage', listener)
  }
}

export function readRecentNodes(): RecentNodeEntry[] {
  try {
    const stored: unknown = JSON.parse(read(keys.recent) ?? '[]')
    // `filter` makes a new array, which `newestFirst` may sort in place. Damaged entries are
    // dropped one by one, without losing the rest.
    return Array.isArray(stored) ? newestFirst(stored.filter(isRecentEntry), maxRecent) : []
  } catch {
    return [] // unreadable counts as empty
  }
}

function newestFirst(entries: RecentNodeEntry[], limit: number): RecentNodeEntry[] {
  // The sort is stable, so with equal times the entry that came first stays first, which is the
  // node just opened.
  return entries.sort((a, b) => b.openedAt - a.openedAt).slice(0, limit)
}

function isRecentEntry(value: unknown): value is RecentNodeEntry {
  // Destructuring null would throw, and `readRecentNodes` would then return an empty list because
  // of one bad entry.
  const { nodeId, openedAt } = (value ?? {}) as Partial<RecentNodeEntry>
  // JSON turns NaN into null, and a huge number parses as Infinity; neither could be sorted by
  // time.
  return typeof nodeId === 'string' && Number.isFinite(openedAt)
}

export function writeRecentNodes(entries: readonly RecentNodeEntry[]): void {
  // Cuts the list without sorting it, so callers must pass the newest entries first.
  write(keys.recent, JSON.stringify(entries.slice(0, maxRecent)))
}

/** Reads the list again each time, since other windows write it, too. */
export function rememberOpenedNode(nodeId: string): void {
  writeRecentNodes(recordRecentNode(readRecentNodes(), nodeId, Date.now()))
}

/** Adds a node to the list, or moves it to the front. */
function recordRecentNode(
  entries: readonly RecentNodeEntry[],
  id: string,
  now: number,
  limit = maxRecent,
): readonly RecentNodeEntry[] {
  const nodeId = id.trim()
  if (!nodeId) return entries
  // Removes the older entry of the same node, so an id occurs once: opening c in a, b, c gives c,
  // a, b.
  return newestFirst([{ nodeId, openedAt: now }, ...entries.filter((entry) => entry.nodeId !== nodeId)], limit)
}
