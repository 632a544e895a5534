/*
 * Checks how a request's zone header is resolved and how days convert to instants at the ends of
 * the supported years, along with the eviction order of the cache that holds the formatters.
 */
import type { FastifyRequest } from 'fastify'
import { expect, it } from 'vitest'
import { createLruCache } from '../scheduling/lruCache'
import { instantOf, localTime, requireDay, startOfDay, timeZoneOf } from './clientTime'

/**
 * `timeZoneOf` reads nothing but the headers, so a bare object can stand for the request.
 */
const named = (zone: string) => timeZoneOf({ headers: { 'x-time-zone': zone } } as unknown as FastifyRequest)

it('accepts zones in any letter case, and caches a limited number', () => {
  // A known zone comes back spelled as it was sent, not normalized.
  expect(['Asia/Shanghai', 'asia/SHANGHAI', 'Mars/Base', ''].map(named)).toEqual([
    'Asia/Shanghai',
    'asia/SHANGHAI',
    'UTC',
    'UTC',
  ])
  expect(localTime('asia/SHANGHAI', new Date('2024-05-06T01:30:00Z'))).toBe('2024-05-06T09:30:00')
  const memory = createLruCache<number>(3)
  for (const [at, name] of ['a', 'b', 'c'].entries()) memory.set(name, at)
  // Reading `a` makes `b` the least recently used, so adding `d` to the full cache of three evicts
  // `b`.
  memory.get('a')
  memory.set('d', 3)
  expect(['a', 'b', 'c', 'd'].map(memory.get)).toEqual([0, undefined, 2, 3])
})

it('accepts days from 1000 to 9999, and finds their beginning in every zone', () => {
  for (const zone of ['UTC', 'Pacific/Kiritimati', 'America/Los_Angeles']) {
    for (const day of ['1000-01-01', '9999-12-31']) {
      // The 1 asks for the following day, so even after 9999-12-31 the year must keep four digits.
      expect(startOfDay(day, zone, 1)).toMatch(/^(0999|1000|9999)-\d\d-\d\d \d\d:\d\d:\d\d$/)
      expect(instantOf(`${day}T23:59`, zone)).not.toBeNaN()
    }
  }
  // The number fails the string check before its digits are looked at.
  for (const day of ['0999-12-31', '10000-01-01', '2024-02-30', 20240501, undefined]) {
    expect(() => requireDay(day)).toThrow('1000 to 9999')
  }
})
