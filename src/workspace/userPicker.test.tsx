/*
 * Drives the user picker through its combobox, with a mocked search and fake timers. Each test
 * begins with `open`, which renders a form that holds the chosen person and lets the first search
 * answer. Of the four users, ann and cho carry a label, so only ben and dan can be picked.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { User } from '@/api/records'
import { startI18n } from '@/i18n'
import { UserPicker } from './UserPicker'
import type { Person } from './userDisplayName'

const people = ['ann', 'ben', 'cho', 'dan'].map((name) => ({ id: name, username: name }) as User)
const disabled = new Map([
  ['ann', 'You'],
  ['cho', 'Member'],
])

const search = vi.spyOn(api, 'searchUsers')

startI18n()
// There is no layout here to scroll in.
Element.prototype.scrollIntoView = () => {}
beforeEach(() => {
  vi.useFakeTimers()
  // The reset also drops calls and one-time answers of the previous test, so call counts start at
  // zero.
  search.mockReset().mockResolvedValue(people)
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

function Form() {
  const [person, setPerson] = useState<Person | null>(null)
  return <UserPicker value={person} onChange={setPerson} disabledUserLabels={disabled} />
}

/**
 * The async variant lets the promises of the search settle between timers, and `act` applies the
 * resulting state before the next check.
 */
const wait = (time: number) => act(() => vi.advanceTimersByTimeAsync(time))
const press = (key: string, more = {}) => fireEvent.keyDown(screen.getByRole('combobox'), { key, ...more })
const active = () => screen.queryByRole('option', { selected: true })?.id

async function open(): Promise<void> {
  render(<Form />)
  fireEvent.focus(screen.getByRole('combobox'))
  // The search for an empty text waits 0 ms, so this is enough to bring the results.
  await wait(0)
}

it('moves between users that can be picked, and ignores Enter during IME composition', async () => {
  await open()
  expect(search).toHaveBeenCalledWith(undefined)
  // ann comes first but is disabled, so the highlight starts at ben; the two steps below skip cho
  // and wrap around.
  expect(active()).toBe('user-picker-option-ben')
  press('ArrowDown')
  expect(active()).toBe('user-picker-option-dan')
  press('ArrowDown')
  expect(active()).toBe('user-picker-option-ben')
  // Neither this Enter nor the click on cho's label may choose anybody: the combobox goes away
  // only once a person is chosen.
  press('Enter', { isComposing: true })
  fireEvent.click(screen.getByText('Member'))
  expect(screen.queryByRole('combobox')).not.toBeNull()
  press('Enter')
  expect(screen.queryByRole('combobox')).toBeNull()
  expect(screen.getByText('ben')).toBeTruthy()
})

it('searches when typing pauses, and ignores outdated responses', async () => {
  await open()
  let answerLate: (users: User[]) => void = () => {}
  // Holds back the answer to 'd' alone; `answerLate` gives it at the end of the test.
  search.mockImplementationOnce(() => new Promise((resolve) => (answerLate = resolve)))
  const type = (value: string) => fireEvent.change(screen.getByRole('combobox'), { target: { value } })
  type('d')
  await wait(249)
  // The one call is from opening. The search for 'd' is due at 250 ms, one more than has passed.
  expect(search).toHaveBeenCalledTimes(1)
  await wait(1)
  search.mockResolvedValue(people.slice(3))
  type('da')
  await wait(250)
  expect(search.mock.calls.map(([query]) => query)).toEqual([undefined, 'd', 'da'])
  // The answer to 'd' arrives after that to 'da' and has all four users, yet the list must still
  // show only dan.
  await act(async () => answerLate(people))
  expect(screen.getAllByRole('option').map(({ id }) => id)).toEqual(['user-picker-option-dan'])
})
