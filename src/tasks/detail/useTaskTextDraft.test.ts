/*
 * Runs the text draft hook against `save` stubs that record what they receive and decide whether a
 * save succeeds, fails or stays pending. Rendering again with another `stored` plays the part of a
 * list update. Drafts outlive the component, in a map of pending saves and in device storage, so
 * each test uses its own task id to keep its text apart from the others.
 */
import { act, renderHook } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import type { TaskChange } from '@/api/routes/tasks'
import { useTaskTextDraft } from './useTaskTextDraft'

it('saves text typed during a pending save afterwards, even if the panel was closed and reopened', async () => {
  const sent: string[] = []
  // Each save replaces this with its own resolver, so the first call below settles 'What was' and
  // the second settles 'What was agreed'.
  let receiveContent = (_isSaved: boolean) => {}
  const save = ({ description = '' }: TaskChange) => {
    sent.push(description)
    return new Promise<boolean>((resolve) => {
      receiveContent = resolve
    })
  }
  const open = (stored: string) =>
    renderHook(() =>
      useTaskTextDraft({
        taskId: 'task',
        field: 'description',
        stored,
        title: 'Task',
        isListed: true,
        isDeleted: false,
        save,
      }),
    )
  const first = open('')
  act(() => first.result.current.change('What was'))
  // `void` keeps `act` from waiting for the commit, which can't finish before `receiveContent` is
  // called.
  await act(async () => void first.result.current.commitOnBlur())
  act(() => first.result.current.change('What was agreed'))
  // Closing commits again, but a save is still pending, so the draft only notes that another one
  // is needed.
  first.unmount()
  // The list shows the pending text.
  const second = open('What was')
  expect(second.result.current.text).toBe('What was agreed')
  await act(async () => receiveContent(true))
  await act(async () => receiveContent(true))
  expect([sent, second.result.current.text]).toEqual([['What was', 'What was agreed'], 'What was agreed'])
  second.unmount()
  // No save is pending and the stored draft was dropped, so a new field starts from `stored`.
  expect(open('What was agreed').result.current.text).toBe('What was agreed')
})

it('keeps all text written in a task that another user deletes in the meantime', async () => {
  const sent: string[] = []
  const kept: string[] = []
  const task = { taskId: 'other', field: 'description', title: 'Task' } as const
  const saving = {
    ...task,
    stored: '',
    isListed: true,
    isDeleted: false,
    // `push` returns the new length, so the first save succeeds with 1 and the second fails with
    // 2.
    save: async ({ description = '' }: TaskChange) => sent.push(description) === 1,
  }
  const { result, rerender, unmount } = renderHook(useTaskTextDraft, { initialProps: saving })
  act(() => result.current.change('Half'))
  await act(() => result.current.commit())
  act(() => result.current.change('Half an hour'))
  await act(() => result.current.commit())
  const gone = { ...saving, stored: 'Half', isListed: false }
  rerender(gone)
  rerender({ ...gone, isDeleted: true, save: async ({ description = '' }) => kept.push(description) > 0 })
  // Lets the save started by the deletion effect finish. While it is pending, closing the field
  // would not send the later text at once.
  await act(async () => {})
  expect([sent, kept, result.current.text]).toEqual([['Half', 'Half an hour'], ['Half an hour'], 'Half an hour'])
  act(() => result.current.change('Half an hour of notes'))
  unmount()
  expect(kept).toEqual(['Half an hour', 'Half an hour of notes'])
})

it('merges concurrent changes to a title, and sends the merge base', async () => {
  const saves: unknown[] = []
  const save = async ({ title }: TaskChange, base: TaskChange) => saves.push([title, base.title]) > 0
  const shown = { taskId: 'shared', field: 'title', title: 'Task', isListed: true, isDeleted: false, save } as const
  const { result, rerender } = renderHook(useTaskTextDraft, { initialProps: { ...shown, stored: 'Call Ann' } })
  act(() => result.current.change('Please call Ann'))
  rerender({ ...shown, stored: 'Call Ann today' })
  // Both changes to 'Call Ann' survive, and the server's text becomes the new merge base.
  expect(result.current.text).toBe('Please call Ann today')
  await act(() => result.current.commit())
  expect(saves).toEqual([['Please call Ann today', 'Call Ann today']])
})

it('saves a description while its last word is still open in an input method, and again once it is finished', async () => {
  // The hook uses a typing start of 0 for "nothing typed", so the fake clock must not start at 0.
  vi.useFakeTimers({ now: Date.now() })
  const sent: unknown[] = []
  const save = async ({ description }: TaskChange) => sent.push(description) > 0
  const task = { taskId: 'composed', field: 'description', title: 'Task', stored: '' } as const
  const { result } = renderHook(() => useTaskTextDraft({ ...task, isListed: true, isDeleted: false, save }))
  act(() => result.current.onCompositionStart())
  act(() => result.current.change('买 niu'))
  await act(() => vi.advanceTimersByTimeAsync(1000))
  expect(sent).toEqual([])
  // 1000 + 3000 ms reaches the maximum delay of 4000, which applies while a composition is open.
  await act(() => vi.advanceTimersByTimeAsync(3000))
  expect(sent).toEqual(['买 niu'])
  act(() => result.current.change('买 牛奶'))
  // Replaces the 4000 ms wait of the last change with the usual pause of 1000.
  act(() => result.current.onCompositionEnd())
  await act(() => vi.advanceTimersByTimeAsync(1000))
  expect(sent).toEqual(['买 niu', '买 牛奶'])
  vi.useRealTimers()
})
