import { createContext } from 'react'

export interface PreviewContextValue {
  /** Ids of headings, by source position. */
  headingIds: ReadonlyMap<number, string>
  scrollToAnchor(id: string): void
  /** `pos` is the position of the list item. Without this, tasks can't be checked. */
  onTaskChange?(pos: number, checked: boolean): void
}

export const PreviewContext = createContext<PreviewContextValue>({
  headingIds: new Map(),
  scrollToAnchor: () => {},
})

export const SegmentStartContext = createContext(0)
/** The list item of a checkbox: its source position, and the id of its text, which labels the checkbox. */
export const TaskItemContext = createContext<{ position?: number; id: string } | null>(null)
