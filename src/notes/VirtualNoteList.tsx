import clsx from 'clsx'
import { type ComponentProps, type ReactNode, type RefObject, useEffect, useLayoutEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import type { NoteListItem } from '@/api/records'
import { prefetchNoteIcons } from './icons/noteIcons'
import { NoteCard, type NoteCardProps } from './NoteCard'
import type { DropPlace } from './reorder'
import { focusCardInSight } from './useNoteListKeys'

type SharedCardProps = Pick<NoteCardProps, 'draggable' | 'canReorder' | 'dragHint' | 'searchQuery' | 'isTimeShown'>

interface VirtualNoteListProps extends SharedCardProps, Omit<ComponentProps<'div'>, 'draggable'> {
  notes: readonly NoteListItem[]
  /** The list scrolls to its top when this changes. */
  query: string
  scroller: RefObject<HTMLDivElement | null>
  activeNoteId: string | null
  contextNoteId: string | null
  draggedNoteId: string | null
  dropPlace: DropPlace | null
  selectedIds: ReadonlySet<string>
  sharedIds: ReadonlySet<string>
  /** Folder labels by notebook id. Without them, cards are less high. */
  notebookLabels?: ReadonlyMap<string, string>
  unknownNotebook: string
  /** Shown when there are no rows. */
  children?: ReactNode
}

/** Lists with more rows render only the visible ones. */
const maxWhole = 100
const overscan = 8
/** Rows rendered outside the visible area per step after a jump; all at once would delay scrolling. */
const step = 2
/** Milliseconds between two steps. */
const delay = 30
const iconRows = 50
const heights = { plain: 90, labelled: 104 }
const firstHeight = 600

export function VirtualNoteList({
  notes,
  query,
  scroller,
  activeNoteId,
  contextNoteId,
  draggedNoteId,
  dropPlace,
  selectedIds,
  sharedIds,
  notebookLabels,
  unknownNotebook,
  draggable,
  canReorder,
  dragHint,
  searchQuery,
  isTimeShown,
  children,
  ...rest
}: VirtualNoteListProps) {
  const { t } = useTranslation()
  const isVirtual = notes.length > maxWhole
  const rowHeight = notebookLabels ? heights.labelled : heights.plain
  const sight = useRowsInSight(scroller, rowHeight, isVirtual)
  const { first, end } = isVirtual ? windowOf(sight, notes.length, sight.beside) : { first: 0, end: notes.length }

  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls to the top when the query changes
  useLayoutEffect(() => {
    if (scroller.current) scroller.current.scrollTop = 0
  }, [query, scroller])

  const part = Math.floor(first / iconRows)
  useEffect(() => {
    if (!isVirtual) return
    const around = notes.slice(Math.max(0, part - 1) * iconRows, (part + 3) * iconRows)
    prefetchNoteIcons(around.map(({ id }) => id))
  }, [notes, part, isVirtual])

  const cards = { t, draggable, canReorder, dragHint, searchQuery, isTimeShown }
  return (
    <div
      {...rest}
      ref={scroller}
      data-note-list-scroll-viewport={isVirtual ? 'virtual' : undefined}
      className="min-h-0 flex-1 overflow-y-auto overflow-x-hidden overscroll-contain px-2 pb-2 outline-none max-md:pb-32"
    >
      <div style={isVirtual ? { height: notes.length * rowHeight } : undefined}>
        <div
          style={isVirtual ? { transform: `translateY(${first * rowHeight}px)` } : undefined}
          className={clsx(!isVirtual && 'animate-fade-in')}
        >
          {notes.slice(first, end).map((note) => (
            <NoteCard
              key={note.id}
              {...cards}
              note={note}
              active={note.id === activeNoteId}
              isContextTarget={note.id === contextNoteId}
              isDragged={note.id === draggedNoteId}
              dropSide={note.id === dropPlace?.noteId ? (dropPlace.isAfter ? 'after' : 'before') : undefined}
              selected={selectedIds.has(note.id)}
              isShared={sharedIds.has(note.id)}
              notebookLabel={notebookLabels && (notebookLabels.get(note.notebookId) ?? unknownNotebook)}
            />
          ))}
        </div>
      </div>
      {children}
    </div>
  )
}

interface RowsInSight {
  from: number
  to: number
}

export function windowOf({ from, to }: RowsInSight, count: number, beside = overscan): { first: number; end: number } {
  const end = Math.min(count, to + beside)
  return { first: Math.max(0, Math.min(from, end) - beside), end }
}

export function rowsInSight(top: number, height: number, rowHeight: number): RowsInSight {
  return { from: Math.floor(top / rowHeight), to: Math.ceil((top + height) / rowHeight) }
}

function useRowsInSight(
  scroller: RefObject<HTMLDivElement | null>,
  rowHeight: number,
  isVirtual: boolean,
): RowsInSight & { beside: number } {
  const [sight, setSight] = useState(() => ({ ...rowsInSight(0, firstHeight, rowHeight), beside: overscan }))
  useEffect(() => {
    const box = scroller.current
    if (!box || !isVirtual) return
    const update = () => {
      const next = rowsInSight(box.scrollTop, box.clientHeight, rowHeight)
      setSight((before) => {
        if (before.from === next.from && before.to === next.to) return before
        const isNear = next.from <= before.to && next.to >= before.from
        return { ...next, beside: isNear ? Math.min(overscan, before.beside + step) : 0 }
      })
    }
    /** Renders within the same frame, because rows that appear one frame late cause a white flash. */
    const follow = () => {
      const hadKeyboard = box.contains(document.activeElement)
      flushSync(update)
      if (hadKeyboard && !box.contains(document.activeElement)) focusCardInSight(box)
    }
    update()
    const sizes = new ResizeObserver(update)
    sizes.observe(box)
    box.addEventListener('scroll', follow, { passive: true })
    return () => {
      sizes.disconnect()
      box.removeEventListener('scroll', follow)
    }
  }, [scroller, rowHeight, isVirtual])

  useEffect(() => {
    if (sight.beside === overscan) return
    const grow = () => setSight((before) => ({ ...before, beside: Math.min(overscan, before.beside + step) }))
    const growing = setTimeout(grow, delay)
    return () => clearTimeout(growing)
  }, [sight])

  return sight
}
