/*
 * Checks that a newer request turns every earlier check false.
 */
import { expect, it } from 'vitest'
import { trackLatestRequest } from './trackLatestRequest'

it('counts only what was asked for last, and nothing after an end', () => {
  const ask = trackLatestRequest()
  const first = ask()
  expect(first()).toBe(true)
  const second = ask()
  expect([first(), second()]).toEqual([false, true])
  // Asking without using the result is enough to end `second`.
  ask()
  expect(second()).toBe(false)
})
