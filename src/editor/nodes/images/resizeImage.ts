import { clamp } from '@/lib/clamp'

/* The four corner handles that resize a selected image. */

type Corner = 'nw' | 'ne' | 'sw' | 'se'

interface ResizeDrag {
  startX: number
  startWidth: number
  corner: Corner
}

export interface ResizeHandles {
  dom: HTMLElement
  destroy(): void
}

/**
 * The new width during a drag. `isSymmetric` (Alt key): both sides move, so the width changes by twice the distance.
 */
export function computeDragWidth({ startX, startWidth, corner }: ResizeDrag, x: number, isSymmetric: boolean): number {
  const direction = corner.endsWith('e') ? 1 : -1
  return clampImageWidth(startWidth + direction * (x - startX) * (isSymmetric ? 2 : 1))
}

const clampImageWidth = (width: number) => clamp(width, 40, 4000)

interface ResizeTarget {
  startWidth(): number
  show(width: number): void
  /** Called once at the end of the drag; null if it was cancelled. */
  finish(width: number | null): void
}

export function createResizeHandles(target: ResizeTarget): ResizeHandles {
  const dom = document.createElement('span')
  dom.className = 'image-resize-handles'
  const badge = document.createElement('span')
  badge.className = 'image-resize-badge'
  let stopDrag = () => {}

  const start = (corner: Corner) => (event: PointerEvent) => {
    if (!event.isPrimary || event.button !== 0) return
    event.preventDefault()
    event.stopPropagation()
    stopDrag()
    const hasStartedSymmetric = event.altKey
    const drag: ResizeDrag = { startX: event.clientX, startWidth: target.startWidth(), corner }
    const listeners = new AbortController()
    const { style } = document.body
    let width = drag.startWidth

    function end(result: number | null): void {
      listeners.abort()
      stopDrag = () => {}
      badge.remove()
      style.userSelect = ''
      style.cursor = ''
      target.finish(result)
    }

    function follow(move: PointerEvent): void {
      if (move.pointerId !== event.pointerId) return
      const isSymmetric = hasStartedSymmetric || move.altKey
      width = computeDragWidth(drag, move.clientX, isSymmetric)
      target.show(width)
      badge.textContent = `${Math.round(width)}px${isSymmetric ? ' · ⌥' : ''}`
      dom.append(badge)
    }

    style.userSelect = 'none'
    style.cursor = corner === 'nw' || corner === 'se' ? 'nwse-resize' : 'nesw-resize'
    const { signal } = listeners
    window.addEventListener('pointermove', follow, { signal })
    window.addEventListener('pointerup', () => end(clampImageWidth(Math.round(width))), { signal })
    window.addEventListener('pointercancel', () => end(null), { signal })
    stopDrag = () => end(null)
  }

  for (const corner of ['nw', 'ne', 'sw', 'se'] as const) {
    const handle = document.createElement('span')
    handle.dataset.corner = corner
    handle.addEventListener('pointerdown', start(corner))
    // Otherwise the browser would drag the whole image.
    handle.addEventListener('mousedown', (event) => event.preventDefault())
    dom.append(handle)
  }
  return { dom, destroy: () => stopDrag() }
}
