/*
 * Checks formatted dates in two languages, for invalid input, across years and across time zones.
 * The language is a setting of the whole module, so tests that depend on it set it first. Stubbed
 * time zones are undone after each test.
 */
import { afterEach, expect, it, vi } from 'vitest'
import * as dates from './formatDate'

afterEach(() => vi.unstubAllEnvs())

it.each([
  ['en-US', 'Dec 24, 2026', 'December 2026', 'Dec 24', '5 hours ago'],
  ['zh-CN', '2026年12月24日', '2026年12月', '12月24日', '5小时前'],
])('says dates in the language of the texts: %s', (language, day, month, shortDay, hours) => {
  dates.setDateLanguage(language)
  expect(dates.formatDay('2026-12-24')).toBe(day)
  expect(dates.formatMonth('2026-12-24')).toBe(month)
  expect(dates.formatShortDay('2026-12-24')).toBe(shortDay)
  const ago = (now: string) => dates.formatRelativeHours('2026-12-24 05:00:00', 'now', Date.parse(now))
  // Twenty seconds round to 0 minutes, which gives the caller's own word.
  expect([ago('2026-12-24T10:00:00Z'), ago('2026-12-24T05:00:20Z')]).toEqual([hours, 'now'])
  expect(dates.formatSortableTime(new Date(2026, 11, 24, 7, 42))).toBe('2026-12-24 07:42')
})

it.each(['never', '', null, undefined, '2026-13-45', new Date(Number.NaN)])('shows nothing for %s', (moment) => {
  expect([dates.formatDay(moment), dates.formatUpdateTime(moment), dates.formatRelativeHours(moment, 'now')]).toEqual([
    '',
    '',
    '',
  ])
})

it('names the year of an update only when it is another one', () => {
  dates.setDateLanguage('zh-CN')
  // The part before the space is the date, so the time of day, which depends on the zone, is not
  // compared.
  const shown = (time: string) => dates.formatUpdateTime(time, new Date('2026-06-01')).split(' ')[0]
  expect([shown('2026-03-05 12:00:00'), shown('2025-03-05 12:00:00')]).toEqual(['3/5', '2025/3/5'])
})

it('follows the device to another time zone', () => {
  dates.setDateLanguage('en')
  for (const zone of ['Asia/Shanghai', 'America/New_York', 'Africa/Lagos', 'Europe/Berlin']) {
    vi.stubEnv('TZ', zone)
    // One formatter serves all four zones and has to be rebuilt for each. Midnight in Lagos is
    // 18:00 of the day before in New York, so a formatter kept from there would say Wednesday.
    expect([zone, dates.formatWholeWeekday('2026-12-24')]).toEqual([zone, 'Thursday'])
  }
})
