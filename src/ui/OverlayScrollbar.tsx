/*
 * Draws a scrollbar over an element that still scrolls natively. The scroller's `scrollTop` is the
 * only source of truth: dragging and keys write to it, the resulting scroll event schedules a
 * redraw, and the redraw moves the thumb. `computeScrollbarThumb` holds the geometry for both
 * directions, so the drawn position and the drag distance agree. The effect keeps the thumb in
 * step with scrolling and with size changes, without rendering the component again.
 */
import { type KeyboardEvent, type PointerEvent, type RefObject, useEffect, useRef } from 'react'
import { clamp } from '@/lib/clamp'

interface OverlayScrollbarProps {
  /** The scrolling element, with the id `scrollerId`, a single child, and the positioned parent of the scrollbar. */
  scroller: RefObject<HTMLElement | null>
  scrollerId: string
  label: string
}

/** Add the class `sorna-knowledge-tree-custom-scroll-host` to the scrolling element to hide its native scrollbar. */
export function OverlayScrollbar({ scroller, scrollerId, label }: OverlayScrollbarProps) {
  const track = useRef<HTMLDivElement>(null)
  const thumb = useRef<HTMLDivElement>(null)
  // Pointer and scroll position at the start of the current drag, or null when there is none. A
  // ref is enough, since nothing rendered depends on it.
  const drag = useRef<{ pointerId: number; y: number; scrollTop: number }>(null)

  // Measures at the time of the event, since the content may have changed since the last draw.
  const measureThumb = () => (scroller.current ? computeScrollbarThumb(scroller.current) : undefined)

  // Updates the DOM directly, since rendering on every scroll event would be slow.
  useEffect(() => {
    const scrollElement = scroller.current
    if (!scrollElement) return
    // Id of the scheduled frame, 0 when none is pending. Request ids are never 0, so `||=` can use
    // it as the flag.
    let frame = 0
    const draw = () => {
      frame = 0
      if (!track.current || !thumb.current) return
      const { visible, thumbHeight, thumbTop, maxScrollTop } = computeScrollbarThumb(scrollElement)
      // Hidden only when the scroller has no height. Content that fits keeps the track, marked as
      // not scrollable and as disabled for screen readers.
      track.current.hidden = scrollElement.clientHeight <= 0
      track.current.dataset.scrollable = String(visible)
      track.current.ariaDisabled = visible ? null : 'true'
      track.current.ariaValueMax = String(Math.round(maxScrollTop))
      track.current.ariaValueNow = String(Math.round(scrollElement.scrollTop))
      // The track is placed against the same positioned parent as the scroller, so `offsetTop`
      // lines both up.
      track.current.style.top = `${scrollElement.offsetTop}px`
      track.current.style.height = `${scrollElement.clientHeight}px`
      thumb.current.style.height = `${thumbHeight}px`
      thumb.current.style.transform = `translateY(${thumbTop}px)`
    }
    const scheduleDraw = () => {
      // Many scroll and resize events within one frame lead to a single draw.
      frame ||= requestAnimationFrame(draw)
    }
    const resizeObserver = new ResizeObserver(scheduleDraw)
    // The scroller's own box doesn't change when its content grows, so the child is observed too.
    // The parent is observed because a change there can move the scroller without resizing it.
    for (const element of [scrollElement, scrollElement.parentElement, scrollElement.firstElementChild])
      if (element) resizeObserver.observe(element)
    scrollElement.addEventListener('scroll', scheduleDraw, { passive: true })
    // The first draw can't wait for a scroll event, which may never come.
    draw()
    return () => {
      cancelAnimationFrame(frame)
      resizeObserver.disconnect()
      scrollElement.removeEventListener('scroll', scheduleDraw)
    }
  }, [scroller])

  const startDrag = (event: PointerEvent<HTMLDivElement>) => {
    const scrollElement = scroller.current
    const geometry = measureThumb()
    if (!scrollElement || !geometry?.visible || event.button !== 0) return
    event.preventDefault()
    event.stopPropagation()
    const bar = event.currentTarget
    bar.focus({ preventScroll: true })
    // A press on the track beside the thumb first centres the thumb on the pointer. With a
    // viewport of 400 and content of 1600, the thumb is 100 high and can move 300. A press at 200
    // puts its top at 150, which is half way, so `scrollTop` becomes 600 of 1200.
    if (event.target !== thumb.current) {
      const { thumbHeight, maxThumbTop, maxScrollTop } = geometry
      const targetTop = event.clientY - bar.getBoundingClientRect().top - thumbHeight / 2
      scrollElement.scrollTop = maxThumbTop && (clamp(targetTop, 0, maxThumbTop) / maxThumbTop) * maxScrollTop
    }
    // Read after the jump above, so that the same press can go on as a drag from the new position.
    drag.current = { pointerId: event.pointerId, y: event.clientY, scrollTop: scrollElement.scrollTop }
    bar.dataset.dragging = 'true'
    // With the capture, moves and the release still arrive here when the pointer leaves the narrow
    // track.
    bar.setPointerCapture(event.pointerId)
  }

  const moveDrag = (event: PointerEvent) => {
    const geometry = measureThumb()
    if (!scroller.current || !geometry || drag.current?.pointerId !== event.pointerId) return
    event.preventDefault()
    const { y, scrollTop } = drag.current
    // Content pixels per thumb pixel: 1200 / 300 = 4 in the example above, so dragging by 10
    // scrolls by 40. It is 0 when the thumb has no room to move, which avoids a division by zero.
    const ratio = geometry.maxThumbTop && geometry.maxScrollTop / geometry.maxThumbTop
    // Counted from the start of the drag, not from the last move, so rounding errors don't add up.
    scroller.current.scrollTop = scrollTop + (event.clientY - y) * ratio
  }

  const endDrag = (event: PointerEvent<HTMLDivElement>) => {
    // Another finger lifted during the drag doesn't end it.
    if (drag.current?.pointerId !== event.pointerId) return
    drag.current = null
    delete event.currentTarget.dataset.dragging
  }

  const scrollByKey = (event: KeyboardEvent) => {
    const scrollElement = scroller.current
    const geometry = measureThumb()
    if (!scrollElement || !geometry) return
    // Less than the full height, so that some lines stay visible as orientation: 340 for a height
    // of 400.
    const page = Math.max(40, scrollElement.clientHeight * 0.85)
    const top = {
      ArrowDown: scrollElement.scrollTop + 40,
      ArrowUp: scrollElement.scrollTop - 40,
      PageDown: scrollElement.scrollTop + page,
      PageUp: scrollElement.scrollTop - page,
      Home: 0,
      End: geometry.maxScrollTop,
    }[event.key]
    // Other keys, such as Tab, keep their normal effect.
    if (top === undefined) return
    event.preventDefault()
    const isMotionReduced = window.matchMedia?.('(prefers-reduced-motion: reduce)').matches
    scrollElement.scrollTo({ top, behavior: isMotionReduced ? 'auto' : 'smooth' })
  }
  return (
    <div
      ref={track}
      role="scrollbar"
      tabIndex={0}
      aria-label={label}
      aria-controls={scrollerId}
      aria-orientation="vertical"
      aria-valuemin={0}
      aria-valuemax={0}
      aria-valuenow={0}
      onPointerDown={startDrag}
      onPointerMove={moveDrag}
      onPointerUp={endDrag}
      onPointerCancel={endDrag}
      onKeyDown={scrollByKey}
      className="sorna-knowledge-tree-custom-scroll-track"
    >
      <div ref={thumb} className="sorna-knowledge-tree-custom-scroll-thumb" />
    </div>
  )
}

