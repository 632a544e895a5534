/*
 * Follows one field through changes of its saved value, typing, blur and unmount.
 */
import { render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, it, vi } from 'vitest'
import { useSaveOnBlur } from './useSaveOnBlur'

function Count({ count, save }: { count: string; save(typed: string): void }) {
  return <input {...useSaveOnBlur(count, save)} />
}

it('follows its value until the user types, and saves only typed text', async () => {
  const save = vi.fn()
  const { rerender, unmount } = render(<Count count="5" save={save} />)
  const field = screen.getByRole<HTMLInputElement>('textbox')
  rerender(<Count count="9" save={save} />)
  await userEvent.click(field)
  await userEvent.tab()
  // The field had the focus, but without typing there is no draft to save.
  expect(save).not.toHaveBeenCalled()
  await userEvent.type(field, '1')
  rerender(<Count count="7" save={save} />)
  // The draft '91' hides the new value 7 until the blur.
  expect(field.value).toBe('91')
  await userEvent.tab()
  expect(save.mock.calls).toEqual([['91']])
  expect(field.value).toBe('7')
  await userEvent.type(field, '3')
  unmount()
  // Closing the field without a blur saves the draft, too.
  expect(save).toHaveBeenLastCalledWith('73')
})
