/*
 * Shows an SVG above the page, where it can be zoomed by wheel, keys and buttons and moved by
 * dragging. One `Zoom` value holds scale and offset and becomes the CSS transform; wheel steps go
 * through `zoomAt`, while keys and buttons change the scale alone. Listeners on window and stage
 * catch input before it can reach or scroll the page behind, and they are removed on unmount.
 */
import { Minus, Plus, RotateCcw, X } from 'lucide-react'
import { type PointerEvent, useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { clamp } from '@/lib/clamp'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { useReturnFocusFromField } from '@/ui/returnFocus'
import '@/editor/texts'

/**
 * `x` and `y` are screen pixels: the transform puts the translation before the scale, so the scale
 * does not multiply them.
 */
interface Zoom {
  scale: number
  x: number
  y: number
}

const minScale = 0.25
const maxScale = 6
const initialZoom: Zoom = { scale: 1, x: 0, y: 0 }

/** Zooms around the pointer: the point below it keeps its position. */
export function zoomAt(zoom: Zoom, factor: number, dx: number, dy: number): Zoom {
  // The ratio is taken from the clamped scale. At the limit it becomes 1 and the offset stays put,
  // instead of drifting with further wheel steps.
  const scale = clamp(Math.round(zoom.scale * factor * 1000) / 1000, minScale, maxScale)
  const ratio = scale / zoom.scale
  // Example: scale 2, x 10, factor 1.1 and dx 60 give scale 2.2, ratio 1.1 and x = 60 - 50 * 1.1 =
  // 5.
  return { scale, x: dx - (dx - zoom.x) * ratio, y: dy - (dy - zoom.y) * ratio }
}

/** Shows a diagram full-screen. `svg` must be sanitised. */
export function MermaidZoomViewer({ svg, onClose }: { svg: string; onClose(): void }) {
  const { t } = useTranslation()
  const [zoom, setZoom] = useState(initialZoom)
  const [drag, setDrag] = useState<{ x: number; y: number } | null>(null)
  const stage = useRef<HTMLDivElement>(null)
  // Adds a fixed step and leaves the offset alone. Rounding to two decimals removes floating-point
  // residue; 0.4 - 0.2 gives 0.2, which is raised to 0.25.
  const changeScale = (change: number) =>
    setZoom((before) => ({
      ...before,
      scale: clamp(Math.round((before.scale + change) * 100) / 100, minScale, maxScale),
    }))

  useLayer(true, onClose)
  useReturnFocusFromField()
  useEffect(() => {
    // `=` and `_` share a key with `+` and `-` on many keyboards, so zooming works with or without
    // Shift.
    const keys: Record<string, () => void> = {
      '+': () => changeScale(0.2),
      '=': () => changeScale(0.2),
      '-': () => changeScale(-0.2),
      _: () => changeScale(-0.2),
      0: () => setZoom(initialZoom),
    }
    const onKey = (event: KeyboardEvent) => {
      const run = keys[event.key]
      if (!run) return
      event.preventDefault()
      event.stopPropagation()
      run()
    }
    // This effect runs after each render. Its cleanup restores the old value before the next run
    // reads it; otherwise 'hidden' would be saved as the original and the page would stay locked.
    const { overflow } = document.body.style
    document.body.style.overflow = 'hidden'
    // The capture phase lets these keys be handled before listeners further down, and
    // `stopPropagation` then keeps them from getting there.
    window.addEventListener('keydown', onKey, true)
    return () => {
      document.body.style.overflow = overflow
      window.removeEventListener('keydown', onKey, true)
    }
  })

  useEffect(() => {
    const element = stage.current
    // Keys must not reach the text behind the diagram. Safari would still type at its selection.
    element?.focus()
    getSelection()?.removeAllRanges()
    /** Not passive, so that `preventDefault` can keep the page from scrolling. */
    const onWheel = (event: WheelEvent) => {
      event.preventDefault()
      const { left, top, width, height } = (event.currentTarget as Element).getBoundingClientRect()
      // `zoomAt` expects distances from the centre of the stage. With left 0, width 800 and the
      // pointer at 500, dx is 100.
      const [dx, dy] = [event.clientX - left - width / 2, event.clientY - top - height / 2]
      setZoom((before) => zoomAt(before, event.deltaY < 0 ? 1.1 : 1 / 1.1, dx, dy))
    }
    element?.addEventListener('wheel', onWheel, { passive: false })
    return () => element?.removeEventListener('wheel', onWheel)
  }, [])

  // Only the main mouse button drags; touch and pen pass. The capture keeps move events coming
  // when the pointer leaves the stage.
  const startDrag = (event: PointerEvent) => {
    if (event.pointerType === 'mouse' && event.button !== 0) return
    event.currentTarget.setPointerCapture(event.pointerId)
    // Stores the pointer position minus the offset. Pressing at 300 with offset 20 stores 280, so
    // moving to 350 gives offset 70.
    setDrag({ x: event.clientX - zoom.x, y: event.clientY - zoom.y })
  }
  return createPortal(
    <div role="dialog" aria-modal="true" aria-label={t('diagram.enlarge')} className="mermaid-zoom">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the buttons and keys do the same */}
      <div
        ref={stage}
        tabIndex={-1}
        onPointerDown={startDrag}
        onPointerMove={(event) => drag && setZoom({ ...zoom, x: event.clientX - drag.x, y: event.clientY - drag.y })}
        onPointerUp={() => setDrag(null)}
        onPointerCancel={() => setDrag(null)}
        onDoubleClick={() => setZoom(initialZoom)}
        className="mermaid-zoom-stage outline-none"
      >
        <div
          // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised by the caller
          dangerouslySetInnerHTML={{ __html: svg }}
          style={{
            transform: `translate(${zoom.x}px, ${zoom.y}px) scale(${zoom.scale})`,
            transition: drag ? 'none' : 'transform 80ms',
          }}
          className="mermaid-view-svg"
        />
      </div>
      <div className="mermaid-zoom-tools">
        <IconButton label={t('diagram.zoomOut')} disabled={zoom.scale <= minScale} onClick={() => changeScale(-0.2)}>
          <Minus />
        </IconButton>
        <span>{Math.round(zoom.scale * 100)}%</span>
        <IconButton label={t('diagram.zoomIn')} disabled={zoom.scale >= maxScale} onClick={() => changeScale(0.2)}>
          <Plus />
        </IconButton>
        <IconButton label={t('diagram.reset')} onClick={() => setZoom(initialZoom)}>
          <RotateCcw />
        </IconButton>
        <IconButton label={t('diagram.close')} onClick={onClose}>
          <X />
        </IconButton>
      </div>
      <p className="mermaid-zoom-hint">{t('diagram.zoomHint')}</p>
    </div>,
    document.body,
  )
}
