/*
 * Checks how a date field behaves while a date is only partly entered. `enter` imitates the
 * browser's input event for that state, and the tests compare the shown value, the `value`
 * attribute and the calls of `onChange`. The first test covers the default, the second one
 * `ignoresIncomplete` together with blur.
 */
import { fireEvent, render, screen } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { DateInput } from './DateInput'

/** Browsers report an incomplete date as an empty value. */
function enter(field: HTMLInputElement, value: string, badInput = false): void {
  // `badInput` tells an incomplete date from a cleared field, as both have an empty value. Without
  // `configurable`, the second call for the same field would throw.
  Object.defineProperty(field, 'validity', { configurable: true, value: { badInput } })
  fireEvent.input(field, { target: { value } })
}

it('writes nothing into the field while a date is incomplete, but shows changes from outside', () => {
  const onChange = vi.fn()
  const renderValue = (value: string) => <DateInput type="date" aria-label="Until" value={value} onChange={onChange} />
  const { rerender } = render(renderValue('2026-03-05'))
  const field = screen.getByLabelText<HTMLInputElement>('Until')
  enter(field, '', true)
  expect(onChange).toHaveBeenLastCalledWith('')
  rerender(renderValue(''))
  // Firefox clears all parts when the attribute changes.
  expect(field.getAttribute('value')).toBe('2026-03-05')
  rerender(renderValue('2027-01-01'))
  expect(field.value).toBe('2027-01-01')
})

it('reports only complete dates if others are ignored, and shows the stored date on blur', () => {
  const onChange = vi.fn()
  render(<DateInput type="date" aria-label="Due" ignoresIncomplete value="2026-03-05" onChange={onChange} />)
  const field = screen.getByLabelText<HTMLInputElement>('Due')
  // A year typed digit by digit passes through 0202, which is a complete date for the browser, so
  // `badInput` is false there.
  for (const [value, isIncomplete] of [
    ['', true],
    ['0202-03-05', false],
  ] as const) {
    enter(field, value, isIncomplete)
    fireEvent.blur(field)
    expect(field.value).toBe('2026-03-05')
  }
  expect(onChange).not.toHaveBeenCalled()
  // The first part is removed, then the others: React reports only the first change.
  enter(field, '', true)
  enter(field, '')
  fireEvent.blur(field)
  expect(onChange.mock.calls).toEqual([['']])
})
