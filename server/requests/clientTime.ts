import type { FastifyRequest } from 'fastify'
import { clamp } from '@/lib/clamp'
import { addDaysToDateKey, isSupportedDay } from '@/lib/dateKeys'
import { invalid } from '../httpError'
import { serverTimestamp } from '../notes/time'
import { createLruCache } from '../scheduling/lruCache'

/* Days and times of tasks are in the time zone that each request names, never in that of the server. */

/** Cached, since creating a formatter is slow. null: unknown zone. */
const formatters = createLruCache<Intl.DateTimeFormat | null>(200)
/** Instants with a four-digit year in every zone. */
const [firstInstant, lastInstant] = [Date.UTC(1000, 0, 3), Date.UTC(9999, 11, 29)]

/** An IANA time zone. "UTC" if the request names none, or an unknown one. */
export function timeZoneOf(request: FastifyRequest): string {
  const zone = request.headers['x-time-zone']
  return typeof zone === 'string' && formatterOf(zone) ? zone : 'UTC'
}

function formatterOf(zone: string): Intl.DateTimeFormat | null {
  const cached = formatters.get(zone)
  if (cached !== undefined) return cached
  let formatter: Intl.DateTimeFormat | null = null
  try {
    formatter = new Intl.DateTimeFormat('sv-SE', { timeZone: zone, dateStyle: 'short', timeStyle: 'medium' })
  } catch {
    // not a zone
  }
  formatters.set(zone, formatter)
  return formatter
}

/** The local time of the zone: "2024-05-06T09:30:00". */
export function localTime(zone: string, instant = new Date()): string {
  const formatter = formatterOf(zone)
  if (!formatter) throw new Error(`There is no time zone "${zone}".`)
  return formatter.format(instant).replace(' ', 'T')
}

export const localDay = (zone: string, instant = new Date()) => localTime(zone, instant).slice(0, 10)

/** Converts a local time of the zone to milliseconds since the epoch. */
export function instantOf(local: string, zone: string): number {
  const asUtc = Date.parse(`${local.slice(0, 16).replace(' ', 'T')}Z`)
  function offsetAt(instant: number): number {
    const clamped = clamp(instant, firstInstant, lastInstant)
    return Date.parse(`${localTime(zone, new Date(clamped))}Z`) - Math.floor(clamped / 1000) * 1000
  }
  const estimate = asUtc - offsetAt(asUtc)
  return asUtc - offsetAt(estimate)
}

/** Throws 400 unless it is a valid date key. */
export function requireDay(day: unknown): string {
  if (typeof day === 'string' && isSupportedDay(day)) return day
  throw invalid(
    'A day is written as YYYY-MM-DD, with a year from 1000 to 9999.',
    '日期的格式应为 YYYY-MM-DD，年份应在 1000 到 9999 之间',
  )
}

export function startOfDay(day: string, zone: string, daysLater = 0): string {
  return serverTimestamp(new Date(instantOf(`${addDaysToDateKey(requireDay(day), daysLater)}T00:00`, zone)))
}
