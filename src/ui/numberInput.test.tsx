import { fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { expect, it } from 'vitest'
import { NumberInput } from './NumberInput'

function PortField() {
  const [port, setPort] = useState(25)
  return (
    <label>
      {`Port ${port}`}
      <NumberInput min={1} max={65535} emptyValue={465} value={port} onChange={setPort} />
    </label>
  )
}

it.each([
  ['', 465],
  ['5', 5],
  ['587', 587],
  ['587000', 65535],
])('keeps "%s" while it is typed, and shows %i afterwards', (typed, value) => {
  render(<PortField />)
  const field = screen.getByLabelText<HTMLInputElement>('Port 25')
  fireEvent.change(field, { target: { value: typed } })
  expect(field.value).toBe(typed)
  screen.getByText(`Port ${value}`)
  fireEvent.blur(field)
  expect(field.value).toBe(String(value))
})
