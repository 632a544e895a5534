/*
 * Turns mouse drags and long presses on a handle into a new note order. Both ways keep the dragged
 * note and the drop target in React state, which the list can use to show them, and end in the
 * same plan and save. Saving shows the new order at once, then sends it to the server, and reloads
 * if that fails. A touch runs through `startTouch`, `pickUp`, `moveTouch` and `endTouch` or
 * `cancelTouch`; the module variable `touch` links these steps with the scroll blocker on the
 * handle.
 */
import { type DragEvent, type TouchEvent, useMemo, useState } from 'react'
import { api } from '@/api'
import type { NoteListItem } from '@/api/records'
import { t } from '@/i18n'
import { useLatest } from '@/lib/useLatest'
import { putSortOrders } from '@/offline'
import { toast } from '@/shell/feedback'
import { useAppActions, useAppSnapshot } from '@/shell/store'
import { refusalText } from '@/workspace/workspaces'
import { type DropTarget, type ManualReorderPlan, planManualReorder } from './reorder'

const noteDragType = 'application/x-sorna-note'

/** A touch on a handle. Only a long press starts to drag; any other movement scrolls the list. */
let touch: { noteId: string; isDragging: boolean } | null = null

/**
 * Is `false` where `matchMedia` doesn't exist.
 */
export const isCoarsePointer = () => window.matchMedia?.('(pointer: coarse)').matches ?? false

/**
 * Accepts any element inside a card. An empty id counts as none.
 */
export function noteIdOf(target: EventTarget | null): string | null {
  return (target instanceof Element && target.closest<HTMLElement>('[data-note-id]')?.dataset.noteId) || null
}

/** Ref of a handle: keeps the list from scrolling while its note is dragged. React's own listeners are passive. */
export function preventScrollWhileDragging(handle: HTMLElement | null): void {
  // Reads `touch` at the time of the event, so the list still scrolls until the long press has
  // picked the note up.
  const prevent = (event: Event) => touch?.isDragging && event.preventDefault()
  handle?.addEventListener('touchmove', prevent, { passive: false })
}

interface NoteReorderOptions {
  rows: NoteListItem[]
  canReorder: boolean
  reload(): Promise<void>
}

