/*
 * Tests parts of the phone interface without a phone: the back button, selecting a whole note, and
 * the place of the selection toolbar.
 */
import { EditorView } from '@codemirror/view'
import { renderHook } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { readSelectedText, selectWholeText } from '@/editor/selectedText'
import { placeSelectionToolbar } from './AndroidSelectionToolbar'
import { useAndroidBackButton } from './useAndroidBackButton'

/**
 * `vi.mock` is moved above the imports, so the object that its factory uses must be hoisted too.
 */
const phone = vi.hoisted(() => ({ pressBack: () => {}, exit: vi.fn(async () => {}) }))
vi.mock('@/platform/nativeApp', async (original) => ({
  ...(await original<object>()),
  isNativeApp: () => true,
  exitNativeApp: phone.exit,
  onBackButton(listener: () => void) {
    // Keeps the hook's listener, so that the test can press the button by calling it.
    phone.pressBack = listener
    return () => {}
  },
}))
afterEach(() => vi.useRealTimers())

it('closes the app on two quick presses of the back button in the list', () => {
  vi.useFakeTimers()
  const onBackToList = vi.fn()
  const { rerender } = renderHook(useAndroidBackButton, {
    initialProps: { mobileView: 'editor' as 'editor' | 'list', onBackToList },
  })
  phone.pressBack()
  expect(onBackToList).toHaveBeenCalledOnce()
  rerender({ mobileView: 'list', onBackToList })
  phone.pressBack()
  // Exactly 2000 ms is too late, so the second press counts as a new first one. The third comes
  // 1999 ms after it and closes the app.
  vi.advanceTimersByTime(2000)
  phone.pressBack()
  expect(phone.exit).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1999)
  phone.pressBack()
  expect(phone.exit).toHaveBeenCalledOnce()
})

it('selects and copies a whole long note, although only visible lines are rendered', () => {
  const text = Array.from({ length: 5000 }, (_, index) => `Line ${index}`).join('\n')
  const view = new EditorView({ doc: text, parent: document.body })
  const editor = { kind: 'markdown', view, root: view.contentDOM, noteId: 'a' } as const
  // Makes sure that the page holds only a part of the text. Otherwise the test would pass even if
  // the selection were read from the rendered lines.
  expect(view.contentDOM.textContent?.length).toBeLessThan(text.length)
  selectWholeText(editor)
  expect(readSelectedText(editor)).toBe(text)
  view.destroy()
})

it('shows the selection toolbar above the text, and always on the screen', () => {
  const size = { width: 118, height: 42 }
  const screen = { top: 0, left: 0, width: 400, height: 800 }
  const cases: [rect: [x: number, y: number, width: number], place: [top: number, left: number]][] = [
    [
      [100, 300, 100],
      [248, 91],
    ],
    [
      [100, 30, 100],
      [60, 91],
    ],
    [
      [380, 300, 20],
      [248, 274],
    ],
    [
      [0, 2000, 20],
      [750, 8],
    ],
  ]
  // In the first case, top is 300 - 42 - 10 = 248 and left is 100 + 50 - 59 = 91, centred over the
  // text. The second has no room above, so the toolbar goes below: 30 + 20 + 10 = 60. The others
  // are held 8 pixels inside the screen: left 400 - 118 - 8 = 274, and top 800 - 42 - 8 = 750 with
  // left 8.
  for (const [[x, y, width], [top, left]] of cases) {
    expect(placeSelectionToolbar(size, new DOMRect(x, y, width, 20), screen)).toEqual({ top, left })
  }
})
