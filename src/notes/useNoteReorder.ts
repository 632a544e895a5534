import { type DragEvent, type TouchEvent, useMemo, useState } from 'react'
import { api } from '@/api'
import type { NoteListItem } from '@/api/records'
import { t } from '@/i18n'
import { useLatest } from '@/lib/useLatest'
import { toast } from '@/shell/feedback'
import { useAppActions, useAppSnapshot } from '@/shell/store'
import { type ManualReorderPlan, planManualReorder } from './reorder'

const noteDragType = 'application/x-sorna-note'
const minDrag = 10

export const isCoarsePointer = () => window.matchMedia?.('(pointer: coarse)').matches ?? false

export function noteIdOf(target: EventTarget | null): string | null {
  return (target instanceof Element && target.closest<HTMLElement>('[data-note-id]')?.dataset.noteId) || null
}

interface NoteReorderOptions {
  rows: NoteListItem[]
  canReorder: boolean
  /** The list shows only some of a notebook's notes. */
  isPartial: boolean
  reload(): Promise<void>
}

/** Notes are put elsewhere by the mouse, or by a finger on a card's handle. */
export function useNoteReorder(options: NoteReorderOptions) {
  const { setNotes } = useAppActions()
  const getState = useAppSnapshot()
  const [dragged, setDragged] = useState<{ id: string | null; over: string | null }>({ id: null, over: null })
  const latest = useLatest({ ...options, dragged })

  const handlers = useMemo(() => {
    let touch: { noteId: string; startX: number; startY: number; isDragging: boolean } | null = null
    const change = (id: string | null, over: string | null) =>
      setDragged((before) => (before.id === id && before.over === over ? before : { id, over }))
    const plan = (targetId: string | null): ManualReorderPlan | null => {
      const { rows, dragged, isPartial, canReorder } = latest.current
      return canReorder ? planManualReorder(rows, dragged.id, targetId, isPartial) : null
    }
    const save = async ({ notes, items }: ManualReorderPlan) => {
      // Notes of locked folders are in the store too, only not in the rows.
      const shown = new Set(notes.map(({ id }) => id))
      setNotes([...notes, ...getState().notes.filter(({ id }) => !shown.has(id))])
      try {
        await api.reorderNotes(items)
        toast.success(t('notes.reorder.saved'))
      } catch (error) {
        console.error('Failed to reorder notes:', error)
        toast.error(t('notes.reorder.failed'))
        await latest.current.reload()
      }
    }
    return {
      onDragStart: (event: DragEvent) => {
        const id = noteIdOf(event.target)
        if (!id || !latest.current.canReorder) return
        event.dataTransfer.effectAllowed = 'move'
        event.dataTransfer.setData(noteDragType, id)
        event.dataTransfer.setData('text/plain', id)
        change(id, null)
      },
      onDragOver: (event: DragEvent) => {
        const { id } = latest.current.dragged
        const targetId = noteIdOf(event.target)
        if (!id || !targetId) return
        event.preventDefault()
        const { rows } = latest.current
        const [from, to] = [id, targetId].map((noteId) => rows.find(({ id }) => id === noteId))
        const isPossible = from && to && !!from.isPinned === !!to.isPinned
        event.dataTransfer.dropEffect = isPossible ? 'move' : 'none'
        change(id, isPossible && targetId !== id ? targetId : null)
      },
      onDragEnd: () => change(null, null),
      onDrop: (event: DragEvent) => {
        const { rows, dragged } = latest.current
        const targetId = noteIdOf(event.target)
        if (!dragged.id) return
        event.preventDefault()
        const next = plan(targetId)
        change(null, null)
        if (next) void save(next)
        else {
          const notebookOf = (id: string | null) => rows.find((note) => note.id === id)?.notebookId
          const [from, to] = [notebookOf(dragged.id), notebookOf(targetId)]
          if (from && to && from !== to) toast.warning(t('notes.reorder.acrossNotebooks'))
        }
      },

      /** true when the finger is on a handle, and the touch means nothing else. */
      startTouch: (event: TouchEvent): boolean => {
        touch = null
        const noteId = noteIdOf(event.target)
        const finger = event.touches[0]
        const isOnHandle = event.target instanceof Element && event.target.closest('[data-drag-handle]') !== null
        if (!isOnHandle || !noteId || !finger || !latest.current.canReorder) return false
        touch = { noteId, startX: finger.clientX, startY: finger.clientY, isDragging: false }
        return true
      },
      moveTouch: (event: TouchEvent): void => {
        const finger = event.touches[0]
        if (!touch || !finger) return
        const distance = Math.abs(finger.clientY - touch.startY)
        touch.isDragging ||= distance > minDrag && distance > Math.abs(finger.clientX - touch.startX)
        if (touch.isDragging) change(touch.noteId, cardAt(event.currentTarget, finger.clientY, touch.noteId))
      },
      endTouch: (): void => {
        const wasDragging = touch?.isDragging
        touch = null
        if (!wasDragging) return
        const next = plan(latest.current.dragged.over)
        change(null, null)
        if (next) void save(next)
      },
      cancelTouch: (): void => {
        touch = null
        change(null, null)
      },
    }
  }, [setNotes, getState])

  return { draggedNoteId: dragged.id, dragOverNoteId: dragged.over, handlers }
}

function cardAt(list: Element, y: number, exceptId: string): string | null {
  const card = [...list.querySelectorAll<HTMLElement>('[data-note-id]')].find((element) => {
    const { top, bottom } = element.getBoundingClientRect()
    return element.dataset.noteId !== exceptId && top <= y && y < bottom
  })
  return card?.dataset.noteId ?? null
}
