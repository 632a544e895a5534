import { hidden } from './ordinaryWords'
import type { TextRange } from './ranges'

export interface TimeOfDay {
  hour: number
  minute: number
}

export interface Context {
  /** The line, with ordinary words hidden. */
  text: string
  now: Date
  /** Set before dates are matched: today is a candidate only if this time is in the future. */
  time?: TimeOfDay
}

export type Found<T> = T & { range: TextRange }

/** Whether a match may end there. */
type EndCheck = (text: string, range: TextRange) => boolean

export interface Matcher<T> {
  /** Must not backtrack over long runs: it is searched on every key press. */
  pattern: RegExp
  /** The lowest value wins. */
  priority?: number
  isValidEnd?: EndCheck
  read(match: RegExpExecArray, context: Context, range: TextRange): T | undefined
}

type Ranked<T> = Found<T> & { priority: number; order: number }

interface Time extends TimeOfDay {
  /** The time is ambiguous between AM and PM; another word may decide. */
  isAmbiguous?: boolean
  /** The word for a part of the day that gave this time. */
  period?: string
}

export const weekdayNames =
  'sun(?:day)?|mon(?:day)?|tue(?:s(?:day)?)?|wed(?:nesday)?|thu(?:r(?:s(?:day)?)?)?|fri(?:day)?|sat(?:urday)?'

const chineseNumber = '[零一二两三四五六七八九]|十[一二]?'
/** "晚" of "今晚", "周五晚聚餐", "明天晚上线" and "晚8点" */
const shortPeriod = `(?<=[今明每])[晚早]|(?<=(?:周|星期)[一二三四五六日天])晚|(?<=[天日号一二三四五六])[晚早](?=${hidden})|[晚早](?=(?:\\d{1,2}|${chineseNumber})[点:：])`
/** "夜里10点" is 22:00, "夜里2点" stays 2:00. */
const night = '(?:夜里|深夜|半夜)(?=(?:[6-9]|1\\d|[六七八九]|十[一二]?)点)'
export const periods = `凌晨|早上|上午|中午|下午|傍晚|晚上|${shortPeriod}|${night}`

const endsWith =
  (pattern: RegExp): EndCheck =>
  (text, { end }) => {
    pattern.lastIndex = end
    return pattern.test(text)
  }

export const boundary = endsWith(/$|[\s,，。.;；!！?？、]/y)
const boundaryOrTime = endsWith(new RegExp(`$|[\\s,，。.;；!！?？、\\d]|${periods}`, 'y'))
/** "sat/sun" may end after "sat", "sun-dried" not after "sun". */
export const englishEnding = endsWith(new RegExp(`$|[\\s,，。.;；:：]|[-–/](?:${weekdayNames})\\b`, 'iy'))

/** Keeps "明天" and "明天的会" apart. No boundary is needed at the start of the line or behind 前: "明天交作业", "周五前交". */
export const chineseEnding: EndCheck = (text, range) =>
  /[前内]/.test(text[range.end - 1] ?? '') ||
  boundaryOrTime(text, range) ||
  // "明天天津出差", but not "明天天气怎么样"
  (!text.slice(0, range.start).trim() && !/^(?:[的次]|天[气黑亮晴阴冷热凉])/.test(text.slice(range.end)))

/** "今晚吃饭", but not "今晚的课", "每晚饭后" or "下午茶" */
const notCompound = '(?!上?[的茶饭餐])'
/** "今晚", "明早", "每晚": the day, with the period that `times` reads. */
export const dayWithPeriod = (days: string) => new RegExp(`([${days}])[晚早]上?${notCompound}`, 'g')

const defaultTimes: Record<string, TimeOfDay> = {
  凌晨: { hour: 0, minute: 0 },
  早: { hour: 7, minute: 0 },
  早上: { hour: 7, minute: 0 },
  上午: { hour: 9, minute: 0 },
  中午: { hour: 12, minute: 0 },
  下午: { hour: 13, minute: 0 },
  傍晚: { hour: 17, minute: 0 },
  晚: { hour: 20, minute: 0 },
  晚上: { hour: 20, minute: 0 },
  morning: { hour: 9, minute: 0 },
  afternoon: { hour: 13, minute: 0 },
  evening: { hour: 18, minute: 0 },
  tonight: { hour: 20, minute: 0 },
  night: { hour: 20, minute: 0 },
  noon: { hour: 12, minute: 0 },
}

/** Matches "1.5" as a whole, never only the "5". */
export const amount = '(?<!\\d\\.?|(?<!\\S)\\.)(\\d+(?:\\.\\d+)?)'
/** "三点十五", "三点零五分", but not "三点十个人" */
const chineseMinute = '(?:零(?=[一二三四五六七八九])|[二三四五]?十)[一二三四五六七八九]?分?(?![个人])'
const minutes = '\\s*[:：]\\s*([0-5]\\d)(?:\\s*[:：]\\s*[0-5]\\d)?'
/** "8点前交", "今天内交", "明天起每天跑步" */
export const beforeSuffix = '(?:[之以]?前|(?<=今天)之?内|起(?=每))'
const approximateSuffix = `(?:左右|${beforeSuffix}|[之以]?后)?`

