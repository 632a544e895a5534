import type { Flag, Note } from '@/api/records'

export interface NoteTab {
  id: string
  title: string
  notebookId?: string
  workspaceId?: string | null
  contentFormat?: Note['contentFormat']
  isLocked?: Flag
  isTrashed?: Flag
  updatedAt?: string
  pinned?: boolean
}

const maxTabs = 12

export function sortTabsPinnedFirst(tabs: readonly NoteTab[]): NoteTab[] {
  return [...tabs.filter(({ pinned }) => pinned), ...tabs.filter(({ pinned }) => !pinned)]
}

/** Limits the tabs to `maxTabs`. Removes the first unpinned tabs, then pinned ones, but never that of the open note. */
export function trimNoteTabs(tabs: NoteTab[], activeNoteId: string | null | undefined): NoteTab[] {
  let kept = tabs
  while (kept.length > maxTabs) {
    const others = kept.filter(({ id }) => id !== activeNoteId)
    const removedTab = others.find(({ pinned }) => !pinned) ?? others[0]
    if (!removedTab) return kept.slice(-maxTabs)
    kept = kept.filter((tab) => tab !== removedTab)
  }
  return kept
}
