/*
 * Checks that a number field leaves the typed text alone until blur, while its parent already
 * receives the corrected number.
 */
import { fireEvent, render } from '@testing-library/react'
import { useState } from 'react'
import { expect, it } from 'vitest'
import { NumberInput } from './NumberInput'

/**
 * The label shows the number that the parent holds, so 587000 in the field can be compared with
 * the 65535 reported.
 */
function PortField() {
  const [port, setPort] = useState(25)
  return <NumberInput min={1} max={65535} emptyValue={465} aria-label={`${port}`} value={port} onChange={setPort} />
}

it.each([
  ['', 465],
  ['5', 5],
  ['587', 587],
  ['587000', 65535],
])('keeps "%s" while it is typed, and shows %i afterwards', (typed, value) => {
  const field = render(<PortField />).container.querySelector('input') as HTMLInputElement
  fireEvent.change(field, { target: { value: typed } })
  expect(field.value).toBe(typed)
  expect(field.ariaLabel).toBe(`${value}`)
  fireEvent.blur(field)
  expect(field.value).toBe(String(value))
})
