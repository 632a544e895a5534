/*
 * Offers a grid in a toolbar popover on which the size of a new table is marked and chosen.
 * Pointer and arrow keys write the same `size` state, which colours the cells and feeds the text
 * below them; zero rows mean that nothing is marked. A click on a cell, a drag released on another
 * cell, and Enter or space all end in `pick`, which inserts the table.
 */
import clsx from 'clsx'
import { Table2 } from 'lucide-react'
import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { clamp } from '@/lib/clamp'
import { insertTableOfSize } from '../commands/insertBlocks'
import { useRichTextEditor } from '../editorContext'
import { ToolbarPopover } from '../ui/ToolbarPopover'
import type { TableSize } from './tableSize'
import '../texts'

/**
 * The drawn grid, readSize and the arrow keys share both limits, so a marked size always matches a
 * visible cell.
 */
const maxRows = 8
const maxCols = 10
const noSize: TableSize = { rows: 0, cols: 0 }

/** The part of the grid up to the pointer. Touch events always have the pressed cell as their target. */
function readSize({ clientX, clientY, currentTarget }: PointerEvent): TableSize {
  // Measures the grid, on which the handlers sit, not the cell below the pointer. In a grid 200 px
  // wide, a pointer 50 px from the left gives 50 / 200 * 10 = 2.5, rounded up to column 3.
  const { left, top, width, height } = currentTarget.getBoundingClientRect()
  const rows = Math.ceil(((clientY - top) / height) * maxRows)
  const cols = Math.ceil(((clientX - left) / width) * maxCols)
  // A drag can leave the grid and still send events. Positions beyond an edge give no size, so
  // releasing there inserts nothing.
  return rows > 0 && rows <= maxRows && cols > 0 && cols <= maxCols ? { rows, cols } : noSize
}

/** A grid to choose the size of a new table by mouse, touch or arrow keys. */
export function TableSizePicker() {
  const { t } = useTranslation()
  const { session } = useRichTextEditor()
  const [size, setSize] = useState(noSize)
  const { rows, cols } = size
  // Where the press began, to be compared on release. A ref is enough because nothing on screen
  // depends on it.
  const pressed = useRef(noSize)
  return (
    <ToolbarPopover title={t('tiptap.insertTable')} icon={<Table2 />}>
      {(close) => {
        // Clears the mark before closing, so that the grid starts empty when it is opened again.
        const pick = (rows: number, cols: number) => {
          setSize(noSize)
          close()
          insertTableOfSize(session, rows, cols)
        }
        const handleKey = (event: KeyboardEvent) => {
          // Rows and columns to add for an arrow key; undefined for other keys.
          const step = { ArrowUp: [-1, 0], ArrowDown: [1, 0], ArrowLeft: [0, -1], ArrowRight: [0, 1] }[event.key]
          if (step) {
            const [down = 0, right = 0] = step
            // From the empty state the first arrow marks 1 × 1, whatever its direction. From 2 ×
            // 3, ArrowDown leads to 3 × 3, and at an edge the size stays as it is.
            setSize({
              rows: clamp(rows + (rows ? down : 1), 1, maxRows),
              cols: clamp(cols + (cols ? right : 1), 1, maxCols),
            })
          } else if ((event.key === 'Enter' || event.key === ' ') && rows) pick(rows, cols)
          else return
          // Reached only for keys handled above: it keeps the arrows and the space bar from
          // scrolling the page. Other keys, such as Tab, return earlier and keep their effect.
          event.preventDefault()
        }
        return (
          <>
            {/* biome-ignore lint/a11y/useSemanticElements: the grid is one control with a label of its own */}
            <div
              role="group"
              // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys work here
              tabIndex={0}
              aria-label={t('tiptap.tablePickerHint')}
              onKeyDown={handleKey}
              onPointerDown={(event) => {
                // The press marks the size at once, since a finger sends no movement beforehand.
                pressed.current = readSize(event)
                setSize(pressed.current)
              }}
              onPointerMove={(event) => setSize(readSize(event))}
              onPointerUp={(event) => {
                // A press on 1 × 1 released on 3 × 4 picks 3 × 4 here. A release on the pressed
                // cell is left to its onClick; picking in both places would insert two tables.
                const { rows, cols } = readSize(event)
                // Otherwise the cell is clicked.
                if (rows && (rows !== pressed.current.rows || cols !== pressed.current.cols)) pick(rows, cols)
              }}
              onPointerLeave={() => setSize(noSize)}
              style={{ gridTemplateColumns: `repeat(${maxCols}, 18px)` }}
              className="grid touch-none gap-px rounded outline-offset-4"
            >
              {Array.from({ length: maxRows * maxCols }, (_, index) => {
                // The cells run row by row: index 23 is row 3, column 4.
                const row = Math.floor(index / maxCols) + 1
                const col = (index % maxCols) + 1
                // The cells are left out of the Tab order, so the grid is a single stop for the
                // keyboard and the arrow keys work inside it.
                return (
                  <button
                    key={`${row}:${col}`}
                    type="button"
                    tabIndex={-1}
                    aria-label={`${row} × ${col}`}
                    onClick={() => pick(row, col)}
                    className={clsx(
                      'size-[18px] rounded-[3px] border',
                      row <= rows && col <= cols ? 'border-accent bg-accent/25' : 'border-line-strong',
                    )}
                  />
                )
              })}
            </div>
            <p aria-live="polite" className="pt-2 text-center text-sm text-tertiary tabular-nums">
              {rows ? `${rows} × ${cols}` : t('tiptap.tablePickerHint')}
            </p>
          </>
        )
      }}
    </ToolbarPopover>
  )
}
