/*
 * Prepares what an AI report on the diary is made from. `diaryReportRange` turns a kind of report
 * into days, `readMoments` loads the moments of such days page by page, and `formatMoments` and
 * `buildDiaryReportPrompt` produce the text in the user's language. Nothing here sends that text;
 * the caller carries the result of one function to the next.
 */
import { api } from '@/api'
import type { DiaryPost } from '@/api/routes/diary'
import { t } from '@/i18n'
import { dateKeyFromToday, isDateKey, parseLocalDateKey, toLocalTime } from '@/lib/dateKeys'
import { parseServerDate } from '@/lib/serverTime'
import { momentDay } from '../moments/momentTime'
import { findMood } from '../moments/moods'
import './texts'
import '../texts'

export type ReportKind = 'week' | 'month' | 'custom'

/** Local days, both inclusive. */
interface ReportRange {
  from: string
  to: string
}

const pageSize = 100
const maxMoments = 500
/**
 * Counts the characters of the records; the heading and the blank lines between records come on
 * top.
 */
const maxLength = 60_000

/** The period of a report, or `null` while custom days are incomplete. */
export function diaryReportRange(kind: ReportKind, custom: ReportRange, now = new Date()): ReportRange | null {
  const today = dateKeyFromToday(0, now)
  // `getDay` counts from Sunday as 0, so this is the number of days since Monday: Wednesday gives
  // (3 + 6) % 7 = 2, Sunday gives 6.
  if (kind === 'week') return { from: dateKeyFromToday(-((now.getDay() + 6) % 7), now), to: today }
  if (kind === 'month') return { from: `${today.slice(0, 8)}01`, to: today }
  // Keys such as 2024-05-02 have padded zeros, so comparing them as text gives the order of the
  // days.
  return isDateKey(custom.from) && isDateKey(custom.to) && custom.from <= custom.to ? custom : null
}

/** Loads moments, oldest first, without empty ones. */
export async function readMoments({ from, to }: ReportRange, workspaceId: string): Promise<DiaryPost[]> {
  const moments: DiaryPost[] = []
  let cursor: string | null = null
  // `to` is exclusive on the server, so it is the following day.
  const end = parseLocalDateKey(to)
  const filters = { from, to: dateKeyFromToday(1, end) }
  do {
    // The type is written out because `page` depends on `cursor`, which is set from `page`;
    // TypeScript can't infer such a circle.
    const page: Awaited<ReturnType<typeof api.getDiaryTimeline>> = await api.getDiaryTimeline(
      cursor,
      pageSize,
      filters,
      workspaceId,
    )
    moments.push(...page.items)
    // Pages are kept whole, so the loop ends after five full ones, or earlier once the server has
    // no more.
    cursor = page.hasMore ? page.nextCursor : null
  } while (cursor && moments.length < maxMoments)
  // A moment whose time can't be parsed counts as 0 and so sorts first.
  const timeOf = ({ createdAt }: DiaryPost) => parseServerDate(createdAt)?.getTime() ?? 0
  return moments
    .filter(({ contentText, media, images }) => contentText.trim() || media?.length || images?.length)
    .sort((a, b) => timeOf(a) - timeOf(b))
}

/** Formats as many moments as fit into a request, oldest first. If the first one alone is too long, it is cut. */
export function formatMoments(moments: readonly DiaryPost[]): string {
  const records: string[] = []
  let length = 0
  for (const moment of moments) {
    // No single record can exceed the limit, so the first one always passes the check below.
    const record = formatPostForReport(moment).slice(0, maxLength)
    length += record.length
    // Stops instead of skipping, so that the report gets an unbroken run from the oldest moment
    // on.
    if (length > maxLength) break
    records.push(record)
  }
  return `${t('diary.report.records')}\n\n${records.join('\n\n')}`
}

export function formatPostForReport({ createdAt, mood, contentText }: DiaryPost): string {
  const date = parseServerDate(createdAt)
  const time = date ? `${momentDay(createdAt)} ${toLocalTime(date)}` : createdAt
  const knownMood = findMood(mood)
  // A mood that `findMood` doesn't know is shown as it was saved.
  const moodText = mood ? ` · ${t('diary.mood')}: ${knownMood ? t(knownMood.labelKey) : mood}` : ''
  return `### ${time}${moodText}\n${contentText || t('diary.report.mediaOnly')}`
}

export function buildDiaryReportPrompt(kind: ReportKind, range: ReportRange, count: number, wish: string): string {
  const lines = [
    t('diary.report.task', { ...range, count, kind: t(`diary.report.${kind}`) }),
    t('diary.report.quoted'),
    t('diary.report.parts'),
    t('diary.report.honest'),
  ]
  if (wish.trim()) lines.push(t('diary.report.wish', { value: wish.trim() }))
  return lines.join('\n')
}
