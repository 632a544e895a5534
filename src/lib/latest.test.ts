/*
 * Each new request makes earlier checks false, even if its own check is dropped.
 */
import { expect, it } from 'vitest'
import { latest } from './latest'

it('counts only what was asked for last, and nothing after an end', () => {
  const ask = latest()
  const first = ask()
  expect(first()).toBe(true)
  const second = ask()
  expect([first(), second()]).toEqual([false, true])
  ask()
  expect(second()).toBe(false)
})
