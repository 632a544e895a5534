/*
 * Renders the bar between two split panes and turns pointer and keyboard input into a new ratio. A
 * press starts a drag, whose listeners sit on the separator itself and whose values live in the
 * closure of that one press. Moves are clamped and reported through onPreview at most once per
 * frame, and the end of the drag reports the last ratio once through onChange. Arrow keys and a
 * double click skip the preview and go straight to onChange.
 */
import clsx from 'clsx'
import { type KeyboardEvent, type PointerEvent, type RefObject, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import type { EditorSplitState } from '@/shell/store'
import { clampSplitRatio, maxRatio, minRatio } from './splitRatio'
import '../texts'

export interface SplitSeparatorProps {
  direction: EditorSplitState['direction']
  /** The element that contains both panes. */
  container: RefObject<HTMLElement | null>
  /**
   * The share of the container that lies before the separator, measured from its top or left edge.
   */
  ratio: number
  /** Called continuously while dragging. Update the layout, but don't store the ratio. */
  onPreview(ratio: number): void
  /**
   * Called once when a drag ends, even if the pointer didn't move, and also for a double click or
   * an arrow key along the axis.
   */
  onChange(ratio: number): void
}

const keyStep = 0.02

/** The separator between the panes. Drag it or use the arrow keys; a double click makes both panes equal. */
export function SplitSeparator({ direction, container, ratio, onPreview, onChange }: SplitSeparatorProps) {
  const { t } = useTranslation()
  const isDown = direction === 'down'
  const endDrag = useRef<(() => void) | null>(null)
  // Unmounting in the middle of a drag still restores the body styles and reports the last ratio.
  useEffect(() => () => endDrag.current?.(), [])

  const startDrag = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return
    event.preventDefault()
    // Ends a drag that is still running before the body styles are read below. Otherwise its
    // temporary cursor would be saved as the one to restore.
    endDrag.current?.()
    const handle = event.currentTarget
    const { style } = document.body
    const { cursor, userSelect } = style
    // Kept outside React state, so that finishDrag has the latest value even if it cancels the
    // frame that would have previewed it.
    let currentRatio = ratio
    let frame = 0
    const onPointerMove = ({ clientX, clientY }: { clientX: number; clientY: number }) => {
      const box = container.current?.getBoundingClientRect()
      if (!box) return
      // In a container 1000 px wide that starts at x = 200, a pointer at 500 gives 0.3, while one
      // at 250 gives 0.05, which is raised to 0.2. If the container has no size, the division
      // isn't finite and the result is 0.5.
      currentRatio = clampSplitRatio(isDown ? (clientY - box.top) / box.height : (clientX - box.left) / box.width)
      // A frame that is already requested reads the newest ratio when it runs, so further moves
      // only have to update currentRatio.
      frame ||= requestAnimationFrame(() => {
        frame = 0
        onPreview(currentRatio)
      })
    }
    const finishDrag = () => {
      cancelAnimationFrame(frame)
      handle.removeEventListener('pointermove', onPointerMove)
      handle.removeEventListener('lostpointercapture', finishDrag)
      Object.assign(style, { cursor, userSelect })
      endDrag.current = null
      onChange(currentRatio)
    }
    endDrag.current = finishDrag
    handle.setPointerCapture(event.pointerId)
    handle.addEventListener('pointermove', onPointerMove)
    // Capture is lost both on release and when the browser cancels the pointer, so this one event
    // covers both ends of a drag.
    handle.addEventListener('lostpointercapture', finishDrag)
    Object.assign(style, { cursor: isDown ? 'row-resize' : 'col-resize', userSelect: 'none' })
    // Treats the press as the first move, so the ratio matches the pointer from the start.
    onPointerMove(event)
  }

  const onKeyDown = (event: KeyboardEvent) => {
    const [decreaseKey, increaseKey] = isDown ? ['ArrowUp', 'ArrowDown'] : ['ArrowLeft', 'ArrowRight']
    if (event.key !== decreaseKey && event.key !== increaseKey) return
    const step = event.key === increaseKey ? keyStep : -keyStep
    event.preventDefault()
    // From 0.79, one step up gives 0.81, which is limited to 0.8.
    onChange(clampSplitRatio(ratio + step))
  }

  const name = t(isDown ? 'pane.resizeSplitDown' : 'pane.resizeSplitRight')
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be moved
    <div
      role="separator"
      aria-orientation={isDown ? 'horizontal' : 'vertical'}
      aria-valuemin={minRatio * 100}
      aria-valuemax={maxRatio * 100}
      aria-valuenow={Math.round(ratio * 100)}
      aria-label={name}
      title={name}
      tabIndex={0}
      onPointerDown={startDrag}
      onDoubleClick={() => onChange(0.5)}
      onKeyDown={onKeyDown}
      className={clsx(
        'group relative z-10 shrink-0 touch-none',
        isDown ? '-my-1 h-2 cursor-row-resize' : '-mx-1 w-2 cursor-col-resize',
      )}
    >
      <span
        aria-hidden
        className={clsx(
          'absolute bg-line group-hover:bg-accent group-active:bg-accent',
          isDown ? 'inset-x-0 top-1 h-px' : 'inset-y-0 left-1 w-px',
        )}
      />
      <span
        aria-hidden
        className={clsx(
          'absolute rounded-full bg-line-strong group-hover:bg-accent group-active:bg-accent',
          isDown
            ? 'top-[3px] left-1/2 h-[3px] w-8 -translate-x-1/2'
            : 'top-1/2 left-[3px] h-8 w-[3px] -translate-y-1/2',
        )}
      />
    </div>
  )
}
