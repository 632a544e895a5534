import type { Flag, Note } from '@/api/records'

/** An open tab: what its label and its menu need, without the note's text. */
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

/** Tabs keep their order inside two groups: pinned first, then the rest. */
export function sortTabsPinnedFirst(tabs: readonly NoteTab[]): NoteTab[] {
  return [...tabs.filter(({ pinned }) => pinned), ...tabs.filter(({ pinned }) => !pinned)]
}

/** Too many tabs: the first unpinned one goes, or else the first pinned one, but never that of the open note. */
export function trimNoteTabs(tabs: NoteTab[], activeNoteId: string | null | undefined): NoteTab[] {
  let kept = tabs
  while (kept.length > maxTabs) {
    const others = kept.filter(({ id }) => id !== activeNoteId)
    const surplus = others.find(({ pinned }) => !pinned) ?? others[0]
    if (!surplus) return kept.slice(-maxTabs)
    kept = kept.filter((tab) => tab !== surplus)
  }
  return kept
}
