import { readChoice, writeChoice } from '@/lib/choices'
import { announce } from '@/lib/events'
import { type TreeSortMode, treeSortModes } from './model'
import { announceTreeChange } from './treeEvents'

/** What this device remembers about its trees. Without storage everything reads as its default. */

export type DesktopTreeViewMode = 'quick' | 'tree'
export type MobileTreeViewMode = 'navigator' | 'tree'

const keys = {
  sort: 'sorna.knowledgeTree.sort',
  navigatorSort: 'sorna.mobileKnowledgeTree.sort.v1',
  recent: 'sorna.mobileKnowledgeTree.recent.v1',
  desktopViewMode: 'sorna.desktopKnowledgeTree.viewMode.v1',
  mobileViewMode: 'sorna.mobileKnowledgeTree.viewMode.v1',
  mobileCompact: 'sorna.mobileKnowledgeTree.compact.v1',
}

function oneOf<T extends string>(choices: readonly T[], stored: string | null, fallback: T): T {
  return choices.find((choice) => choice === stored) ?? fallback
}

export const getTreeSortMode = () => oneOf(treeSortModes, readChoice(keys.sort), 'manual')

export function setTreeSortMode(mode: TreeSortMode): void {
  writeChoice(keys.sort, mode)
  announce('sorna:knowledge-tree-sort-changed', { mode })
  announceTreeChange('sort-mode-changed')
}

export const getNavigatorSortMode = () => oneOf(treeSortModes, readChoice(keys.navigatorSort), 'updated-desc')
export const setNavigatorSortMode = (mode: TreeSortMode) => writeChoice(keys.navigatorSort, mode)

export const getDesktopTreeViewMode = () =>
  oneOf<DesktopTreeViewMode>(['quick', 'tree'], readChoice(keys.desktopViewMode), 'tree')

export function setDesktopTreeViewMode(mode: DesktopTreeViewMode): void {
  writeChoice(keys.desktopViewMode, mode)
  announce('sorna:desktop-knowledge-tree-view-mode-changed', { mode })
}

export const getMobileTreeViewMode = () =>
  oneOf<MobileTreeViewMode>(['navigator', 'tree'], readChoice(keys.mobileViewMode), 'navigator')

export function setMobileTreeViewMode(mode: MobileTreeViewMode): void {
  writeChoice(keys.mobileViewMode, mode)
  announce('sorna:mobile-knowledge-tree-view-mode-changed', { mode })
}

export const isMobileTreeCompact = () => readChoice(keys.mobileCompact) === 'true'

export function setMobileTreeCompact(compact: boolean): void {
  writeChoice(keys.mobileCompact, String(compact))
  announce('sorna:mobile-knowledge-tree-compact-changed', { compact })
}

export interface RecentNodeEntry {
  nodeId: string
  /** Milliseconds since the epoch. */
  openedAt: number
}

const recentCap = 100

const newestFirst = (entries: RecentNodeEntry[], cap: number) =>
  entries.sort((a, b) => b.openedAt - a.openedAt).slice(0, cap)

export function readRecentNodes(): RecentNodeEntry[] {
  try {
    const stored: unknown = JSON.parse(readChoice(keys.recent) ?? '[]')
    return Array.isArray(stored) ? newestFirst(stored.filter(isRecentEntry), recentCap) : []
  } catch {
    return [] // unreadable counts as empty
  }
}

function isRecentEntry(value: unknown): value is RecentNodeEntry {
  const { nodeId, openedAt } = (value ?? {}) as Partial<RecentNodeEntry>
  return typeof nodeId === 'string' && Number.isFinite(openedAt)
}

export function writeRecentNodes(entries: readonly RecentNodeEntry[]): void {
  writeChoice(keys.recent, JSON.stringify(entries.slice(0, recentCap)))
}

/** The list with one more opened node, each node once. */
export function recordRecentNode(
  entries: readonly RecentNodeEntry[],
  id: string,
  now: number,
  cap = recentCap,
): readonly RecentNodeEntry[] {
  const nodeId = id.trim()
  if (!nodeId) return entries
  return newestFirst([{ nodeId, openedAt: now }, ...entries.filter((entry) => entry.nodeId !== nodeId)], cap)
}
