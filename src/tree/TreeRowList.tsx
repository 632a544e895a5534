import type { ReactNode, RefObject } from 'react'
import { VirtualRows } from '@/ui/VirtualRows'
import type { TreeRowEntry } from './model'

interface TreeRowListProps {
  label: string
  entries: readonly TreeRowEntry[]
  rowHeight: number
  scroller: RefObject<HTMLElement | null>
  /** The row in the tab order. It is always rendered, wherever the list is scrolled; so are fields of new nodes. */
  tabStop: string | undefined
  row(entry: Extract<TreeRowEntry, { node: object }>): ReactNode
  newRow(entry: Extract<TreeRowEntry, { node: null }>): ReactNode
}

/** A virtual list of nodes, used by both views. */
export function TreeRowList({ label, entries, rowHeight, scroller, tabStop, row, newRow }: TreeRowListProps) {
  return (
    <div role="tree" aria-label={label}>
      <VirtualRows
        count={entries.length}
        rowHeight={rowHeight}
        scroller={scroller}
        alwaysRendered={entries.flatMap(({ node }, index) => (!node || node.id === tabStop ? index : []))}
        row={(index) => {
          const entry = entries[index] as TreeRowEntry
          return entry.node ? row(entry) : newRow(entry)
        }}
      />
    </div>
  )
}
