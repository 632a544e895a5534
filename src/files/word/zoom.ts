/*
 * Keeps the preview zoom in local storage and moves it along a fixed ladder of steps whose ends
 * are the bounds used for clamping.
 */
import { clamp } from '@/lib/clamp'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'

const storageKey = 'docx-preview-zoom'
const zoomSteps = [0.5, 0.75, 1, 1.25, 1.5, 2, 2.5, 3] as const
export const minZoom = 0.5
export const maxZoom = 3

/** The zoom is stored on this device and applies to all Word documents. */
export function loadZoom(): number {
  const stored = Number.parseFloat(readLocalStorage(storageKey) ?? '')
  return Number.isFinite(stored) ? clamp(stored, minZoom, maxZoom) : 1
}

export function saveZoom(zoom: number): void {
  writeLocalStorage(storageKey, String(zoom))
}

export function stepZoom(zoom: number, direction: 'in' | 'out'): number {
  // A zoom between two steps goes to the next one: 1.1 becomes 1.25 or 1.
  if (direction === 'in') return zoomSteps.find((step) => step > zoom) ?? maxZoom
  return zoomSteps.findLast((step) => step < zoom) ?? minZoom
}
