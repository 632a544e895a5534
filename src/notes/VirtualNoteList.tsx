/*
 * Renders a scrollable list of note cards, in full up to 100 rows and as a moving window beyond
 * that. The window relies on a fixed row height: scroll position and viewport height give the
 * range of visible rows, extra rows are added on both sides, and the cards are shifted down inside
 * a container as high as the whole list. Each scroll event updates the range synchronously. After
 * a jump, the extra rows are added in steps by timers.
 */
import clsx from 'clsx'
import { type ComponentProps, type ReactNode, type RefObject, useEffect, useLayoutEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import type { NoteListItem } from '@/api/records'
import { prefetchNoteIcons } from './icons/noteIcons'
import { NoteCard, type NoteCardProps } from './NoteCard'
import { focusFirstVisibleCard } from './noteListFocus'
import type { DropTarget } from './reorder'

type SharedCardProps = Pick<NoteCardProps, 'draggable' | 'canReorder' | 'dragHint' | 'searchQuery' | 'isTimeShown'>

interface VirtualNoteListProps extends SharedCardProps, Omit<ComponentProps<'div'>, 'draggable'> {
  notes: readonly NoteListItem[]
  /** The list scrolls to its top when this changes. */
  query: string
  scroller: RefObject<HTMLDivElement | null>
  activeNoteId: string | null
  contextNoteId: string | null
  draggedNoteId: string | null
  dropTarget: DropTarget | null
  selectedIds: ReadonlySet<string>
  sharedIds: ReadonlySet<string>
  /** Folder labels by notebook id. Without them, cards are less high. */
  notebookLabels?: ReadonlyMap<string, string>
  /**
   * Label for notes whose notebook is missing from `notebookLabels`. Not used when there are no
   * labels at all.
   */
  unknownNotebook: string
  /** Shown when there are no rows. */
  children?: ReactNode
}

/** Lists with more rows render only the visible ones. */
const maxRenderedRows = 100
const maxOverscan = 8
/** Rows rendered outside the visible area per step after a jump; all at once would delay scrolling. */
const overscanStep = 2
/** Milliseconds between two steps. */
const overscanDelay = 30
const iconBatchSize = 50
/**
 * Pixels per row. They must match the real height of a card, since each position is a multiple of
 * them: plain row 200 starts at 18000.
 */
const rowHeights = { plain: 90, labelled: 104 }
/**
 * Assumed until the scroller is measured. With plain rows, 600 / 90 gives rows 0 to 6.
 */
const initialHeight = 600

export function VirtualNoteList({
  notes,
  query,
  scroller,
  activeNoteId,
  contextNoteId,
  draggedNoteId,
  dropTarget,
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
  const isVirtual = notes.length > maxRenderedRows
  const rowHeight = notebookLabels ? rowHeights.labelled : rowHeights.plain
  const visibleRows = useVisibleRows(scroller, rowHeight, isVirtual)
  const { first, end } = isVirtual
    ? getRenderedRange(visibleRows, notes.length, visibleRows.overscan)
    : { first: 0, end: notes.length }

  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls to the top when the query changes
  useLayoutEffect(() => {
    // Done in a layout effect, so the new list is never painted at the old scroll position.
    if (scroller.current) scroller.current.scrollTop = 0
  }, [query, scroller])

  // Changes once per 50 rows, so scrolling doesn't start a prefetch for each row. With `first` at
  // 130 the batch is 2, and the notes from index 50 to 249 are prefetched: one batch before, the
  // current one and two after.
  const iconBatch = Math.floor(first / iconBatchSize)
  useEffect(() => {
    if (!isVirtual) return
    const nearbyNotes = notes.slice(Math.max(0, iconBatch - 1) * iconBatchSize, (iconBatch + 3) * iconBatchSize)
    prefetchNoteIcons(nearbyNotes.map(({ id }) => id))
  }, [notes, iconBatch, isVirtual])

  const sharedCardProps = { t, draggable, canReorder, dragHint, searchQuery, isTimeShown }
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
              {...sharedCardProps}
              note={note}
              active={note.id === activeNoteId}
              isContextTarget={note.id === contextNoteId}
              isDragged={note.id === draggedNoteId}
              dropSide={note.id === dropTarget?.noteId ? (dropTarget.isAfter ? 'after' : 'before') : undefined}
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

interface VisibleRows {
  from: number
  to: number
}

export function getRenderedRange(
  { from, to }: VisibleRows,
  count: number,
  overscan = maxOverscan,
): { first: number; end: number } {
  // `end` is exclusive. Rows 20 to 27 of 1000 with 8 extra rows give 12 to 35. If the list has
  // shrunk to 10 rows before the scroll position is updated, `end` is 10 and `first` is 2, so the
  // range never starts behind its end.
  const end = Math.min(count, to + overscan)
  return { first: Math.max(0, Math.min(from, end) - overscan), end }
}

export function getVisibleRows(top: number, height: number, rowHeight: number): VisibleRows {
  // Rounds outwards, so that partly visible rows are included. A top of 100 and a height of 600
  // with rows of 90 give `from` 1 and an exclusive `to` of 8.
  return { from: Math.floor(top / rowHeight), to: Math.ceil((top + height) / rowHeight) }
}

function useVisibleRows(
  scroller: RefObject<HTMLDivElement | null>,
  rowHeight: number,
  isVirtual: boolean,
): VisibleRows & { overscan: number } {
  const [visibleRows, setVisibleRows] = useState(() => ({
    ...getVisibleRows(0, initialHeight, rowHeight),
    overscan: maxOverscan,
  }))
  useEffect(() => {
    const scrollElement = scroller.current
    if (!scrollElement || !isVirtual) return
    const update = () => {
      const next = getVisibleRows(scrollElement.scrollTop, scrollElement.clientHeight, rowHeight)
      setVisibleRows((before) => {
        // Returning the same object skips the render and leaves the timer for the next step
        // running.
        if (before.from === next.from && before.to === next.to) return before
        // True if the old and new ranges overlap or touch. From rows 0 to 7, a move to 5 to 12 is
        // near and adds a step of extra rows, while a jump to 300 to 307 starts with none, so just
        // the visible rows are rendered at first.
        const isNear = next.from <= before.to && next.to >= before.from
        return { ...next, overscan: isNear ? Math.min(maxOverscan, before.overscan + overscanStep) : 0 }
      })
    }
    /** Renders within the same frame, because rows that appear one frame late cause a white flash. */
    const onScroll = () => {
      // Asked before the update, because the focused card may leave the window and be removed,
      // which takes the focus out of the list. Without the repair below, keyboard users would lose
      // their place.
      const hadFocus = scrollElement.contains(document.activeElement)
      flushSync(update)
      if (hadFocus && !scrollElement.contains(document.activeElement)) focusFirstVisibleCard(scrollElement)
    }
    // Replaces the assumed height by the measured one and picks up the current scroll position.
    update()
    const resizeObserver = new ResizeObserver(update)
    resizeObserver.observe(scrollElement)
    scrollElement.addEventListener('scroll', onScroll, { passive: true })
    return () => {
      resizeObserver.disconnect()
      scrollElement.removeEventListener('scroll', onScroll)
    }
  }, [scroller, rowHeight, isVirtual])

  useEffect(() => {
    // After a jump the extra rows grow from 0 to 2, 4, 6 and 8, one step per timer. Each step
    // stores a new object, which runs this effect again until the maximum is reached.
    if (visibleRows.overscan === maxOverscan) return
    const increaseOverscan = () =>
      setVisibleRows((before) => ({
        ...before,
        overscan: Math.min(maxOverscan, before.overscan + overscanStep),
      }))
    const timer = setTimeout(increaseOverscan, overscanDelay)
    return () => clearTimeout(timer)
  }, [visibleRows])

  return visibleRows
}
