import { useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { isComposing } from '@/lib/isComposing'

interface Layer {
  /** The highest is on top. */
  order: number
  close(): void
}

const overlays = new Set<Layer>()
const pages = new Set<Layer>()
let lastOrder = 0

/**
 * While `isOpen`, Escape and the phone's back button call `close`, for the topmost layer only. 'page': for states such
 * as selected notes, below all overlays; they get Escape only if the focused element doesn't use it.
 */
export function useLayer(isOpen: boolean, close: () => void, kind?: 'page'): void {
  /** Assigned during rendering. Effects run from the inside out and would put a dialog above its content. */
  const order = useRef(0)
  if (!isOpen) order.current = 0
  else if (!order.current) order.current = ++lastOrder

  const closeLayer = useEffectEvent(close)
  useLayoutEffect(() => {
    if (!isOpen) return
    return register({ order: order.current, close: () => closeLayer() }, kind === 'page' ? pages : overlays)
  }, [isOpen, kind])
}

/** `useLayer` for components that are controlled by `open`, or manage their state themselves. */
export function useOpenLayer(open?: boolean, onOpenChange?: (open: boolean) => void) {
  const [isLocallyOpen, setLocallyOpen] = useState(false)
  const isOpen = open ?? isLocallyOpen
  const handleOpenChange = (next: boolean) => {
    setLocallyOpen(next)
    onOpenChange?.(next)
  }

  useLayer(isOpen, () => handleOpenChange(false))
  return { open: isOpen, onOpenChange: handleOpenChange }
}

/** For fields that use Escape themselves, for example to clear their text. Spread the result over the field. */
export function useFieldLayer(needsEscape: boolean, cancel: () => void) {
  const [hasFocus, setFocus] = useState(false)
  useLayer(hasFocus && needsEscape, cancel)
  return { onFocus: () => setFocus(true), onBlur: () => setFocus(false) }
}

/** For the phone's back button. false if nothing was open. */
export function closeTopLayer(): boolean {
  const top = findTopLayer(overlays) ?? findTopLayer(pages)
  top?.close()
  return top !== undefined
}

function findTopLayer(layers: ReadonlySet<Layer>): Layer | undefined {
  let top: Layer | undefined
  for (const layer of layers) if (!top || layer.order > top.order) top = layer
  return top
}

function register(layer: Layer, layers: Set<Layer>): () => void {
  if (overlays.size + pages.size === 0) {
    window.addEventListener('keydown', closeTopOverlay, true)
    window.addEventListener('keydown', closeTopPage)
  }
  layers.add(layer)
  return () => {
    layers.delete(layer)
    if (overlays.size + pages.size > 0) return
    window.removeEventListener('keydown', closeTopOverlay, true)
    window.removeEventListener('keydown', closeTopPage)
  }
}

/** A capturing listener on the window, so that it runs before those of Radix on the document. */
function closeTopOverlay(event: KeyboardEvent): void {
  const top = isEscape(event) && findTopLayer(overlays)
  if (!top) return
  event.preventDefault()
  event.stopImmediatePropagation()
  if (!event.repeat) top.close()
}

function closeTopPage(event: KeyboardEvent): void {
  if (isEscape(event) && !event.defaultPrevented && !event.repeat) findTopLayer(pages)?.close()
}

/** Escape during IME composition belongs to the input method. */
const isEscape = (event: KeyboardEvent) => event.key === 'Escape' && !isComposing(event)
