import { act, cleanup, renderHook } from '@testing-library/react'
import { afterEach, expect, it } from 'vitest'
import { listUnsentComments } from './guestDrafts'
import { useGuestComment, useUnsendableComment } from './useGuestComment'

afterEach(cleanup)

it('what a guest is saying when the link ends is on offer until they have dealt with it', () => {
  const field = renderHook(() => useGuestComment('link', []))
  act(() => field.result.current.write('A long thought'))
  field.unmount()
  const page = renderHook(({ isSilenced }) => useUnsendableComment('link', isSilenced), {
    initialProps: { isSilenced: false },
  })
  expect(page.result.current.draft).toBeNull()
  page.rerender({ isSilenced: true })
  expect(page.result.current.draft?.content).toBe('A long thought')
  act(() => page.result.current.drop())
  expect(page.result.current.draft).toBeNull()
  expect(renderHook(() => useGuestComment('link', [])).result.current.text).toBe('')
})

it('finds what was begun at the notes of a publication, once nobody tells any more which these were', () => {
  for (const [note, publication] of [
    ['rake', 'garden'],
    ['loaf', 'kitchen'],
  ]) {
    const field = renderHook(() => useGuestComment(note ?? '', [], publication))
    act(() => field.result.current.write(`About the ${note}`))
  }
  expect(listUnsentComments('garden')).toEqual(['rake'])
})

it('sends a text typed over one whose answer got lost as a comment of its own', async () => {
  const field = renderHook(() => useGuestComment('typed over', []))
  const stored = new Map<string, string>()
  let isAnswering = false
  const say = async ({ id, content }: { id: string; content: string }) => {
    if (!stored.has(id)) stored.set(id, content)
    return isAnswering ? { id, content: stored.get(id) ?? '' } : null
  }
  act(() => field.result.current.write('First'))
  await act(() => field.result.current.send(say))
  act(() => field.result.current.write('Second'))
  isAnswering = true
  await act(() => field.result.current.send(say))
  expect([...stored.values()]).toEqual(['First', 'Second'])
  expect(field.result.current.text).toBe('')
})
