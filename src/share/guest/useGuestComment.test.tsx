/*
 * Tests that a guest's comment outlives both the field it was typed in and a send without a
 * response. Drafts are kept outside the hooks, so they also last from one test to the next, which
 * is why the tests use different note keys.
 */
import { act, cleanup, renderHook } from '@testing-library/react'
import { afterEach, expect, it } from 'vitest'
import { listUnsentComments } from './guestDrafts'
import { useGuestComment, useUnsendableComment } from './useGuestComment'

afterEach(cleanup)

it('offers an unsent comment after the link has ended, until the guest discards it', () => {
  const field = renderHook(() => useGuestComment('link', []))
  act(() => field.result.current.setText('A long thought'))
  field.unmount()
  const page = renderHook(({ isSilenced }) => useUnsendableComment('link', isSilenced), {
    initialProps: { isSilenced: false },
  })
  expect(page.result.current.draft).toBeNull()
  // The stored text is taken over only when `isSilenced` turns true.
  page.rerender({ isSilenced: true })
  expect(page.result.current.draft?.content).toBe('A long thought')
  act(() => page.result.current.remove())
  expect(page.result.current.draft).toBeNull()
  // A new field starts empty, so discarding has cleared the stored text and not just the state of
  // the hook.
  expect(renderHook(() => useGuestComment('link', [])).result.current.text).toBe('')
})

it('lists the notes with unsent comments of a closed publication', () => {
  for (const [note, publication] of [
    ['rake', 'garden'],
    ['loaf', 'kitchen'],
  ]) {
    const field = renderHook(() => useGuestComment(note ?? '', [], publication))
    act(() => field.result.current.setText(`About the ${note}`))
  }
  expect(listUnsentComments('garden')).toEqual(['rake'])
})

it('sends new text as a separate comment after the response to the first was lost', async () => {
  const field = renderHook(() => useGuestComment('typed over', []))
  const stored = new Map<string, string>()
  let isAnswering = false
  const say = async ({ id, content }: { id: string; content: string }) => {
    // Keeps the first content of an id. The retry with "Second" therefore gets "First" back, and
    // the hook sends the rest under a new id.
    if (!stored.has(id)) stored.set(id, content)
    return isAnswering ? { id, content: stored.get(id) ?? '' } : null
  }
  act(() => field.result.current.setText('First'))
  await act(() => field.result.current.send(say))
  act(() => field.result.current.setText('Second'))
  isAnswering = true
  await act(() => field.result.current.send(say))
  expect([...stored.values()]).toEqual(['First', 'Second'])
  expect(field.result.current.text).toBe('')
})
