/*
 * Checks how many pixels of the page the soft keyboard covers, first with a plain page object and
 * then through the hook in a rendered page. The phone layer is mocked, so the second test moves
 * the keyboard by calling the listener that the hook registered.
 */
import { renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createKeyboardCover, useNativeKeyboardInsets } from './useNativeKeyboardInsets'

/**
 * Hoisted because `vi.mock` moves above the imports, and its factory refers to this object.
 */
const phone = vi.hoisted(() => ({ moveKeyboard: (_height: number) => {} }))
vi.mock('./nativeApp', () => ({
  isNativeApp: () => true,
  isHarmonyOS: () => false,
  onSoftKeyboard(listener: (height: number) => void) {
    phone.moveKeyboard = listener
    return () => {}
  },
}))

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

type Step = { keyboard: number } | { page: [width: number, height: number] } | { wait: number }

// The page starts at 390 × 844. If a keyboard of 300 px shrinks it to 568, the page has given up
// 276 px and 24 stay covered. At 544 it has given up all 300, so nothing is covered.
it.each<[what: string, steps: Step[], covered: number]>([
  ['lies over the page', [{ keyboard: 300 }], 300],
  ['makes the page smaller, afterwards', [{ keyboard: 300 }, { page: [390, 544] }], 0],
  ['makes the page smaller, before it is told', [{ page: [390, 544] }, { keyboard: 300 }], 0],
  ['makes the page smaller by less', [{ keyboard: 300 }, { page: [390, 568] }], 24],
  ['has gone', [{ keyboard: 300 }, { keyboard: 0 }], 0],
  ['comes over half a screen', [{ page: [390, 420] }, { wait: 2000 }, { keyboard: 300 }], 300],
  ['lies over a phone that is turned', [{ keyboard: 300 }, { page: [844, 390] }, { keyboard: 200 }], 200],
  ['makes a turned page smaller', [{ keyboard: 300 }, { page: [390, 544] }, { page: [844, 90] }], 0],
])('a keyboard that %s covers what it covers', (_what, steps, covered) => {
  const page = { innerWidth: 390, innerHeight: 844 }
  const cover = createKeyboardCover(page)
  for (const step of steps) {
    if ('keyboard' in step) cover.setKeyboardHeight(step.keyboard)
    else if ('wait' in step) vi.advanceTimersByTime(step.wait)
    else {
      ;[page.innerWidth, page.innerHeight] = step.page
      // Takes no size, so `page` must already hold the new one.
      cover.handlePageResize()
    }
  }
  expect(cover.height()).toBe(covered)
})

it('removes the styles of the keyboard when the page unmounts while it is open', () => {
  const { style, dataset } = document.documentElement
  const page = renderHook(useNativeKeyboardInsets)
  phone.moveKeyboard(300)
  expect([style.getPropertyValue('--keyboard-cover'), dataset.keyboard]).toEqual(['300px', 'open'])
  page.unmount()
  // A removed custom property reads as '', a removed data attribute as undefined.
  expect([style.getPropertyValue('--keyboard-cover'), dataset.keyboard]).toEqual(['', undefined])
})
