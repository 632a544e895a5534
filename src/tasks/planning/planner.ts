/*
 * Does the time arithmetic of the planner: it converts between local days or clock times and ISO
 * instants, clips blocks to a day, and finds overlaps and occupied time. Blocks are stored as
 * instants, while a day means the local day of this device, so its limits go through
 * `localDateTimeToIso`. The functions keep no state and copy before they sort or change anything.
 */
import type { TimeBlock } from '@/api/routes/taskPlans'
import { addDaysToDateKey, parseLocalDateKey, toDateKey, toLocalTime } from '@/lib/dateKeys'

export const PLANNER_ESTIMATE_PRESETS = [15, 30, 45, 60, 90, 120, 180] as const
export const PLANNER_BLOCK_LENGTHS = [...PLANNER_ESTIMATE_PRESETS, 240] as const
/** Planned minutes at which a day counts as full. */
export const PLANNER_DAY_CAPACITY_MINUTES = 8 * 60

/** From midnight to midnight, which is 23 or 25 hours when the clocks change. */
export function dayRangeIso(day: string): { from: string; to: string } {
  // `to` is the next day's midnight, looked up by date instead of adding 24 hours.
  return { from: localDateTimeToIso(day, '00:00'), to: localDateTimeToIso(addDaysToDateKey(day, 1), '00:00') }
}

export const dayOfInstant = (instant: string) => toDateKey(new Date(instant))

/** The parts of the blocks on this day. A block across midnight belongs to both days. */
export function clipToDay<T extends Pick<TimeBlock, 'startAt' | 'endAt'>>(blocks: readonly T[], day: string): T[] {
  const { from, to } = dayRangeIso(day)
  // A block wholly outside the day isn't removed but shrinks to zero length at the nearer
  // midnight, and `occupiedMinutes` then ignores it.
  function clampToDay(instant: string): string {
    return new Date(Math.min(Date.parse(to), Math.max(Date.parse(from), Date.parse(instant)))).toISOString()
  }
  return blocks.map((block) => ({ ...block, startAt: clampToDay(block.startAt), endAt: clampToDay(block.endAt) }))
}

export function localDateTimeToIso(day: string, time: string): string {
  // Missing or unreadable parts count as 0, so '9' means 09:00.
  const [hours = 0, minutes = 0] = time.split(':').map((part) => Number(part) || 0)
  return new Date(parseLocalDateKey(day).setHours(hours, minutes)).toISOString()
}

/**
 * Adds elapsed time, so across a clock change the local clock moves by a different amount.
 */
export function addMinutesToIso(instant: string, minutes: number): string {
  return new Date(Date.parse(instant) + minutes * 60_000).toISOString()
}

/**
 * A reversed range gives 0 instead of a negative length.
 */
export function minutesBetween(from: string, to: string): number {
  return Math.max(0, Math.round((Date.parse(to) - Date.parse(from)) / 60_000))
}

export function formatDurationMinutes(minutes: number, isChinese = true): string {
  // Rounding comes before the split into hours, so 59.6 becomes 1 hour and not 60 minutes.
  const totalMinutes = Math.max(0, Math.round(minutes))
  const hours = Math.floor(totalMinutes / 60)
  const restMinutes = totalMinutes % 60
  const parts = [
    hours > 0 && `${hours}${isChinese ? ' 小时' : 'h'}`,
    (restMinutes > 0 || hours === 0) && `${restMinutes}${isChinese ? ' 分钟' : 'm'}`,
  ]
  return parts.filter(Boolean).join(' ')
}

/** Ids of all blocks that share time with another. */
export function findOverlappingBlocks(blocks: readonly TimeBlock[]): Set<string> {
  const overlapping = new Set<string>()
  // The order by start allows the early `break` below: once a block starts at or after this one's
  // end, the later ones do too.
  const sorted = [...blocks].sort((a, b) => Date.parse(a.startAt) - Date.parse(b.startAt))
  sorted.forEach((block, index) => {
    for (const next of sorted.slice(index + 1)) {
      if (new Date(next.startAt) >= new Date(block.endAt)) break
      // Skips a block that has no length and sits exactly at the start of this one.
      if (new Date(next.endAt) > new Date(block.startAt)) overlapping.add(block.id).add(next.id)
    }
  })
  return overlapping
}

export function nextHalfHourStart(now = new Date()): string {
  const next = new Date(now)
  // Minute 60 rolls over to the next hour: 10:45 gives 11:00, and 23:45 gives 00:00 without a hint
  // that it is the next day.
  next.setMinutes(now.getMinutes() < 30 ? 30 : 60, 0, 0)
  return formatClockTime(next.toISOString())
}

export const formatClockTime = (instant: string) => toLocalTime(new Date(instant))

/**
 * Counts shared time once: 09:00–10:00 and 09:30–11:00 cover 60 + 60 = 120 minutes, not 150.
 */
export function occupiedMinutes(blocks: readonly Pick<TimeBlock, 'startAt' | 'endAt'>[]): number {
  let coveredMs = 0
  let coveredUntil = Number.NEGATIVE_INFINITY
  const ranges = blocks
    .map(({ startAt, endAt }) => [Date.parse(startAt), Date.parse(endAt)] as const)
    .filter(([start, end]) => end > start)
    .sort(([a], [b]) => a - b)
  for (const [start, end] of ranges) {
    // Counts just the part after `coveredUntil`. The outer `Math.max` gives 0 for a block that
    // lies inside an earlier one, where the difference would be negative.
    coveredMs += Math.max(0, end - Math.max(start, coveredUntil))
    coveredUntil = Math.max(coveredUntil, end)
  }
  return Math.round(coveredMs / 60_000)
}
