import type { NewTask, Task } from '@/api/routes/tasks'
import { dateKeyFromToday, toDateKey, toLocalDateTime } from '@/lib/dateKeys'
import { addDays, addMonths, atTime, dates, isFuture, monthNames, startOfDay, unsupportedDays } from './dates'
import {
  amount,
  atPeriod,
  byLength,
  byPriority,
  byStart,
  type Context,
  chineseEnding,
  choose,
  collect,
  type Found,
  periods,
  reminderOffsets,
  remindMe,
  times,
  weekdayNames,
} from './matchers'
import { hideOrdinaryWords, hideQuantities } from './ordinaryWords'
import { mergeRanges, overlaps, type TextRange } from './ranges'
import { repeatRules } from './repeats'

export { splitRecognizedSegments, type TextRange } from './ranges'

interface QuickCaptureParse {
  /** The text without the recognized parts. */
  cleanTitle: string
  taskPatch: Partial<Pick<Task, 'dueDate' | 'dueAt' | 'repeatRule' | 'repeatInterval' | 'repeatRuleJson'>>
  /** Minutes before the task is due. */
  reminderOffsets: number[]
  recognizedRanges: TextRange[]
}

/** Finds day, time, repetition and reminder in one typed line, in Chinese and English. Runs on every key press. */
export function parseQuickCapture(text = '', now = new Date()): QuickCaptureParse {
  const context: Context = { text: hideOrdinaryWords(text), now }
  const candidates = collect(times, context)
  let time = choose(candidates, byPriority, byStart, byLength)
  // "Tomorrow evening at 7:30": another word decides between AM and PM.
  const periods = time?.isAmbiguous ? candidates.filter((candidate) => candidate.period) : []
  const period = choose(periods, byStart)
  if (time && period) time = { ...time, ...atPeriod(period.period, time) }
  context.time = time
  const repeat = choose(collect(repeatRules, context), byStart, byPriority, byLength)
  const found = choose(collect(dates, { ...context, text: hideQuantities(context.text) }), byStart, byLength)
  const relative = relativeDue(context)
  const relativeDay =
    time && !repeat && relative?.isDay ? { date: startOfDay(relative.due), range: relative.range } : undefined
  const date = found && repeat && overlaps(found.range, repeat.range) ? undefined : (found ?? relativeDay)
  // "15号上午10点" must not become today at 10, nor "20-22 June" the 22nd: no date is better than a wrong one.
  const isUnsupported = (day: Found<object>) =>
    date ? overlaps(day.range, date.range) && byLength(day) < byLength(date) : time
  if (!repeat && collect(unsupportedDays, context).some(isUnsupported)) {
    return { cleanTitle: text.trim(), taskPatch: {}, reminderOffsets: [], recognizedRanges: [] }
  }

  const consumed: TextRange[] = []

  function consume(...parts: (Found<object> | undefined)[]): void {
    for (const part of parts) if (part) consumed.push(part.range)
  }

  consume(repeat, date, time, period)

  const taskPatch: QuickCaptureParse['taskPatch'] = {}
  const today = startOfDay(now)
  const baseDay = date?.date ?? repeat?.anchor ?? (time && (isFuture(today, context) ? today : addDays(today, 1)))
  if (baseDay) {
    const due = time && atTime(baseDay, time)
    taskPatch.dueDate = toDateKey(due ?? baseDay)
    if (due) taskPatch.dueAt = toLocalDateTime(due)
  }
  Object.assign(taskPatch, repeat?.patch)

  const offset = choose(collect(reminderOffsets, context), byPriority, byStart, byLength)
  const reminder = choose(collect(remindMe, context), byStart)
  let offsets: number[] = []
  if (relative && !baseDay) {
    taskPatch.dueDate = toDateKey(relative.due)
    taskPatch.dueAt = toLocalDateTime(relative.due)
    offsets = [0]
    consume(relative, reminder)
  } else if (offset && taskPatch.dueAt) {
    offsets = [0, offset.offset]
    consume(offset, reminder)
  } else if (reminder && taskPatch.dueAt) {
    offsets = [0]
    consume(reminder)
  }

  const recognizedRanges = mergeRanges(consumed)
  const title = cleanTitle(text, context.text, recognizedRanges)
  return {
    // "Remind me at 5pm to leave"
    cleanTitle: reminder ? title.replace(/^to\s+/i, '') : title,
    taskPatch,
    reminderOffsets: offsets,
    recognizedRanges,
  }
}

interface RelativeDue {
  due: Date
  /** A time beside it replaces the current one: "3天后下午3点". */
  isDay: boolean
}

