import type { NewTask, Task } from '@/api/routes/tasks'
import { dateKeyFromToday, toDateKey, toLocalDateTime } from '@/lib/dateKeys'
import { addDays, addMonths, at, dates, isAhead, monthNames, startOfDay, weekdayNames } from './dates'
import {
  atPeriod,
  byLength,
  byPriority,
  byStart,
  type Context,
  choose,
  collect,
  dayParts,
  type Found,
  inWakingHours,
  reminderOffsets,
  remindMe,
  times,
} from './matchers'
import { findProtectedRanges, mergeRanges, overlaps, type TextRange } from './ranges'
import { repeatRules } from './repeats'

export { splitRecognizedSegments, type TextRange } from './ranges'

interface QuickCaptureParse {
  /** The text without what was understood. */
  cleanTitle: string
  taskPatch: Partial<Pick<Task, 'dueDate' | 'dueAt' | 'repeatRule' | 'repeatInterval' | 'repeatRuleJson'>>
  /** Minutes before the task is due. */
  reminderOffsets: number[]
  recognizedRanges: TextRange[]
}

/** Whatever is understood has one of these in it. Most lines have none, and need not be asked for each date. */
const mayTellTime = new RegExp(
  `[\\d晨早午晚天周期每]|day|daily|weekly|every|morrow|night|morning|noon|evening|\\b(?:${weekdayNames}|${monthNames})`,
  'i',
)

/** Finds day, time, repetition and reminder in one typed line, in Chinese and English. Runs on every key. */
export function parseQuickCapture(text = '', now = new Date()): QuickCaptureParse {
  if (!mayTellTime.test(text)) {
    return { cleanTitle: text.trim(), taskPatch: {}, reminderOffsets: [], recognizedRanges: [] }
  }
  const context: Context = { text, now, protectedRanges: findProtectedRanges(text) }
  const written = choose(collect(times, context), byPriority, byStart, byLength)
  const half = written?.isOpen ? choose(collect(dayParts, context), byStart) : undefined
  const time = written && {
    ...written,
    ...(half ? atPeriod(half.half, written.hour, written.minute) : written.isOpen && inWakingHours(written)),
  }
  context.time = time
  const repeat = choose(collect(repeatRules, context), byStart, byPriority, byLength)
  const found = choose(collect(dates, context), byStart, byLength)
  const date = found && repeat && overlaps(found.range, repeat.range) ? undefined : found

  const consumed: TextRange[] = []

  function consume(...parts: (Found<object> | undefined)[]): void {
    for (const part of parts) if (part) consumed.push(part.range)
  }

  // "3点到5点": what a task can't hold is left in its title, the whole of it.
  if (!time?.staysInTitle) consume(repeat, date, time, half)

  const taskPatch: QuickCaptureParse['taskPatch'] = {}
  const today = startOfDay(now)
  const baseDay = date?.date ?? repeat?.anchor ?? (time && (isAhead(today, context) ? today : addDays(today, 1)))
  if (baseDay) {
    const due = time && at(baseDay, time)
    taskPatch.dueDate = toDateKey(due ?? baseDay)
    if (due) taskPatch.dueAt = toLocalDateTime(due)
  }
  Object.assign(taskPatch, repeat?.patch)

  const later = relativeDue(context)
  const offset = choose(collect(reminderOffsets, context), byPriority, byStart, byLength)
  const reminder = choose(collect(remindMe, context), byStart)
  let offsets: number[] = []
  if (later && !baseDay) {
    taskPatch.dueDate = toDateKey(later.due)
    taskPatch.dueAt = toLocalDateTime(later.due)
    offsets = [0]
    consume(later, reminder)
  } else if (offset && taskPatch.dueAt) {
    offsets = [0, offset.offset]
    consume(offset, reminder)
  } else if (reminder && taskPatch.dueAt) {
    offsets = [0]
    consume(reminder)
  }

  const recognizedRanges = mergeRanges(consumed)
  return {
    cleanTitle: cleanTitle(text, recognizedRanges),
    taskPatch,
    reminderOffsets: [...new Set(offsets)].sort((a, b) => a - b),
    recognizedRanges,
  }
}

/** "2小时后". What lies beyond the year 9999 is no date that anything here could write. */
function relativeDue(context: Context): Found<{ due: Date }> | undefined {
  const now = new Date(context.now)
  now.setSeconds(0, 0)
  const inMinutes = (minutes: number) => new Date(now.getTime() + minutes * 60_000)
  const steps: Record<string, (count: number) => Date> = {
    分钟: inMinutes,
    小时: (count) => inMinutes(count * 60),
    天: (count) => addDays(now, count),
    周: (count) => addDays(now, count * 7),
    月: (count) => addMonths(now, count),
    年: (count) => addMonths(now, count * 12),
  }
  const asDue = (due: Date | undefined) => (due && due.getFullYear() <= 9999 ? { due } : undefined)
  const candidates = collect<{ due: Date }>(
    [
      {
        pattern: /(\d+)\s*小时\s*(\d+)\s*分钟后/g,
        priority: 1,
        read: ([, hours, minutes]) =>
          Number(hours) > 0 && Number(minutes) > 0 ? asDue(inMinutes(Number(hours) * 60 + Number(minutes))) : undefined,
      },
      {
        pattern: /(\d+)\s*(分钟|小时|天|周|月|年)后/g,
        priority: 2,
        read: ([, count, unit = '']) => (Number(count) > 0 ? asDue(steps[unit]?.(Number(count))) : undefined),
      },
    ],
    context,
  )
  return choose(candidates, byStart, byPriority, byLength)
}

/** Somebody's own commas stay; only those go that stood around what was understood. */
function cleanTitle(text: string, consumed: readonly TextRange[]): string {
  const signs = '[\\s,，。；;:：|]|[-–—](?=\\s)'
  const before = new RegExp(`^(?:${signs})+`)
  const behind = /(?:[\s,，。；;:：|]|\s[-–—])+$/
  const parts = [0, ...consumed.map(({ end }) => end)].map((start, index) => text.slice(start, consumed[index]?.start))
  let title = ''
  let isApart = false
  parts.forEach((part, index) => {
    const opened = index === 0 ? part.trimStart() : part.replace(before, '')
    const kept = index === parts.length - 1 ? opened.trimEnd() : opened.replace(behind, '')
    isApart ||= index > 0 && opened !== part
    if (!kept) {
      isApart ||= part !== ''
      return
    }
    title += title && isApart ? ` ${kept}` : kept
    isApart = opened !== kept
  })
  return title
}

/** What a new task takes from the typed line. */
export function toTaskCreatePatch({ taskPatch }: QuickCaptureParse): Omit<Partial<NewTask>, 'title'> {
  return { ...taskPatch }
}

/** What the list that somebody adds to says about a new task. */
export function quickAddViewDefaults(view: string): Pick<Partial<Task>, 'dueDate'> {
  return view === 'today' ? { dueDate: dateKeyFromToday() } : {}
}
