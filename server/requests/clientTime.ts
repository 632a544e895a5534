import type { FastifyRequest } from 'fastify'
import { clamp } from '@/lib/clamp'
import { addDaysToDateKey, isDayWithinReach } from '@/lib/dateKeys'
import { serverTimestamp } from '../notes/time'
import { invalid } from '../refusal'
import { createLruCache } from '../scheduling/lruCache'

/*
 * Days and times of tasks, and the days that lists ask for, are those of the user's device. Each request names its time
 * zone; the server's own never counts.
 */

/** Making one takes longer than asking it. null: there is no such zone. */
const clocks = createLruCache<Intl.DateTimeFormat | null>(200)
/** Outside, clocks don't show four digits for the year, and no zone changes. */
const [firstInstant, lastInstant] = [Date.UTC(1000, 0, 3), Date.UTC(9999, 11, 29)]

/** As `Intl` names zones; "UTC" for clients that say nothing, or nothing known. */
export function timeZoneOf(request: FastifyRequest): string {
  const zone = request.headers['x-time-zone']
  return typeof zone === 'string' && clockOf(zone) ? zone : 'UTC'
}

function clockOf(zone: string): Intl.DateTimeFormat | null {
  const known = clocks.get(zone)
  if (known !== undefined) return known
  let clock: Intl.DateTimeFormat | null = null
  try {
    clock = new Intl.DateTimeFormat('sv-SE', { timeZone: zone, dateStyle: 'short', timeStyle: 'medium' })
  } catch {
    // not a zone
  }
  clocks.set(zone, clock)
  return clock
}

/** "2024-05-06T09:30:00" by the clocks of that zone. */
export function localTime(zone: string, instant = new Date()): string {
  const clock = clockOf(zone)
  if (!clock) throw new Error(`There is no time zone "${zone}".`)
  return clock.format(instant).replace(' ', 'T')
}

export const localDay = (zone: string, instant = new Date()) => localTime(zone, instant).slice(0, 10)

/** Milliseconds since the epoch of a time on that zone's clocks. */
export function instantOf(local: string, zone: string): number {
  const asUtc = Date.parse(`${local.slice(0, 16).replace(' ', 'T')}Z`)
  function offsetAt(instant: number): number {
    const counted = clamp(instant, firstInstant, lastInstant)
    return Date.parse(`${localTime(zone, new Date(counted))}Z`) - Math.floor(counted / 1000) * 1000
  }
  const first = asUtc - offsetAt(asUtc)
  return asUtc - offsetAt(first)
}

/** A day that somebody names. */
export function requireDay(day: unknown): string {
  if (typeof day === 'string' && isDayWithinReach(day)) return day
  throw invalid(
    'A day is written as YYYY-MM-DD, with a year from 1000 to 9999.',
    '日期的格式应为 YYYY-MM-DD，年份应在 1000 到 9999 之间',
  )
}

/** When a day of that zone begins, or the one so many days later, in the form that rows store. */
export function startOfDay(day: string, zone: string, daysLater = 0): string {
  return serverTimestamp(new Date(instantOf(`${addDaysToDateKey(requireDay(day), daysLater)}T00:00`, zone)))
}
