import { beforeEach, expect, it, vi } from 'vitest'
import { nextWriteStamp } from './writeStamps'

beforeEach(() => {
  localStorage.clear()
  vi.useFakeTimers()
})

const numberOf = (step: string) => Number(step.split(' ')[1])

it('never counts back, though the clock does and another window stores what it had read before', () => {
  vi.setSystemTime(2_000_000)
  const steps = [nextWriteStamp()]
  const read = { ...localStorage }
  vi.setSystemTime(1_000_000)
  steps.push(nextWriteStamp(), nextWriteStamp())
  Object.assign(localStorage, read)
  steps.push(nextWriteStamp())
  const numbers = steps.map(numberOf)
  expect(numbers).toEqual([...new Set(numbers)].sort((one, other) => one - other))
  expect(new Set(steps.map((step) => step.split(' ')[0])).size).toBe(1)
})
