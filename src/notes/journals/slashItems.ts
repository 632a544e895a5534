/*
 * Defines the date entries of the slash menus and works out what they stand for. Each entry is
 * plain data: its kind tells whether it has a day that can be computed from today, needs a date
 * from the user, or is a timestamp. Labels are looked up when asked for, not stored in the
 * entries. Day arithmetic is done in offsets from today, which `dateKeyFromToday` turns into date
 * keys.
 */
import { type TextIn, t } from '@/i18n'
import { dateKeyFromToday, isSupportedDay, toDateKey, toLocalTime } from '@/lib/dateKeys'
import { showPromptDialog } from '@/shell/feedback'
import './texts'

/**
 * `kind` decides which optional fields are read: `dayOffset` for relative entries, `isoWeekday`
 * and `weekOffset` for weekday entries. The other two kinds use none of them.
 */
export interface JournalSlashItem {
  id: string
  kind: 'timestamp' | 'relative-journal' | 'weekday-journal' | 'pick-journal-date'
  dayOffset?: number
  isoWeekday?: number
  weekOffset?: number
  text: 'now' | 'yesterday' | 'today' | 'tomorrow' | 'dayAfterTomorrow' | 'thisMonday' | 'nextMonday' | 'pickDate'
  keywords: string[]
}

/** Date entries in the slash menus of both editors. */
export const JOURNAL_SLASH_ITEMS: readonly JournalSlashItem[] = [
  { id: 'daily-now', kind: 'timestamp', text: 'now', keywords: ['now', 'time', 'date', '现在', '时间', '日期'] },
  {
    id: 'daily-yesterday',
    kind: 'relative-journal',
    dayOffset: -1,
    text: 'yesterday',
    keywords: ['yesterday', 'journal', '昨天', '昨日', '日记'],
  },
  {
    id: 'daily-today',
    kind: 'relative-journal',
    dayOffset: 0,
    text: 'today',
    keywords: ['today', 'journal', '今天', '今日', '日记'],
  },
  {
    id: 'daily-tomorrow',
    kind: 'relative-journal',
    dayOffset: 1,
    text: 'tomorrow',
    keywords: ['tomorrow', 'journal', '明天', '明日', '日记'],
  },
  {
    id: 'daily-day-after-tomorrow',
    kind: 'relative-journal',
    dayOffset: 2,
    text: 'dayAfterTomorrow',
    keywords: ['day after tomorrow', 'journal', '后天', '日记'],
  },
  {
    id: 'daily-this-monday',
    kind: 'weekday-journal',
    isoWeekday: 1,
    weekOffset: 0,
    text: 'thisMonday',
    keywords: ['this monday', 'monday', 'journal', 'week', '本周一', '周一', '星期一', '日记'],
  },
  {
    id: 'daily-next-monday',
    kind: 'weekday-journal',
    isoWeekday: 1,
    weekOffset: 1,
    text: 'nextMonday',
    keywords: ['next monday', 'monday', 'journal', 'next week', '下周一', '周一', '星期一', '日记'],
  },
  {
    id: 'daily-pick-date',
    kind: 'pick-journal-date',
    text: 'pickDate',
    keywords: ['date', 'calendar', 'journal', '选择日期', '自定义日期', '日记'],
  },
]

/**
 * `text` becomes part of the key, so a new value needs a block with a label and a description in
 * both languages. The category is shared by all entries.
 */
export function journalItemTexts({ text }: JournalSlashItem): { label: string; description: string; category: string } {
  const getText = (key: TextIn<'journal'>) => t(`journal.${key}`)
  return {
    label: getText(`${text}.label`),
    description: getText(`${text}.description`),
    category: getText('category'),
  }
}

/** The day of an entry, with weeks starting on Monday. `null` for entries without a day. */
export function resolveJournalItemDateKey(item: JournalSlashItem, now = new Date()): string | null {
  if (item.kind === 'relative-journal') return dateKeyFromToday(item.dayOffset ?? 0, now)
  if (item.kind !== 'weekday-journal') return null
  // `getDay()` returns 0 on Sundays. Turning that into 7 makes Sunday the end of its week instead
  // of the start of the next.
  const weekday = now.getDay() || 7
  // On a Wednesday, this Monday is 1 - 3 + 0 = -2 days away and next Monday 1 - 3 + 7 = 5. On a
  // Sunday they are -6 and 1.
  return dateKeyFromToday((item.isoWeekday ?? 1) - weekday + 7 * (item.weekOffset ?? 0), now)
}

export const formatLocalDateTime = (date = new Date()) => `${toDateKey(date)} ${toLocalTime(date)}`

export async function askForJournalDate(): Promise<string | null> {
  const answer = await showPromptDialog({
    title: t('journal.prompt.title'),
    description: t('journal.prompt.description'),
    type: 'date',
    defaultValue: dateKeyFromToday(),
    confirmText: t('journal.prompt.confirm'),
    // Returning `null` accepts the input. The same trimming is applied to the answer below, so
    // what was validated is what is returned.
    validate: (typed) => (isSupportedDay(typed.trim()) ? null : t('journal.prompt.invalid')),
  })
  // A missing answer and a blank one both become `null`, so callers have one case to handle.
  return answer?.trim() || null
}
