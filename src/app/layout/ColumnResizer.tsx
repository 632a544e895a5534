/*
 * Provides the draggable lines beside the sidebar and the note list. Two small wrappers connect a
 * width in the store and its setter to a shared handle. The handle keeps no width of its own: it
 * requests one through `onChange` and shows what comes back as `width`.
 */
import clsx from 'clsx'
import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { NOTE_LIST_DEFAULT_WIDTH, SIDEBAR_DEFAULT_WIDTH, useAppActions, useAppValue } from '@/shell/store'

const keyStep = 16

export function SidebarResizer() {
  const { t } = useTranslation()
  const width = useAppValue(({ sidebarWidth }) => sidebarWidth)
  const { setSidebarWidth } = useAppActions()
  return (
    <ColumnResizer
      width={width}
      defaultWidth={SIDEBAR_DEFAULT_WIDTH}
      onChange={setSidebarWidth}
      title={t('app.layout.resizeSidebar')}
    />
  )
}

export function NoteListResizer() {
  const width = useAppValue(({ noteListWidth }) => noteListWidth)
  const { setNoteListWidth } = useAppActions()
  return <ColumnResizer width={width} defaultWidth={NOTE_LIST_DEFAULT_WIDTH} onChange={setNoteListWidth} />
}

interface ColumnResizerProps {
  width: number
  defaultWidth: number
  /** The store keeps the width within its limits. */
  onChange(width: number): void
  /**
   * Without a title there is no tooltip, and the accessible name falls back to the text for the
   * note list.
   */
  title?: string
}

/** Resizes a column by dragging or with the arrow keys. A double click restores the default width. */
function ColumnResizer({ width, defaultWidth, onChange, title }: ColumnResizerProps) {
  const { t } = useTranslation()
  const dragStart = useRef({ x: 0, width: 0 })
  const [isDragging, setDragging] = useState(false)

  const startDrag = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return
    event.preventDefault()
    // The line is one pixel wide, so the pointer leaves it at once. Capturing keeps the move
    // events coming, and its loss marks the end of the drag.
    event.currentTarget.setPointerCapture(event.pointerId)
    dragStart.current = { x: event.clientX, width }
    setDragging(true)
    // Set on the body, since the pointer may be over other elements during the drag.
    document.body.style.cursor = 'col-resize'
    document.body.style.userSelect = 'none'
  }

  const drag = (event: PointerEvent) => {
    // Measured from the start and not from the last event, so limits applied by the store add up
    // to no drift. A drag from x 300 at width 240 to x 350 requests 290.
    if (isDragging) onChange(dragStart.current.width + event.clientX - dragStart.current.x)
  }

  // Runs when the capture is lost, which covers a cancelled pointer as well as a released one.
  const endDrag = () => {
    setDragging(false)
    document.body.style.cursor = ''
    document.body.style.userSelect = ''
  }

  const resizeByKey = (event: KeyboardEvent) => {
    // Other keys give undefined and keep their default action. At width 240, the right arrow
    // requests 256.
    const step = { ArrowLeft: -keyStep, ArrowRight: keyStep }[event.key]
    if (!step) return
    event.preventDefault()
    onChange(width + step)
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: an hr can't be dragged
    <div
      role="separator"
      aria-orientation="vertical"
      aria-valuenow={width}
      aria-label={title ?? t('app.layout.resizeList')}
      title={title}
      tabIndex={0}
      onPointerDown={startDrag}
      onPointerMove={drag}
      onLostPointerCapture={endDrag}
      onDoubleClick={() => onChange(defaultWidth)}
      onKeyDown={resizeByKey}
      className={clsx(
        'relative z-10 w-px shrink-0 cursor-col-resize touch-none bg-line',
        'before:absolute before:inset-y-0 before:-left-1 before:w-[9px] before:content-[""]',
        'after:absolute after:inset-y-0 after:-left-px after:w-[3px] after:bg-accent after:opacity-0 after:transition-opacity after:duration-150 after:content-[""]',
        isDragging ? 'after:opacity-100' : 'hover:after:opacity-60 hover:after:delay-150',
      )}
    />
  )
}
