import { api } from '@/api'
import type { DiaryPost } from '@/api/routes/diary'
import { t } from '@/i18n'
import { clockOf, dateKeyFromToday, isDateKey, parseLocalDateKey } from '@/lib/dateKeys'
import { parseServerDate } from '@/lib/serverTime'
import { momentDay } from '../moments/momentTime'
import { findMood } from '../moments/moods'
import './texts'
import '../texts'

export type ReportKind = 'week' | 'month' | 'custom'

/** Local days, both counted. */
interface ReportRange {
  from: string
  to: string
}

const pageSize = 100
const maxMoments = 500
const maxLength = 60_000

/** null: there is none yet. */
export function diaryReportRange(kind: ReportKind, custom: ReportRange, now = new Date()): ReportRange | null {
  const today = dateKeyFromToday(0, now)
  if (kind === 'week') return { from: dateKeyFromToday(-((now.getDay() + 6) % 7), now), to: today }
  if (kind === 'month') return { from: `${today.slice(0, 8)}01`, to: today }
  return isDateKey(custom.from) && isDateKey(custom.to) && custom.from <= custom.to ? custom : null
}

/** Oldest first; moments that say and show nothing are left out. */
export async function readMoments({ from, to }: ReportRange, workspaceId: string): Promise<DiaryPost[]> {
  const moments: DiaryPost[] = []
  let cursor: string | null = null
  // The server's own end is the beginning of the day after.
  const end = parseLocalDateKey(to)
  const filters = { from, to: dateKeyFromToday(1, end) }
  do {
    const page: Awaited<ReturnType<typeof api.getDiaryTimeline>> = await api.getDiaryTimeline(
      cursor,
      pageSize,
      filters,
      workspaceId,
    )
    moments.push(...page.items)
    cursor = page.hasMore ? page.nextCursor : null
  } while (cursor && moments.length < maxMoments)
  const timeOf = ({ createdAt }: DiaryPost) => parseServerDate(createdAt)?.getTime() ?? 0
  return moments
    .filter(({ contentText, media, images }) => contentText.trim() || media?.length || images?.length)
    .sort((a, b) => timeOf(a) - timeOf(b))
}

/** As many as fit, from the oldest on. */
export function formatMoments(moments: readonly DiaryPost[]): string {
  const records: string[] = []
  let length = 0
  for (const moment of moments) {
    const record = formatPostForReport(moment)
    length += record.length
    if (length > maxLength) break
    records.push(record)
  }
  return `${t('diary.report.records')}\n\n${records.join('\n\n')}`
}

export function formatPostForReport({ createdAt, mood, contentText }: DiaryPost): string {
  const date = parseServerDate(createdAt)
  const time = date ? `${momentDay(createdAt)} ${clockOf(date)}` : createdAt
  const known = findMood(mood)
  const felt = mood ? ` · ${t('diary.mood')}: ${known ? t(known.labelKey) : mood}` : ''
  return `### ${time}${felt}\n${contentText || t('diary.report.mediaOnly')}`
}

/** What the model is asked, in the language that the report shall have. */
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
