import type { FastifyRequest } from 'fastify'
import { addDaysToDateKey, isDateKey } from '@/lib/dateKeys'
import { serverTimestamp } from './notes/time'
import { invalid } from './refusal'

/*
 * Days and times of tasks, and the days that lists ask for, are those of the user's device. Each request names its time
 * zone; the server's own never counts.
 */

const known = new Map<string, boolean>()
const clocks = new Map<string, Intl.DateTimeFormat>()

/** As `Intl` names zones; "UTC" for clients that say nothing, or nothing known. */
export function timeZoneOf(request: FastifyRequest): string {
  const zone = request.headers['x-time-zone']
  return typeof zone === 'string' && isZone(zone) ? zone : 'UTC'
}

function isZone(zone: string): boolean {
  let isValid = known.get(zone)
  if (isValid === undefined) {
    try {
      new Intl.DateTimeFormat('en', { timeZone: zone })
      isValid = true
    } catch {
      isValid = false
    }
    if (known.size < 1000) known.set(zone, isValid)
  }
  return isValid
}

/** "2024-05-06T09:30:00" by the clocks of that zone. */
export function localTime(zone: string, instant = new Date()): string {
  let clock = clocks.get(zone)
  if (!clock) {
    clock = new Intl.DateTimeFormat('sv-SE', {
      timeZone: zone,
      dateStyle: 'short',
      timeStyle: 'medium',
    })
    clocks.set(zone, clock)
  }
  return clock.format(instant).replace(' ', 'T')
}

export const localDay = (zone: string, instant = new Date()) => localTime(zone, instant).slice(0, 10)

/** Milliseconds since the epoch of a time on that zone's clocks. */
export function instantOf(local: string, zone: string): number {
  const asUtc = Date.parse(`${local.slice(0, 16).replace(' ', 'T')}Z`)
  function offsetAt(instant: number): number {
    return Date.parse(`${localTime(zone, new Date(instant))}Z`) - Math.floor(instant / 1000) * 1000
  }
  const first = asUtc - offsetAt(asUtc)
  return asUtc - offsetAt(first)
}

/** When a day of that zone begins, or the one so many days later, in the form that rows store. */
export function startOfDay(day: string, zone: string, daysLater = 0): string {
  if (!isDateKey(day)) throw invalid('A day is written as YYYY-MM-DD.', '日期的格式应为 YYYY-MM-DD')
  return serverTimestamp(new Date(instantOf(`${addDaysToDateKey(day, daysLater)}T00:00`, zone)))
}
