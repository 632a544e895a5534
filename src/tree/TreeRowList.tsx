import type { ReactNode, RefObject } from 'react'
import { VirtualRows } from '@/ui/VirtualRows'
import type { TreeRowEntry } from './model'

interface TreeRowListProps {
  label: string
  entries: readonly TreeRowEntry[]
  rowHeight: number
  scroller: RefObject<HTMLElement | null>
  /** The row that Tab leads to. It stays in the page wherever the list stands, as the fields of new nodes do. */
  tabStop: string | undefined
  row(entry: Extract<TreeRowEntry, { node: object }>): ReactNode
  /** The field that names a new node. */
  newRow(entry: Extract<TreeRowEntry, { node: null }>): ReactNode
}

/** One list of nodes, as the outline and the levels show them. */
export function TreeRowList({ label, entries, rowHeight, scroller, tabStop, row, newRow }: TreeRowListProps) {
  return (
    <div role="tree" aria-label={label}>
      <VirtualRows
        count={entries.length}
        rowHeight={rowHeight}
        scroller={scroller}
        kept={entries.flatMap(({ node }, index) => (!node || node.id === tabStop ? index : []))}
        row={(index) => {
          const entry = entries[index] as TreeRowEntry
          return entry.node ? row(entry) : newRow(entry)
        }}
      />
    </div>
  )
}
