/*
 * Tests the icon cache with fake timers and a faked server. Each icon request waits in `answers`
 * until the test resolves or rejects it, so a test controls the order in which answers and other
 * changes arrive. The cache lives in the module and outlasts a single test, so every test signs in
 * as a new user.
 */
import { act, cleanup, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import { realtimeClient } from '@/api/realtime'
import { storeAuthToken } from '@/api/session'
import { loadNoteIcons, prefetchNoteIcons, saveNoteIcon, useNoteIcon } from './noteIcons'

let answers: { ids: readonly string[]; give(icons: Record<string, string> | Error): Promise<void> }[]

/**
 * Builds a token of three parts separated by dots. Only the middle one has content, the user id as
 * Base64 JSON.
 */
const signIn = (userId: string) => storeAuthToken(`x.${btoa(JSON.stringify({ userId }))}.x`)
let visits = 0

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  answers = []
  vi.spyOn(api, 'getNoteIcons').mockImplementation(
    (ids) =>
      new Promise((resolve, reject) => {
        answers.push({
          ids,
          // `act` lets React apply the updates caused by the answer before the test reads the
          // hooks.
          give: (icons) => act(async () => (icons instanceof Error ? reject(icons) : resolve({ icons }))),
        })
      }),
  )
  vi.spyOn(api, 'setNoteIcon').mockImplementation(async (_, icon) => ({ icon }))
  // A new id counts as a change of account, for which the module drops its icons, request numbers
  // and failure count.
  signIn(`user ${++visits}`)
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const card = (noteId: string) => renderHook(() => useNoteIcon(noteId)).result
const pass = (time: number) => act(() => vi.advanceTimersByTimeAsync(time))

it('loads the icons of all newly visible cards in one request, and follows changes in other windows', async () => {
  const [a, b, again] = [card('a'), card('b'), card('a')]
  await pass(50)
  expect(answers.map(({ ids }) => ids)).toEqual([['a', 'b']])
  await answers[0]?.give({ a: '🍎' })
  expect([a.current, b.current, again.current]).toEqual(['🍎', null, '🍎'])
  act(() => realtimeClient.emit('note:list-updated', { note: { id: 'b', icon: '🍐' } }))
  // A missing `icon` leaves the known one alone, whereas the `null` further down removes it.
  act(() => realtimeClient.emit('note:list-updated', { note: { id: 'a', title: 'no icon in here' } }))
  expect([a.current, b.current]).toEqual(['🍎', '🍐'])
  act(() => realtimeClient.emit('note:list-updated', { note: { id: 'a', icon: null } }))
  expect(a.current).toBe(null)
})

it('preloads the icons of the next notes and does not request them again', async () => {
  card('a')
  // The card has already started the timer, so these ids join its request. Note a is in both lists
  // but is requested once.
  prefetchNoteIcons(['a', 'b', 'c'])
  await pass(50)
  expect(answers.map(({ ids }) => ids)).toEqual([['a', 'b', 'c']])
  await answers[0]?.give({ b: '🍐' })
  // The answer left out c, which is cached as having no icon. That is why the second prefetch
  // requests nothing.
  expect([card('b').current, card('c').current]).toEqual(['🍐', null])
  prefetchNoteIcons(['b', 'c'])
  await pass(50)
  expect(answers).toHaveLength(1)
})

it('keeps a saved icon when an older answer arrives later', async () => {
  const a = card('a')
  await pass(50)
  // The save takes a higher number than the request that is still open, so the older answer is
  // ignored for this note.
  await act(() => saveNoteIcon('a', '🚀'))
  await answers[0]?.give({ a: '🍎' })
  expect(a.current).toBe('🚀')
})

it('does not show icons of another account', async () => {
  const a = card('a')
  await pass(50)
  await answers[0]?.give({ a: '🍎' })
  // Sent at once without the delay, as `answers[1]`, and still open when the account changes.
  const late = loadNoteIcons(['a'])
  act(() => signIn(`user ${++visits}`))
  expect(a.current).toBe(null)
  // This answer was requested for the previous account and is dropped.
  await answers[1]?.give({ a: '🍎' })
  await late
  expect(a.current).toBe(null)
  // The card is still visible, so its icon is requested again for the new account after the usual
  // 50 ms.
  await pass(50)
  await answers[2]?.give({ a: '🍐' })
  expect(a.current).toBe('🍐')
})

it('waits longer after each failure', async () => {
  card('a')
  await pass(50)
  // The pause doubles with each failure in a row. For the first one, nothing may be sent after
  // 1900 ms, and one more request must exist after 2100 ms.
  for (const pause of [2000, 4000, 8000]) {
    const asked = answers.length
    await answers.at(-1)?.give(new Error('away'))
    await pass(pause - 100)
    expect(answers).toHaveLength(asked)
    await pass(200)
    expect(answers).toHaveLength(asked + 1)
  }
})
