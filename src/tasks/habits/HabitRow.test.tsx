/*
 * Checks when a habit row sends its note: after a blur, together with a status, during a pending
 * check-in and before archiving. `show` renders a row with mocked actions, and the tests read the
 * status and the note from the second and third argument of `onCheckin`.
 */
import { act, fireEvent, render, waitFor, within } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import type { Habit } from '@/api/routes/habits'
import { startI18n } from '@/i18n'
import { HabitRow } from './HabitRow'

startI18n()

const habit = { id: 'read', title: 'Read', todayNote: '', todayStatus: null } as Habit

function show(fields: Partial<Habit>) {
  const onCheckin = vi.fn(async () => {})
  const actions = { onCheckin, onArchiveToggle: vi.fn(async () => {}), onDelete: vi.fn() }
  const { container, unmount } = render(<HabitRow habit={{ ...habit, ...fields }} {...actions} />)
  const row = within(container)
  return {
    container,
    onCheckin,
    unmount,
    field: row.getByRole('textbox'),
    // The status buttons come first in the row, so the first button is 'success'.
    press: () => fireEvent.click(row.getAllByRole('button')[0]!),
  }
}

it('saves a note on blur after the check-in, and keeps an earlier one until the check-in', async () => {
  // Without a check-in today there is no status to send the note with, so neither the blur nor the
  // unmount may call `onCheckin`.
  const open = show({})
  fireEvent.change(open.field, { target: { value: 'ten pages' } })
  fireEvent.blur(open.field)
  open.unmount()
  expect(open.onCheckin).not.toHaveBeenCalled()

  // Each case uses a habit id of its own, because drafts are stored by habit and the one typed for
  // 'read' is still there.
  const ticked = show({ id: 'walk', todayStatus: 'partial' })
  fireEvent.change(ticked.field, { target: { value: 'to the lake' } })
  fireEvent.blur(ticked.field)
  await waitFor(() => expect(ticked.onCheckin).toHaveBeenCalledOnce())
  expect(ticked.onCheckin.mock.calls[0]?.slice(1, 3)).toEqual(['partial', 'to the lake'])
})

it('sends the note together with a status change, and only once', async () => {
  const { field, onCheckin, press } = show({ id: 'swim', todayStatus: 'partial' })
  vi.useFakeTimers()
  fireEvent.change(field, { target: { value: 'all of it' } })
  fireEvent.blur(field)
  press()
  // Runs far past the delay of the blur timer. If the click had not cancelled it, a second call
  // with 'partial' would show up here.
  await act(() => vi.advanceTimersByTimeAsync(10_000))
  vi.useRealTimers()
  expect(onCheckin.mock.calls.map((call) => (call as unknown[]).slice(1, 3))).toEqual([['success', 'all of it']])
})

it('sends a note and another status during a pending check-in', async () => {
  let answer = () => {}
  const onCheckin = vi.fn(
    () =>
      new Promise<void>((resolve) => {
        // Each call replaces `answer`, and it is first used at the end, so the first check-in
        // stays pending throughout the test.
        answer = resolve
      }),
  )
  const row = (fields: Partial<Habit>) => (
    <HabitRow
      habit={{ ...habit, id: 'draw', ...fields }}
      {...{ onCheckin, onArchiveToggle: vi.fn(), onDelete: vi.fn() }}
    />
  )
  const { container, rerender } = render(row({}))
  const field = within(container).getByRole('textbox')
  fireEvent.click(within(container).getAllByRole('button')[0]!)
  // The parent shows the new status before the request is answered, which gives the blur a status
  // to send the note with.
  rerender(row({ todayStatus: 'success' }))
  fireEvent.change(field, { target: { value: 'a tree' } })
  fireEvent.blur(field)
  await waitFor(() => expect(onCheckin).toHaveBeenCalledTimes(2))
  expect((onCheckin.mock.calls[1] as unknown[]).slice(1, 3)).toEqual(['success', 'a tree'])
  fireEvent.click(within(container).getByRole('button', { name: 'Partial' }))
  // The note is the same one that is already on its way, but a status button sends it regardless,
  // since the status is new.
  expect((onCheckin.mock.calls[2] as unknown[]).slice(1, 3)).toEqual(['partial', 'a tree'])
  answer()
})

it('saves a note before the habit is archived', () => {
  const { container, field, onCheckin } = show({ id: 'sing', todayStatus: 'success' })
  fireEvent.change(field, { target: { value: 'a song' } })
  fireEvent.blur(field)
  fireEvent.click(within(container).getByRole('button', { name: 'Archive' }))
  // There is no waiting here: the archive click itself has to send the note, ahead of the blur
  // timer.
  expect(onCheckin).toHaveBeenCalledOnce()
})
