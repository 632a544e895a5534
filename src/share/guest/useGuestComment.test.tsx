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

it('sends words that were put right under the id that the server has them by, also after a reload', async () => {
  const field = renderHook(({ comments }) => useGuestComment('corrected', comments), {
    initialProps: { comments: [] as { id: string; content: string }[] },
  })
  act(() => field.result.current.write('At sevn'))
  const sent: { id: string; content: string }[] = []
  const say = async (said: { id: string; content: string }) => {
    sent.push(said)
    return sent.length === 1 ? null : said
  }
  await act(() => field.result.current.send(say))
  act(() => field.result.current.write('At seven'))
  field.rerender({ comments: sent.slice() })
  await act(() => field.result.current.send(say))
  expect(sent).toMatchObject([{ content: 'At sevn' }, { id: sent[0]?.id, content: 'At seven' }])
  expect(field.result.current.text).toBe('')
})