/** Reorders notes by dragging them with the mouse, or by holding their handle on touch screens. */
export function useNoteReorder(options: NoteReorderOptions) {
  const { setNotes } = useAppActions()
  const getState = useAppSnapshot()
  const [dragged, setDragged] = useState<{ id: string | null; target: DropTarget | null }>({
    id: null,
    target: null,
  })
  // The handlers are created once and would otherwise keep seeing the rows and drag state of the
  // first render.
  const latest = useLatest({ ...options, dragged })

  const handlers = useMemo(() => {
    const updateDrag = (id: string | null, target: DropTarget | null) =>
      setDragged((before) => {
        // Returning the same object lets React skip a render; `dragover` keeps firing even while
        // the pointer rests.
        const isSame = before.target?.noteId === target?.noteId && before.target?.isAfter === target?.isAfter
        return before.id === id && isSame ? before : { id, target }
      })
    const isLocked = (id: string) => !!latest.current.rows.find((note) => note.id === id)?.isLocked
    const plan = (target: DropTarget | null): ManualReorderPlan | null => {
      // `canReorder` is checked again because it may have changed during the drag.
      const { rows, dragged, canReorder } = latest.current
      return canReorder ? planManualReorder(rows, dragged.id, target) : null
    }
    const save = async ({ notes, items }: ManualReorderPlan) => {
      const moved = new Set(items.map(({ id }) => id))
      // The same notes as they were before the move, with their old positions.
      const previousRows = latest.current.rows.filter(({ id }) => moved.has(id))
      // The store also holds notes of locked folders, which the rows don't include.
      const shown = new Set(notes.map(({ id }) => id))
      // Shows the new order before the server has answered.
      setNotes([...notes, ...getState().notes.filter(({ id }) => !shown.has(id))])
      try {
        const { isJoined: isMerged } = await api.reorderNotes(items, previousRows)
        // After a merge, the positions planned here may not be the final ones, so the list is
        // reloaded instead of storing them.
        if (isMerged) await latest.current.reload()
        else void putSortOrders(items)
        toast.success(t('notes.reorder.saved'))
      } catch (error) {
        console.error('Failed to reorder notes:', error)
        toast.error(refusalText(error, t('notes.reorder.failed')))
        // Replaces the order that was shown too early.
        await latest.current.reload()
      }
    }
    return {
      onDragStart: (event: DragEvent) => {
        const id = noteIdOf(event.target)
        if (!id || !latest.current.canReorder) return
        if (isLocked(id)) {
          // Cancels the browser's drag.
          event.preventDefault()
          return
        }
        event.dataTransfer.effectAllowed = 'move'
        // The handlers here take the id from the state instead, because browsers hide the drag
        // data until the drop.
        event.dataTransfer.setData(noteDragType, id)
        event.dataTransfer.setData('text/plain', id)
        updateDrag(id, null)
      },
      onDragOver: (event: DragEvent) => {
        const { id } = latest.current.dragged
        const target = findDropTarget(event)
        if (!id || !target) return
        // Without this, the browser wouldn't allow a drop here.
        event.preventDefault()
        const { rows } = latest.current
        const [from, to] = [id, target.noteId].map((noteId) => rows.find(({ id }) => id === noteId))
        // Compares only the pin state. A note of another notebook still accepts the drop, so that
        // `onDrop` can explain why nothing moved.
        const isPossible = from && to && !!from.isPinned === !!to.isPinned
        event.dataTransfer.dropEffect = isPossible ? 'move' : 'none'
        updateDrag(id, isPossible && from !== to ? target : null)
      },
      onDragEnd: () => updateDrag(null, null),
      onDrop: (event: DragEvent) => {
        const { rows, dragged } = latest.current
        const target = findDropTarget(event)
        if (!dragged.id) return
        event.preventDefault()
        // Comes before the reset, because `plan` needs the dragged id from the state.
        const next = plan(target)
        updateDrag(null, null)
        if (next) void save(next)
        else {
          const notebookOf = (id?: string | null) => rows.find((note) => note.id === id)?.notebookId
          const [from, to] = [notebookOf(dragged.id), notebookOf(target?.noteId)]
          if (from && to && from !== to) toast.warning(t('notes.reorder.acrossNotebooks'))
        }
      },

      startTouch: ({ target, touches }: TouchEvent): void => {
        updateDrag(null, null)
        const isOnHandle = target instanceof Element && target.closest('[data-drag-handle]') !== null
        // A second finger makes the count 2, which ends a running drag without saving.
        const noteId = isOnHandle && touches.length === 1 && latest.current.canReorder && noteIdOf(target)
        touch = noteId && !isLocked(noteId) ? { noteId, isDragging: false } : null
      },
      /** Called after a long press. Returns `true` if it was on a handle, whose note now follows the finger. */
      pickUp: (): boolean => {
        if (!touch) return false
        touch.isDragging = true
        updateDrag(touch.noteId, null)
        return true
      },
      moveTouch: (event: TouchEvent): void => {
        const finger = event.touches[0]
        if (!touch?.isDragging || !finger) return
        // The list isn't pulled down meanwhile.
        event.stopPropagation()
        // Searches inside the element that has this handler, so that element must contain the
        // cards.
        updateDrag(touch.noteId, findDropTargetAt(event.currentTarget, finger.clientY, touch.noteId))
      },
      endTouch: (): void => {
        const wasDragging = touch?.isDragging
        touch = null
        if (!wasDragging) return
        // Uses the target of the last move. After a long press without a move it is `null`, and
        // nothing is saved.
        const next = plan(latest.current.dragged.target)
        updateDrag(null, null)
        if (next) void save(next)
      },
      cancelTouch: (): void => {
        touch = null
        updateDrag(null, null)
      },
    }
  }, [setNotes, getState])

  return { draggedNoteId: dragged.id, target: dragged.target, handlers }
}

function findDropTarget({ target, clientY }: DragEvent): DropTarget | null {
  const card = target instanceof Element ? target.closest<HTMLElement>('[data-note-id]') : null
  return card && toDropTarget(card, clientY)
}

/**
 * In a card from 100 to 160, a `y` of 130 means before and 131 means after.
 */
function toDropTarget(card: HTMLElement, y: number): DropTarget {
  const { top, bottom } = card.getBoundingClientRect()
  return { noteId: card.dataset.noteId ?? '', isAfter: y > (top + bottom) / 2 }
}

/**
 * Goes by coordinates, because the target of a touch event stays the element where the touch
 * began. Only the height counts, so the finger may be beside the card. Where two cards meet, the
 * lower one is taken.
 */
function findDropTargetAt(list: Element, y: number, exceptId: string): DropTarget | null {
  const card = [...list.querySelectorAll<HTMLElement>('[data-note-id]')].find((element) => {
    const { top, bottom } = element.getBoundingClientRect()
    return element.dataset.noteId !== exceptId && top <= y && y < bottom
  })
  return card ? toDropTarget(card, y) : null
}
