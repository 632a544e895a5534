import { createContext } from 'react'

/** What the elements of a preview need to know of the text around them. */
export interface PreviewContextValue {
  /** Ids of headings, by source position. */
  headingIds: ReadonlyMap<number, string>
  scrollToAnchor(id: string): void
  /** `pos` is where the task's list item begins. Missing: boxes can't be ticked. */
  onTaskChange?(pos: number, checked: boolean): void
}

export const PreviewContext = createContext<PreviewContextValue>({
  headingIds: new Map(),
  scrollToAnchor: () => {},
})

/** Where the piece of text begins that is being drawn. */
export const SegmentStart = createContext(0)
/** The list item around a task box: its source position, and the id under which its text names the box. */
export const TaskOfBox = createContext<{ position?: number; id: string } | null>(null)
