import { useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { isComposing } from '@/lib/isComposing'

interface Layer {
  /** Higher lies above lower. */
  place: number
  close(): void
}

const overlays = new Set<Layer>()
const pages = new Set<Layer>()
let lastPlace = 0

/**
 * What lies on top is ended first, by Escape and by the phone's back button: one press, one layer. `close` may decline,
 * as while a save runs. A `page` is no overlay (selected notes, the search centre, full screen): it lies below all
 * overlays, and gets Escape only when the focused element had no use for it.
 */
export function useLayer(isOpen: boolean, close: () => void, kind?: 'page'): void {
  /** Taken while rendering: effects run from the inside out, and would put a dialog above what it holds. */
  const place = useRef(0)
  if (!isOpen) place.current = 0
  else if (!place.current) place.current = ++lastPlace

  const end = useEffectEvent(close)
  useLayoutEffect(() => {
    if (!isOpen) return
    return register({ place: place.current, close: () => end() }, kind === 'page' ? pages : overlays)
  }, [isOpen, kind])
}

/** A layer that opens by itself, as a menu does by its button, or as its owner says. */
export function useOpenLayer(open?: boolean, onOpenChange?: (open: boolean) => void) {
  const [isOwnOpen, setOwnOpen] = useState(false)
  const isOpen = open ?? isOwnOpen
  const change = (next: boolean) => {
    setOwnOpen(next)
    onOpenChange?.(next)
  }

  useLayer(isOpen, () => change(false))
  return { open: isOpen, onOpenChange: change }
}

/**
 * For a field that needs Escape itself, as while it holds text to be cleared: a layer while the field has the keyboard.
 * The handlers belong to the field.
 */
export function useFieldLayer(needsEscape: boolean, cancel: () => void) {
  const [hasKeyboard, setKeyboard] = useState(false)
  useLayer(hasKeyboard && needsEscape, cancel)
  return { onFocus: () => setKeyboard(true), onBlur: () => setKeyboard(false) }
}

/** For the phone's back button; false: nothing was open. */
export function closeTopLayer(): boolean {
  const top = topOf(overlays) ?? topOf(pages)
  top?.close()
  return top !== undefined
}

function topOf(layers: ReadonlySet<Layer>): Layer | undefined {
  let top: Layer | undefined
  for (const layer of layers) if (!top || layer.place > top.place) top = layer
  return top
}

function register(layer: Layer, layers: Set<Layer>): () => void {
  if (overlays.size + pages.size === 0) {
    window.addEventListener('keydown', endOverlay, true)
    window.addEventListener('keydown', endPage)
  }
  layers.add(layer)
  return () => {
    layers.delete(layer)
    if (overlays.size + pages.size > 0) return
    window.removeEventListener('keydown', endOverlay, true)
    window.removeEventListener('keydown', endPage)
  }
}

/** Before anybody else, since the primitives of dialogs and menus listen on the document in the same phase. */
function endOverlay(event: KeyboardEvent): void {
  const top = isEscape(event) && topOf(overlays)
  if (!top) return
  event.preventDefault()
  event.stopImmediatePropagation()
  if (!event.repeat) top.close()
}

function endPage(event: KeyboardEvent): void {
  if (isEscape(event) && !event.defaultPrevented && !event.repeat) topOf(pages)?.close()
}

/** While a word is being composed, the key belongs to the input method. */
const isEscape = (event: KeyboardEvent) => event.key === 'Escape' && !isComposing(event)
