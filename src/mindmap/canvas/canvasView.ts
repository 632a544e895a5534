import { useSyncExternalStore } from 'react'
import { clamp } from '@/lib/clamp'
import { createListeners } from '@/lib/listeners'
import type { MindMapViewport } from '../document'
import type { Box, Size } from '../layout/bounds'

export type CanvasView = ReturnType<typeof createCanvasView>

export const [minZoom, maxZoom] = [0.05, 2.5]
const minMargin = 12

/** Position and zoom of the map. Changes only update one transform and the components that subscribe to it. */
export function createCanvasView(onUserMove: (view: MindMapViewport) => void) {
  let view: MindMapViewport = { x: 0, y: 0, zoom: 1, userSet: false }
  let size: Size = { width: 0, height: 0 }
  const listeners = createListeners()

  function notify(): void {
    listeners.notify()
  }

  function set(next: MindMapViewport, { persists = false } = {}): void {
    view = next
    notify()
    if (persists) onUserMove({ ...view, width: size.width })
  }

  function zoomTo(zoom: number, anchor = { x: size.width / 2, y: size.height / 2 }, { persists = true } = {}): void {
    const next = clamp(zoom, minZoom, maxZoom)
    const ratio = next / view.zoom
    const [x, y] = [anchor.x - (anchor.x - view.x) * ratio, anchor.y - (anchor.y - view.y) * ratio]
    set({ x, y, zoom: next, userSet: true }, { persists })
  }

  return {
    get: () => view,
    size: () => size,
    subscribe: listeners.add,
    set,
    zoomTo,
    /** Below half size, steps are relative to the current zoom. */
    zoomBy(step: number, anchor?: { x: number; y: number }) {
      zoomTo(view.zoom + step * Math.min(1, view.zoom * 2), anchor)
    },
    resize(next: Size) {
      if (next.width === size.width && next.height === size.height) return
      size = next
      notify()
    },
    centerOn(x: number, y: number, options = { persists: true }) {
      const { zoom } = view
      set(
        {
          x: size.width / 2 - x * zoom,
          y: size.height / 2 - y * zoom,
          zoom,
          userSet: view.userSet || options.persists,
        },
        options,
      )
    },
    /** Moves the view only if the box isn't visible. The new position isn't saved. */
    bringInSight(box: Box) {
      const { x, y, zoom } = view
      const dx = getShiftIntoView(size.width, x + box.x * zoom, box.width * zoom)
      const dy = getShiftIntoView(size.height, y + box.y * zoom, box.height * zoom)
      if (dx || dy) set({ x: x + dx, y: y + dy, zoom, userSet: true })
    },
  }
}

/** Moves a hidden box well into the view, so that its neighbors are visible as well. */
function getShiftIntoView(viewLength: number, start: number, length: number): number {
  if (start < minMargin) return viewLength / 4 - start
  if (start + length <= viewLength - minMargin) return 0
  return Math.max(minMargin, (viewLength * 3) / 4 - length) - start
}

export function useCanvasView<T extends string | number | boolean>(view: CanvasView, read: (view: CanvasView) => T): T {
  return useSyncExternalStore(view.subscribe, () => read(view))
}
