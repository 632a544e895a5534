/*
 * Checks how often the title field passes typed text on. Fake timers replace the clock, so the
 * seconds of typing pass at once and the calls of `onTyping` can be counted exactly.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { changeLanguage } from '@/i18n'
import { TitleField } from './TitleField'

afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

it('reports changes at least every second while the user types, and the last one when the field loses the focus', async () => {
  await changeLanguage('en')
  vi.useFakeTimers()
  const field = { input: { current: null }, isComposing: { current: false } }
  const [onTyping, ignore] = [vi.fn(), () => {}]
  render(
    <TitleField
      field={field}
      title=""
      editable
      onTyping={onTyping}
      onLeave={ignore}
      onEnter={ignore}
      onSave={ignore}
    />,
  )
  const area = screen.getByRole('textbox')
  for (let second = 1; second <= 3; second += 1) {
    // Ten inputs 100 ms apart make up one second. A delay that starts again with each key would
    // report nothing here.
    for (let key = 0; key < 10; key += 1) {
      fireEvent.input(area, { target: { value: `${second} ${key}` } })
      vi.advanceTimersByTime(100)
    }
    expect(onTyping.mock.calls.length).toBeGreaterThanOrEqual(second)
  }
  const { length } = onTyping.mock.calls
  fireEvent.input(area, { target: { value: 'left' } })
  fireEvent.blur(area)
  // Shows that the blur has reported 'left' at once, and that no waiting timer reports it again.
  vi.advanceTimersByTime(2000)
  expect(onTyping.mock.calls.length).toBe(length + 1)
})