/** "2小时后". Dates after the year 9999 can't be stored. */
function relativeDue(context: Context): Found<RelativeDue> | undefined {
  const now = new Date(context.now)
  now.setSeconds(0, 0)
  const inMinutes = (minutes: number) => new Date(now.getTime() + Math.round(minutes) * 60_000)
  const addUnits: Record<string, (count: number) => Date> = {
    分钟: inMinutes,
    小时: (count) => inMinutes(count * 60),
    天: (count) => addDays(now, count),
    周: (count) => addDays(now, count * 7),
    月: (count) => addMonths(now, count),
    年: (count) => addMonths(now, count * 12),
  }
  const asDue = (due: Date | undefined, isDay = false) =>
    due && due.getFullYear() <= 9999 ? { due, isDay } : undefined
  const candidates = collect<RelativeDue>(
    [
      {
        pattern: new RegExp(`${amount}\\s*小时\\s*(\\d+)\\s*分钟后`, 'g'),
        priority: 1,
        read: ([, hours, minutes]) =>
          Number(hours) > 0 && Number(minutes) > 0 ? asDue(inMinutes(Number(hours) * 60 + Number(minutes))) : undefined,
      },
      {
        pattern: new RegExp(`${amount}\\s*(分钟|小时|天|周|月|年)后`, 'g'),
        priority: 2,
        read([, digits, unit = ''], { text }, range) {
          const count = Number(digits)
          if (count === 0 || (unit !== '小时' && !Number.isInteger(count))) return undefined
          return asDue(addUnits[unit]?.(count), /[天周月年]/.test(unit) && chineseEnding(text, range))
        },
      },
    ],
    context,
  )
  return choose(candidates, byStart, byPriority, byLength)
}

/** The next day of a list without "and": "周一三五", "Mon Wed Fri" */
const listedDay = `(?<=[周期][一二三四五六])(?:\\s*周[一二三四五六日天]|、?[二三四五六日])|(?<=\\b(?:${weekdayNames})),?\\s+(?:${weekdayNames})\\b`
/** "早上8点晚上8点", "8am, 8pm" */
const listedTime = `(?<=点半?)\\s*(?:${periods})\\d{1,2}点|(?<=\\d\\s*[ap]m),?\\s+\\d{1,2}(?::\\d\\d)?\\s*[ap]m\\b`
/** Text that belongs to the recognized part before it: "8点的会议", "10:30-11:30", "today's paper". */
const continuation = new RegExp(
  `(?:${periods})?的|['’]s\\b|${listedDay}|${listedTime}|\\s*(?:[-–—~～到至或和及、/&]|(?:to|until|through|thru|or|and)\\b)\\s*(?:\\d|[今明后]天|周|星期|[上下]午|晚上|[一二两三四五六七八九十]+点|(?:tomorrow|${weekdayNames}|${monthNames})\\b)`,
  'iy',
)
/** The recognized part belongs to the text before it: "改到周五", "the 3pm call", "after 5pm", "3-5点". */
const needsPart =
  /(?<=[到至]|\d[-–—~～]|\b(?:an?|the|my|our|and|about|after|around|before|for|from|of|every\s+other|than|till|to|until)\s+)./iy

const separator = '[\\s,，。；;:：|\\0]'
const dash = '(?<![^\\s\\0])[-–—](?![^\\s\\0])'
const separators = new RegExp(`(?<!${separator})(?:${separator}|${dash})+`, 'g')

const emptyBrackets = /[(（]\s*\0[\s\0,，]*[)）]/g

/**
 * Cuts out the recognized parts with the punctuation around them, unless more text belongs to them. In `masked`, ordinary
 * words are hidden.
 */
function cleanTitle(text: string, masked: string, recognized: readonly TextRange[]): string {
  let marked = ''
  let position = 0
  for (const { start, end } of recognized) {
    continuation.lastIndex = end
    needsPart.lastIndex = start
    if (continuation.test(masked) || needsPart.test(masked)) continue
    marked += `${text.slice(position, start)}\0`
    position = end
  }
  return (marked + text.slice(position))
    .replace(emptyBrackets, '\0')
    .replace(separators, (run, index: number, whole: string) => {
      if (!run.includes('\0')) return run
      return /^\0+$/.test(run) || /^(?:[.?！？]|!(?!\[))/.test(whole.slice(index + run.length)) ? '' : ' '
    })
    .trim()
}

export function toTaskCreatePatch({ taskPatch }: QuickCaptureParse): Omit<Partial<NewTask>, 'title'> {
  return { ...taskPatch }
}

/** Fields that a new task gets from the list it is added to. */
export function quickAddViewDefaults(view: string): Pick<Partial<Task>, 'dueDate'> {
  return view === 'today' ? { dueDate: dateKeyFromToday() } : {}
}