export function collect<T extends object>(matchers: readonly Matcher<T>[], context: Context): Ranked<T>[] {
  const { text } = context
  return matchers.flatMap(({ pattern, priority = 0, isValidEnd, read }, order) => {
    const found: Ranked<T>[] = []
    for (const match of text.matchAll(pattern)) {
      const range = { start: match.index, end: match.index + match[0].length }
      if (isValidEnd?.(text, range) === false) continue
      const value = read(match, context, range)
      if (value) found.push({ ...value, range, priority, order })
    }
    return found
  })
}

type Criterion = (candidate: Ranked<object>) => number

export const byPriority: Criterion = ({ priority }) => priority

export const byStart: Criterion = ({ range }) => range.start

export const byLength = ({ range }: Found<object>) => range.start - range.end

/** Returns the best candidate by the given criteria in order; ties are resolved by matcher order. */
export function choose<T extends Ranked<object>>(candidates: readonly T[], ...criteria: Criterion[]): T | undefined {
  return [...candidates].sort((a, b) => {
    for (const criterion of [...criteria, ({ order }: Ranked<object>) => order]) {
      const difference = criterion(a) - criterion(b)
      if (difference !== 0) return difference
    }
    return 0
  })[0]
}

/** "下午3点" is 15:00, "中午11点" stays 11:00, and "晚上12点" is the midnight that ends the day (hour 24). */
export function atPeriod(period: string | undefined, { hour, minute }: TimeOfDay): TimeOfDay | undefined {
  if (hour > 23) return undefined
  const isEvening = /[晚夜]|evening|night/.test(period ?? '')
  if (hour === 12 && isEvening) return { hour: 24, minute }
  if (hour === 12 && period === '凌晨') return { hour: 0, minute }
  const isLate = isEvening || period === '下午' || period === 'afternoon'
  const isPm = (isLate && hour < 12) || ((period === '中午' || period === 'noon') && hour < 11)
  return { hour: isPm ? hour + 12 : hour, minute }
}

function timeAt(period: string | undefined, hour: number, minute: number): Time | undefined {
  // "晚上2点" is after midnight. In "2点取蛋糕 晚上聚餐", where `atPeriod` alone decides, 2点 is 14:00.
  const isAfterMidnight = period?.startsWith('晚') && hour < 5
  const time = isAfterMidnight ? { hour: hour + 24, minute } : atPeriod(period, { hour, minute })
  return time && { ...time, isAmbiguous: !period && hour <= 12 }
}

