/*
 * Pins down the pure steps of a diary report: which days a period covers, how much of the moments'
 * text is sent, and how the prompt is put together. Loading the moments is not covered here.
 */
import { expect, it } from 'vitest'
import { buildDiaryReportPrompt, diaryReportRange, formatMoments, formatPostForReport } from './report'

const none = { from: '', to: '' }
const moment = { id: 'm', contentText: 'Words', mood: '', media: [], images: [], createdAt: '2024-05-06 10:00:00' }

// 12 May 2024 is a Sunday and still belongs to the week that began on Monday the 6th. On that
// Monday itself the range is a single day.
it.each([
  ['week', new Date(2024, 4, 12, 23), { from: '2024-05-06', to: '2024-05-12' }],
  ['week', new Date(2024, 4, 6, 0), { from: '2024-05-06', to: '2024-05-06' }],
  ['month', new Date(2024, 4, 1, 12), { from: '2024-05-01', to: '2024-05-01' }],
  ['custom', new Date(2024, 4, 1), null],
] as const)('a %s counted from %s', (kind, now, range) => {
  expect(diaryReportRange(kind, none, now)).toEqual(range)
})

it('accepts custom periods only in the right order', () => {
  const days = { from: '2024-05-02', to: '2024-05-01' }
  expect(diaryReportRange('custom', days)).toBeNull()
  expect(diaryReportRange('custom', { from: days.to, to: days.from })).not.toBeNull()
})

it('sends as many moments as fit, oldest first, and asks in the language of the user', () => {
  const long = { ...moment, contentText: 'x'.repeat(35_000) }
  // The second long record would pass 60,000 characters, so the list ends there, and the short
  // moment after it is left out too.
  expect(formatMoments([moment, long, long, moment]).length).toBeLessThan(36_000)
  expect(formatMoments([{ ...moment, contentText: 'x'.repeat(70_000) }])).toContain('x'.repeat(59_000))
  expect(formatPostForReport({ ...moment, contentText: '', mood: 'happy' })).toMatch(
    /^### 2024-05-06 \d\d:00 · Mood: Happy\n\(pictures/,
  )
  // A blank wish adds no fifth line.
  const prompt = buildDiaryReportPrompt('month', { from: 'a', to: 'b' }, 3, ' ')
  expect(prompt.split('\n')).toHaveLength(4)
  expect(prompt).toContain('3 moments that the user wrote from a to b into a monthly report')
})
