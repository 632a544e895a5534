import { overlaps, type TextRange } from './ranges'

export interface TimeOfDay {
  hour: number
  minute: number
}

/** What all matchers of one text share. */
export interface Context {
  text: string
  now: Date
  protectedRanges: readonly TextRange[]
  /** The time that was chosen before dates are looked for. */
  time?: TimeOfDay
}

export type Found<T> = T & { range: TextRange }

interface Matcher<T> {
  pattern: RegExp
  /** Lower counts more. */
  priority?: number
  /** What has to follow. */
  after?: RegExp
  read(match: RegExpExecArray, context: Context, range: TextRange): T | undefined
}

export type Ranked<T> = Found<T> & { priority: number; order: number }

/** All candidates of a family, each pattern read from left to right. No pattern may backtrack: it runs on every key. */
export function collect<T extends object>(matchers: readonly Matcher<T>[], context: Context): Ranked<T>[] {
  const { text, protectedRanges } = context
  return matchers.flatMap(({ pattern, priority = 0, after, read }, order) => {
    const found: Ranked<T>[] = []
    for (const match of text.matchAll(pattern)) {
      const range = { start: match.index, end: match.index + match[0].length }
      if (protectedRanges.some((one) => overlaps(one, range))) continue
      if (after) {
        after.lastIndex = range.end
        if (!after.test(text)) continue
      }
      const value = read(match, context, range)
      if (value) found.push({ ...value, range, priority, order })
    }
    return found
  })
}

type Criterion = (candidate: Ranked<object>) => number

export const byPriority: Criterion = ({ priority }) => priority
export const byStart: Criterion = ({ range }) => range.start
export const byLength: Criterion = ({ range }) => range.start - range.end

/** The first criterion that tells two candidates apart decides; then the order of the matchers. */
export function choose<T extends Ranked<object>>(candidates: readonly T[], ...criteria: Criterion[]): T | undefined {
  return [...candidates].sort((a, b) => {
    for (const criterion of [...criteria, ({ order }: Ranked<object>) => order]) {
      const difference = criterion(a) - criterion(b)
      if (difference !== 0) return difference
    }
    return 0
  })[0]
}

const periods = '早上|上午|中午|下午|傍晚|晚上'

/** Keep words apart that only begin like a date or a time. */
export const boundary = /(?=$|[\s,，。.;；!！?？、])/y
export const boundaryOrDigit = /(?=$|[\s,，。.;；!！?？、\d])/y
export const boundaryOrTime = new RegExp(`(?=$|[\\s,，。.;；!！?？、\\d]|${periods})`, 'y')
export const englishEnding = /(?=$|[\s,，。.;；])/y

const defaultTimes: Record<string, TimeOfDay> = {
  早上: { hour: 7, minute: 0 },
  上午: { hour: 9, minute: 0 },
  中午: { hour: 12, minute: 0 },
  下午: { hour: 13, minute: 0 },
  傍晚: { hour: 17, minute: 0 },
  晚上: { hour: 20, minute: 0 },
  morning: { hour: 9, minute: 0 },
  afternoon: { hour: 13, minute: 0 },
  evening: { hour: 18, minute: 0 },
  tonight: { hour: 20, minute: 0 },
  noon: { hour: 12, minute: 0 },
}

/** "下午3点" is 15:00, "中午11点" stays 11:00. */
function atPeriod(period: string | undefined, hour: number, minute: number): TimeOfDay | undefined {
  if (hour > 23) return undefined
  const isLate = period === '下午' || period === '傍晚' || period === '晚上'
  const moves = (isLate && hour < 12) || (period === '中午' && hour < 11)
  return { hour: moves ? hour + 12 : hour, minute }
}

const minutes = '\\s*[:：]\\s*([0-5]\\d)(?:\\s*[:：]\\s*[0-5]\\d)?'

export const times: readonly Matcher<TimeOfDay>[] = [
  {
    pattern: new RegExp(`\\b(?:at\\s*)?(\\d{1,2})(?:${minutes})?\\s*([ap])\\.?m(?:\\.(?=\\w)|\\b)`, 'gi'),
    priority: 1,
    read([, hourText, minuteText = '0', half = '']) {
      const hour = Number(hourText)
      if (hour < 1 || hour > 12) return undefined
      return { hour: (hour % 12) + (half.toLowerCase() === 'p' ? 12 : 0), minute: Number(minuteText) }
    },
  },
  {
    pattern: new RegExp(`(?:(${periods})\\s*)?(\\d{1,2})${minutes}`, 'g'),
    priority: 1,
    read([, period, hour, minute], { text }, { start, end }) {
      if (/[\d/:：-]/.test(text[start - 1] ?? '') || /\d/.test(text[end] ?? '')) return undefined
      return atPeriod(period, Number(hour), Number(minute))
    },
  },
  {
    pattern: new RegExp(`(?:(${periods})\\s*)?(\\d{1,2})\\s*点(?:\\s*(半))?`, 'g'),
    priority: 1,
    read: ([, period, hour, half]) => atPeriod(period, Number(hour), half ? 30 : 0),
  },
  {
    pattern: new RegExp(periods, 'g'),
    priority: 20,
    after: boundaryOrDigit,
    read: ([word]) => defaultTimes[word],
  },
  {
    pattern: /\b(?:in the\s+)?(morning|afternoon|evening|tonight|noon)\b/gi,
    priority: 20,
    read: ([, word = '']) => defaultTimes[word.toLowerCase()],
  },
]

/** Minutes before the task is due. */
export const reminderOffsets: readonly Matcher<{ offset: number }>[] = [
  {
    pattern: /提前\s*(\d+)\s*(分钟|小时|天|周)(?:提醒(?=$|[\s,，。]))?/g,
    priority: 1,
    read: ([, amount, unit = '']) => offsetOf(amount, { 分钟: 1, 小时: 60, 天: 1440, 周: 10_080 }[unit]),
  },
  {
    pattern: /\b(\d+)\s*(minutes?|mins?|hours?|hrs?|days?|weeks?)\s+before\b/gi,
    priority: 1,
    read: ([, amount, unit = '']) =>
      offsetOf(amount, { m: 1, h: 60, d: 1440, w: 10_080 }[unit.charAt(0).toLowerCase()]),
  },
  { pattern: /提前提醒我/g, priority: 20, read: () => ({ offset: 5 }) },
]

function offsetOf(amount: string | undefined, unit = 1): { offset: number } | undefined {
  const count = Number(amount)
  return count > 0 ? { offset: Math.min(count * unit, 60 * 24 * 365) } : undefined
}

export const remindMe: readonly Matcher<object>[] = [
  { pattern: /提醒我|\bremind\s+me(?:\s+to)?\b/gi, read: () => ({}) },
]
