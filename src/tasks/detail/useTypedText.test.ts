/*
 * Runs the hook with a `save` that stays unanswered until the test resolves it, so text can be
 * typed and the panel closed and reopened while a save is pending.
 */
import { act, renderHook } from '@testing-library/react'
import { expect, it } from 'vitest'
import { useTypedText } from './useTypedText'

it('what is typed while the last words are on their way follows them, also from a panel that is closed and opened again', async () => {
  const sent: string[] = []
  let arrive = (_isSaved: boolean) => {}
  const save = (text: string) => {
    sent.push(text)
    return new Promise<boolean>((resolve) => {
      // Each save replaces `arrive`, so calling it answers the latest save. A save whose resolver
      // was replaced before that gets no answer.
      arrive = resolve
    })
  }
  const open = (stored: string) =>
    renderHook(() => useTypedText({ taskId: 'task', field: 'description', stored, save }))
  const first = open('')
  act(() => first.result.current.change('What was'))
  await act(async () => void first.result.current.leave())
  act(() => first.result.current.change('What was agreed'))
  // Unmounting runs the hook's cleanup, which commits what was typed last.
  first.unmount()
  // The list shows what is on its way.
  const second = open('What was')
  expect(second.result.current.text).toBe('What was agreed')
  await act(async () => arrive(true))
  await act(async () => arrive(true))
  expect([sent, second.result.current.text]).toEqual([['What was', 'What was agreed'], 'What was agreed'])
  second.unmount()
  expect(open('What was agreed').result.current.text).toBe('What was agreed')
})
