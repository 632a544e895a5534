/*
 * Computes tab orders, neighbors and copy texts from the arguments alone, without changing them.
 * New orders come back as new arrays, and it is up to the caller to store them. Tabs are found by
 * their id, so an id should occur only once in a list.
 */
import type { Notebook } from '@/api/records'
import type { NoteTab } from '@/shell/store'
import { getNotebookPathNames } from '../notebookTree'

export interface DropTarget {
  tabId: string
  edge: 'before' | 'after'
}

export type CopyKind = 'copyWikiLink' | 'copyMarkdownLink' | 'copyTitle' | 'copyNoteId' | 'copyReadablePath'

/** The tab to activate when this one is closed: the next, or else the previous one. */
export function findNeighborTab(tabs: readonly NoteTab[], id: string): NoteTab | undefined {
  const index = tabs.findIndex((tab) => tab.id === id)
  // In [a, b, c], closing b gives c and closing c gives b. A single tab has no neighbor, so the
  // result is undefined.
  return index === -1 ? undefined : (tabs[index + 1] ?? tabs[index - 1])
}

/**
 * The side is the one that is kept, together with the tab itself: for b in [a, b, c], "left" gives
 * [a, b] and "right" gives [b, c]. The id has to be in the list.
 */
export function keepTabsBeside(tabs: readonly NoteTab[], id: string, side: 'left' | 'right'): NoteTab[] {
  const index = tabs.findIndex((tab) => tab.id === id)
  return side === 'left' ? tabs.slice(0, index + 1) : tabs.slice(index)
}

/** Returns the reordered tabs, or null if nothing changes. */
export function moveTab(tabs: readonly NoteTab[], id: string, dropTarget: DropTarget): NoteTab[] | null {
  const moved = tabs.find((tab) => tab.id === id)
  const rest = tabs.filter((tab) => tab !== moved)
  // The position counts in the list without the moved tab. Moving a after c in [a, b, c] leaves
  // [b, c], finds c at 1, inserts at 2 and gives [b, c, a]. A tab dropped on itself isn't found,
  // which gives null.
  const target = rest.findIndex(({ id }) => id === dropTarget.tabId)
  if (!moved || target === -1) return null
  const index = dropTarget.edge === 'before' ? target : target + 1
  return [...rest.slice(0, index), moved, ...rest.slice(index)]
}

export function textOfTab(kind: CopyKind, tab: NoteTab, untitled: string, notebooks: readonly Notebook[]): string {
  const title = tab.title || untitled
  switch (kind) {
    case 'copyWikiLink':
      return buildNoteWikiLink(tab, untitled)
    case 'copyMarkdownLink':
      return `[${escapeMarkdownLinkText(title)}](note:${tab.id})`
    case 'copyTitle':
      return title
    case 'copyNoteId':
      return tab.id
    case 'copyReadablePath':
      return [...getNotebookPathNames(notebooks, tab.notebookId), title].join(' / ')
  }
}

/**
 * A closing bracket would end the link text early, and a line break would split the link over two
 * lines.
 */
const escapeMarkdownLinkText = (text: string) => text.replace(/\r\n|\n/g, ' ').replaceAll(']', '\\]')

function buildNoteWikiLink(note: { id: string; title: string }, untitled: string): string {
  // The bar separates the id from the title, so a bar within the title is replaced by its
  // full-width form.
  return `[[note:${note.id}|${escapeMarkdownLinkText(note.title || untitled).replaceAll('|', '｜')}]]`
}