export const times: readonly Matcher<Time>[] = [
  {
    // "7-8点" and "2 to 3pm" mean the first hour.
    pattern: new RegExp(
      `(?<=(?<![\\w./:：-])(\\d{1,2})(?:[-–—~～到至]|\\s+to\\s+))(\\d{1,2})(?:\\s*点[半钟整]?${approximateSuffix}|(?:${minutes})?\\s*([ap])\\.?m\\b)`,
      'gi',
    ),
    priority: 1,
    read([, begin, end, , meridiem]) {
      if (!meridiem) return timeAt(undefined, Number(begin), 0)
      // "11-1pm" begins before noon, "11-7am" after.
      const isSameHalf = Number(begin) % 12 <= Number(end) % 12
      return timeAt(isSameHalf === /p/i.test(meridiem) ? 'afternoon' : undefined, Number(begin) % 12, 0)
    },
  },
  {
    pattern: new RegExp(
      `(?:\\b(?:at|by)\\s*|@\\s*|\\b)(?<!\\d\\.)(\\d{1,2})(?:${minutes})?\\s*([ap])(?:\\.m\\.|\\.?m)(?!\\w)`,
      'gi',
    ),
    priority: 1,
    read([, hourText, minute = '0', meridiem = '']) {
      const hour = Number(hourText)
      if (hour < 1 || hour > 12) return undefined
      return { hour: (hour % 12) + (meridiem.toLowerCase() === 'p' ? 12 : 0), minute: Number(minute) }
    },
  },
  {
    pattern: new RegExp(`(?:(${periods})\\s*|\\b(?:at|by)\\s+|@\\s*)?(\\d{1,2})${minutes}${approximateSuffix}`, 'gi'),
    priority: 1,
    read([, period, hour, minute], { text }, { start, end }) {
      if (/[\d/:：-]/.test(text[start - 1] ?? '') || /\d/.test(text[end] ?? '')) return undefined
      // "3:00-4:00pm" begins in the afternoon, "11:30-1pm" doesn't.
      const [, endHour] = /^\s*(?:[-–—]|to\b)\s*(\d{1,2})(?::\d\d)?\s*p\.?m\b/i.exec(text.slice(end, end + 20)) ?? []
      return timeAt(Number(hour) <= Number(endHour) % 12 ? 'afternoon' : period, Number(hour), Number(minute))
    },
  },
  {
    // "写3点建议" and "第3点" count points. So may "三点", unless a day or period precedes it.
    pattern: new RegExp(
      `(?:(${periods})\\s*|(?<=(?:[今明后]天|(?:周|星期)[一二三四五六日天])\\s*)|(?<![\\d.提写讲列第])(?=\\d))(\\d{1,2}|${chineseNumber})\\s*点(?:\\s*(半|[一三]刻|[0-5]\\d(?![\\d月号个位人份箱])(?:\\s*分)?|\\d\\s*分|${chineseMinute}))?[钟整]?${approximateSuffix}`,
      'g',
    ),
    priority: 1,
    read: ([, period, hour, part]) => timeAt(period, readNumber(hour), minuteOf(part)),
  },
  {
    // "at 8" alone may be an address; "tonight at 8" and "at 8 tonight" are times.
    pattern:
      /\bat(?<=\b(?:morning|afternoon|evening|tonight|night)\s+at)\s+(\d{1,2})(?![\w:]|\.\d)|\bat\s+(\d{1,2})(?=\s+(?:tonight|(?:in the|this|tomorrow)\s+(?:morning|afternoon|evening))\b)/gi,
    priority: 2,
    read: ([, behind, before]) => timeAt(undefined, Number(behind ?? before), 0),
  },
  {
    pattern: new RegExp(periods, 'g'),
    priority: 20,
    isValidEnd: endsWith(/$|[\s,，。.;；!！?？、\d]/y),
    read: ([period]) => ({ ...defaultTimes[period], period }) as Time,
  },
  {
    pattern: new RegExp(`(?<=[今明每天日号一二三四五六])(${periods})${notCompound}${beforeSuffix}?`, 'g'),
    priority: 20,
    read: ([, period = '']) => ({ ...defaultTimes[period], period }) as Time,
  },
  {
    pattern: new RegExp(
      `\\b(?:(?:in the|this|at|by)\\s+)?(morning|afternoon|evening|tonight|noon|night(?<=\\b(?:tomorrow|${weekdayNames})\\s+night))\\b`,
      'gi',
    ),
    priority: 20,
    read([, word = '']) {
      const period = word.toLowerCase()
      return { ...defaultTimes[period], period } as Time
    },
  },
]

/** "15", "两", "十五", "二十" */
function readNumber(text = ''): number {
  if (/^\d/.test(text)) return Number.parseInt(text, 10)
  const digitOf = (character: string) => '零一二三四五六七八九'.indexOf(character.replace('两', '二'))
  const [ones = '', tens] = text.split('十').reverse()
  return digitOf(ones) + (tens === undefined ? 0 : 10 * (digitOf(tens) || 1))
}

function minuteOf(part: string | undefined): number {
  if (!part) return 0
  if (part === '半') return 30
  if (part.endsWith('刻')) return part[0] === '一' ? 15 : 45
  return readNumber(part.replace(/^零|分$/g, ''))
}

/** Minutes before the task is due. */
export const reminderOffsets: readonly Matcher<{ offset: number }>[] = [
  {
    pattern: new RegExp(
      `提前\\s*(?:${amount}|([半一二两三四五六七八九十]+)(?=.{1,3}提醒))\\s*个?(分钟|小时|天|周)(?:提醒(?=$|[\\s,，。]))?`,
      'g',
    ),
    priority: 1,
    read: ([, count, words, unit = '']) =>
      offsetOf(count ?? (words === '半' ? 0.5 : readNumber(words)), { 分钟: 1, 小时: 60, 天: 1440, 周: 10_080 }[unit]),
  },
  {
    pattern: new RegExp(`\\b${amount}\\s*(minutes?|mins?|hours?|hrs?|days?|weeks?)\\s+before\\b`, 'gi'),
    priority: 1,
    read: ([, count, unit = '']) => offsetOf(count, { m: 1, h: 60, d: 1440, w: 10_080 }[unit.charAt(0).toLowerCase()]),
  },
  { pattern: /提前提醒我/g, priority: 20, read: () => ({ offset: 5 }) },
]

function offsetOf(count: string | number | undefined, unit = 1): { offset: number } | undefined {
  const minutes = Math.round(Number(count) * unit)
  return minutes > 0 ? { offset: Math.min(minutes, 60 * 24 * 365) } : undefined
}

export const remindMe: readonly Matcher<object>[] = [
  // The title keeps "提醒我妈吃药", but "提醒我吃药" becomes "吃药".
  { pattern: /提醒我(?![们妈爸爷奶老姐哥弟妹女儿])|(?=提醒我)|\bremind\s+me(?:\s+to)?\b/gi, read: () => ({}) },
]
