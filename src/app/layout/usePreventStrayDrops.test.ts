/*
 * Checks which drags the hook refuses, by the data types they carry.
 */
import { renderHook } from '@testing-library/react'
import { expect, it } from 'vitest'
import { usePreventStrayDrops } from './usePreventStrayDrops'

it.each([
  ['a file', ['Files'], true],
  ['a listed note', ['application/x-sorna-note', 'text/plain'], true],
  ['text', ['text/plain'], false],
])('drops that nothing on the page handles: %s', (_, types, isRefused) => {
  const { unmount } = renderHook(usePreventStrayDrops)
  // It must bubble to reach the listener on the window, and be cancelable, or `preventDefault`
  // would leave `defaultPrevented` false.
  const event = Object.assign(new Event('dragover', { bubbles: true, cancelable: true }), {
    dataTransfer: { types, dropEffect: 'move' },
  })
  document.body.dispatchEvent(event)
  expect([event.defaultPrevented, event.dataTransfer.dropEffect]).toEqual([isRefused, isRefused ? 'none' : 'move'])
  unmount()
})
