/*
 * Lets the user drag an image's corners to set its width; height plays no part here. A press on a
 * handle records the starting point, moves on `window` compute a width from it and preview it, and
 * the release passes the final width to the target's `finish`. Only one drag runs at a time:
 * `stopDrag` cancels the current one, and both a new press and `destroy` call it.
 */
import { clamp } from '@/lib/clamp'

type Corner = 'nw' | 'ne' | 'sw' | 'se'

/**
 * Fixed at the press. Widths are computed from it rather than from the previous move, so clamping
 * doesn't accumulate errors.
 */
interface ResizeDrag {
  startX: number
  startWidth: number
  corner: Corner
}

export interface ResizeHandles {
  dom: HTMLElement
  destroy(): void
}

/** The new width during a drag. `isSymmetric` (Alt key): both sides move, so it changes by twice the distance. */
export function computeDragWidth({ startX, startWidth, corner }: ResizeDrag, x: number, isSymmetric: boolean): number {
  // East corners widen the image when the pointer goes right, west corners when it goes left.
  const direction = corner.endsWith('e') ? 1 : -1
  return clampImageWidth(startWidth + direction * (x - startX) * (isSymmetric ? 2 : 1))
}

const clampImageWidth = (width: number) => clamp(width, 40, 4000)

interface ResizeTarget {
  startWidth(): number
  previewWidth(width: number): void
  /** Called once at the end of the drag; null if it was cancelled. */
  finish(width: number | null): void
}

export function createResizeHandles(target: ResizeTarget): ResizeHandles {
  const dom = document.createElement('span')
  dom.className = 'image-resize-handles'
  const badge = document.createElement('span')
  badge.className = 'image-resize-badge'
  // Does nothing while no drag runs, so it can be called at any time.
  let stopDrag = () => {}

  const createDragListener = (corner: Corner) => (event: PointerEvent) => {
    if (!event.isPrimary || event.button !== 0) return
    event.preventDefault()
    event.stopPropagation()
    // Runs before `startWidth` is read, so the target has already dropped the preview of a
    // cancelled drag.
    stopDrag()
    // Alt held at the press applies to the whole drag; pressed later, it counts only while it is
    // held.
    const hasStartedSymmetric = event.altKey
    const drag: ResizeDrag = { startX: event.clientX, startWidth: target.startWidth(), corner }
    const listeners = new AbortController()
    const { style } = document.body
    let width = drag.startWidth

    function endDrag(result: number | null): void {
      // The drag is fully closed before `finish` runs, so a target that calls `destroy` from there
      // doesn't finish it twice.
      listeners.abort()
      stopDrag = () => {}
      badge.remove()
      style.userSelect = ''
      style.cursor = ''
      target.finish(result)
    }

    function onPointerMove(moveEvent: PointerEvent): void {
      if (moveEvent.pointerId !== event.pointerId) return
      const isSymmetric = hasStartedSymmetric || moveEvent.altKey
      width = computeDragWidth(drag, moveEvent.clientX, isSymmetric)
      target.previewWidth(width)
      badge.textContent = `${Math.round(width)}px${isSymmetric ? ' · ⌥' : ''}`
      dom.append(badge)
    }

    style.userSelect = 'none'
    style.cursor = corner === 'nw' || corner === 'se' ? 'nwse-resize' : 'nesw-resize'
    const { signal } = listeners
    window.addEventListener('pointermove', onPointerMove, { signal })
    // Clamped again because a release without any move reports the starting width, which may lie
    // outside the limits.
    window.addEventListener('pointerup', () => endDrag(clampImageWidth(Math.round(width))), { signal })
    window.addEventListener('pointercancel', () => endDrag(null), { signal })
    stopDrag = () => endDrag(null)
  }

  for (const corner of ['nw', 'ne', 'sw', 'se'] as const) {
    const handle = document.createElement('span')
    handle.dataset.corner = corner
    handle.addEventListener('pointerdown', createDragListener(corner))
    // Otherwise the browser would drag the whole image.
    handle.addEventListener('mousedown', (event) => event.preventDefault())
    dom.append(handle)
  }
  return { dom, destroy: () => stopDrag() }
}