interface ScrollMetrics {
  scrollTop: number
  scrollHeight: number
  clientHeight: number
  trackHeight?: number
  minThumbHeight?: number
}

interface ScrollbarThumbGeometry {
  visible: boolean
  thumbHeight: number
  thumbTop: number
  maxScrollTop: number
  maxThumbTop: number
}

export function computeScrollbarThumb({
  scrollTop,
  scrollHeight,
  clientHeight,
  trackHeight = clientHeight,
  minThumbHeight = 36,
}: ScrollMetrics): ScrollbarThumbGeometry {
  const viewport = Math.max(0, clientHeight)
  const content = Math.max(viewport, scrollHeight)
  const track = Math.max(0, trackHeight)
  const maxScrollTop = content - viewport
  // The browser rounds `scrollHeight` and `clientHeight` to whole pixels, so a difference of 1 may
  // not be real overflow.
  if (viewport === 0 || maxScrollTop <= 1 || track === 0) {
    return { visible: false, thumbHeight: track, thumbTop: 0, maxScrollTop, maxThumbTop: 0 }
  }
  // Proportional to the visible share, but large enough to grab and never larger than the track.
  // 400 of 8000 pixels would give 20, so the thumb gets 36 and can move 364.
  const thumbHeight = Math.min(track, Math.max(minThumbHeight, (track * viewport) / content))
  const maxThumbTop = track - thumbHeight
  // Elastic scrolling can report positions beyond both ends.
  const position = clamp(scrollTop, 0, maxScrollTop)
  return { visible: true, thumbHeight, thumbTop: (position / maxScrollTop) * maxThumbTop, maxScrollTop, maxThumbTop }
}
