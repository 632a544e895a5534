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

export interface Matcher<T> {
  pattern: RegExp
  /** Lower counts more. */
  priority?: number
  /** What has to follow. */
  after?: RegExp
  read(match: RegExpExecArray, context: Context, range: TextRange): T | undefined
}

type Ranked<T> = Found<T> & { priority: number; order: number }

interface Time extends TimeOfDay {
  /** Half of the day may have been said by another word. */
  isOpen?: boolean
  staysInTitle?: boolean
}

/** "今晚" and "明早" are a day and half a word of a time. */
const periods = '凌晨|早上|上午|中午|下午|傍晚|晚上|(?<=[今明每])(?:晚上?|早上?)'

/** What people do on a day, without the words that only begin so: "交通" is no "交". */
const deeds =
  `提交|上交|交(?![通易流情叉响警友])|倒(?=垃圾|水)|打(?=电话|扫|印|针|疫苗|卡|包|球|给)|开(?=会(?![的议])|例会|组会|周会|车)
  |去(?![年世向留])|买(?![卖单家])|给(?![力予])|陪|帮|带(?![来薪])|接(?![下近班])|送|寄|取(?![决得消])|拿(?!铁)|写(?![字真])|做(?![人法])
  |洗(?!手)|吃(?![货惊力亏瓜])|喝|看(?![来起好法守板似点])|浇|喂|遛|擦|拖地|修(?![养改])|剪|缴|付(?!出)|订(?![单阅])|约(?![会定等束])
  |领(?![导域带先])|退(?=[货款票房])|发(?=邮件|快递|货|通知|消息|给)|找|问(?![题卷候])|办(?![公法])|充(?=值|电|话费)|续(?=[费签约租])
  |签(?=合同|约|字)|赶(?=飞机|火车|高铁)|还(?=[书钱款]|信用卡|房贷|车贷|花呗)|回(?=老?家|公司|学校|复|电话|信|访)|见(?=面|客户|老师|医生|律师)|[和跟](?![今明后昨周星意踪])
  |整理|清理|检查|准备|参加|完成|联系|预约|报销|报名|复查|复习|拜访|汇报|通知|提醒|备份|跑步|游泳|健身|锻炼|搬家|大扫除
  |(?:体检|面试|考试|聚餐|出差|加班|值班|上课|上班)(?=$|[\\s,，。])|下班[之以]?前`.replace(/\s+/g, '')

const openings = [
  '(?:大后|[今明后])天',
  '[今明每](?=[晚早])',
  '(?:下{1,2}个?|这个?|本|每个?)?(?:周|星期)[一二三四五六日天]',
  '每(?:周|星期)[一二三四五六日天、,，和及周星期]+',
  '每天',
].join('|')

/** "今天做的事" and "明天做什么" tell of a day, and set none. */
const isNoTask =
  '[了的过到完得不]|内容|计划|安排|总结|记录|报告|清单|情况|资料|名单|日志|.{0,12}(?:什么|怎么|吗|很|好处|方法|技巧|心得)'

/** Nobody types a blank in "明天交作业": a day that begins the line is one when a deed follows. */
const thenDeed = `(?<=^\\s*(?:${openings})(?:${periods})?)(?=(?:记得|别忘了?|我?要|先)?(?:${deeds})(?!${isNoTask}))`
/** Keep words apart that only begin like a date or a time. */
export const boundary = /(?=$|[\s,，。.;；!！?？、])/y
const boundaryOrDigit = new RegExp(`(?=$|[\\s,，。.;；!！?？、\\d])|${thenDeed}`, 'y')
export const boundaryOrTime = new RegExp(`(?=$|[\\s,，。.;；!！?？、\\d]|${periods})|${thenDeed}`, 'y')
/** "每周3次" is no time. */
export const boundaryOrClock = new RegExp(`(?=$|[\\s,，。.;；!！?？、]|\\d{1,2}[:：点]|${periods})|${thenDeed}`, 'y')

/** "今晚" and "每早" before a time, a pause or a deed. */
export const halfDayEnding = new RegExp(
  `[晚早]上?(?:(?=$|[\\s,，。.;；!！?？、\\d]|[一二两三四五六七八九十]+点)|${thenDeed})`,
  'y',
)

export const englishEnding = /(?=$|[\s,，。.;；:：])/y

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
  noon: { hour: 12, minute: 0 },
}

const chineseNumber = '[一二两三四五六七八九]|十[一二]?'
const minutes = '\\s*[:：]\\s*([0-5]\\d)(?:\\s*[:：]\\s*[0-5]\\d)?'
/** "8点前交" is due at eight, "8点前台见" is not. */
export const until = '(?:[之以]前|前(?![台面门厅排锋后]))'
const around = `(?:左右|[之以]后|后(?![台面门勤排天院])|${until})?`

/** "3点建议" are three of them. */
const counted =
  '的|建议|意见|要求|注意|原因|理由|问题|总结|说明|看法|想法|区别|好处|改进|心得|体会|结论|内容|反馈|经验|启示|变化|不同|补充|需求|优势|[优缺]点|提示|事项|疑问|声明|钱|档|场(?!地)'

/** From then on until later, at several times, or moved to one: the text says more than a task can hold, and keeps it. */
const goesOn =
  /\s*(?:(?:[-–—~～到至]|to\b|until\b)\s*(?:\d|上午|中午|下午|晚上|[一二两三四五六七八九十]+点)|[、,，和]\s*\d{1,2}\s*[点:：])/iy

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

/** "下午3点" is 15:00, "中午11点" stays 11:00, and "晚上12点" ends the day. */
export function atPeriod(period: string | undefined, hour: number, minute: number): TimeOfDay | undefined {
  if (hour > 23) return undefined
  if (hour === 12 && isEvening(period)) return { hour: 24, minute }
  if (hour === 12 && period === '凌晨') return { hour: 0, minute }
  const isLate = isEvening(period) || /^(?:下午|afternoon)/i.test(period ?? '')
  const moves = (isLate && hour < 12) || (period === '中午' && hour < 11)
  return { hour: moves ? hour + 12 : hour, minute }
}

const isEvening = (period: string | undefined) => /^(?:晚|傍晚|evening|tonight|night)/i.test(period ?? '')

/** Who doesn't say so means no hour at which everybody sleeps: "3点开会" is in the afternoon. */
export function inWakingHours({ hour, minute }: TimeOfDay): TimeOfDay {
  return {
    hour: hour >= 1 && hour <= 5 ? hour + 12 : hour,
    minute,
  }
}

export const times: readonly Matcher<Time>[] = [
  {
    pattern: new RegExp(
      `(?:\\b(?:at|by)\\s*|@\\s*|\\b)(\\d{1,2})(?:${minutes})?\\s*([ap])(?:\\.m\\.|\\.?m)(?!\\w)`,
      'gi',
    ),
    priority: 1,
    read([, hourText, minuteText = '0', half = ''], { text }, range) {
      const hour = Number(hourText)
      if (hour < 1 || hour > 12) return undefined
      return withEnd(
        { hour: (hour % 12) + (half.toLowerCase() === 'p' ? 12 : 0), minute: Number(minuteText) },
        text,
        range,
      )
    },
  },
  {
    pattern: new RegExp(`(?:(${periods})\\s*|\\b(?:at|by)\\s+|@\\s*)?(\\d{1,2})${minutes}${around}(?!的)`, 'gi'),
    priority: 1,
    read([, period, hour, minute], { text }, range) {
      if (/[\d/:：.-]/.test(text[range.start - 1] ?? '') || /\d/.test(text[range.end] ?? '')) return undefined
      const time = atPeriod(period, Number(hour), Number(minute))
      return withEnd(time && { ...time, isOpen: !period && !hour?.startsWith('0') }, text, range)
    },
  },
  {
    pattern: new RegExp(
      `(?:(${periods})\\s*)?(\\d{1,2})\\s*点(?:\\s*(半|[一三]刻|[0-5]\\d(?!\\d)分?|\\d分))?[钟整]?${around}(?!${counted})`,
      'g',
    ),
    priority: 1,
    read([, period, hour, part], { text }, range) {
      if (!period && /[\d.提有写讲共这那前第说列几]/.test(text[range.start - 1] ?? '')) return undefined
      const time = atPeriod(period, Number(hour), minuteOf(part))
      return withEnd(time && { ...time, isOpen: !period && !hour?.startsWith('0') }, text, range)
    },
  },
  {
    // Alone, "三点" may be three of something.
    pattern: new RegExp(
      `(?:(${periods}|(?<=[今明后]天|(?:周|星期)[一二三四五六日天]))\\s*)(${chineseNumber})点(?:(半|[一三]刻|[一二三四五]十[一二三四五六七八九]?分?))?[钟整]?${around}(?!${counted})`,
      'g',
    ),
    priority: 1,
    read: ([, period, hour, part], { text }, range) =>
      withEnd(atPeriod(period, hourOf(hour), minuteOf(part)), text, range),
  },
  {
    // Alone, "at 8" may be a place; "tonight at 8" and "at 8 tonight" are none.
    pattern: /\bat\s+(\d{1,2})(?=$|[\s,，。;；!?]|\.(?!\d))/gi,
    priority: 2,
    read([, hour], { text }, { start, end }) {
      const follows = /\b(?:morning|afternoon|evening|tonight|(?:tomorrow|[a-z]{3,6}day)\s+night)\s+$/i
      const goesBefore = /^\s+(?:tonight|(?:in the|this|tomorrow)\s+(?:morning|afternoon|evening))\b/i
      const isTime =
        follows.test(text.slice(Math.max(0, start - 20), start)) || goesBefore.test(text.slice(end, end + 24))
      return isTime && Number(hour) >= 1 && Number(hour) <= 12
        ? { hour: Number(hour), minute: 0, isOpen: true }
        : undefined
    },
  },
  {
    pattern: new RegExp(periods, 'g'),
    priority: 20,
    after: boundaryOrDigit,
    read: ([word]) => defaultTimes[word],
  },
  {
    // "Afternoon tea" is no time, "tomorrow afternoon" is.
    pattern: /\b(?:(?:in the|this)\s+(morning|afternoon|evening)|(?:at\s+)?(tonight|noon))\b(?!['’-])/gi,
    priority: 20,
    read: ([, part, word]) => defaultTimes[(part ?? word ?? '').toLowerCase()],
  },
  {
    pattern:
      /(?<=\b(?:today|tomorrow|(?:sun|mon|tues|wednes|thurs|fri|satur)day)\s+)(morning|afternoon|evening|night)\b/gi,
    priority: 20,
    read: ([, word = '']) => defaultTimes[word.toLowerCase().replace('night', 'tonight')],
  },
]

function hourOf(text = ''): number {
  return /\d/.test(text)
    ? Number(text)
    : text.length === 2
      ? 10 + '一二'.indexOf(text[1] ?? '') + 1
      : '两一二三四五六七八九十'.indexOf(text) || 2
}

function withEnd<T extends object>(
  time: T | undefined,
  text: string,
  { start, end }: TextRange,
): (T & { staysInTitle: boolean }) | undefined {
  goesOn.lastIndex = end
  return time && { ...time, staysInTitle: goesOn.test(text) || /[到至]/.test(text[start - 1] ?? '') }
}

function minuteOf(part: string | undefined): number {
  if (!part) return 0
  if (part === '半') return 30
  if (part.endsWith('刻')) return part[0] === '一' ? 15 : 45
  if (/\d/.test(part)) return Number.parseInt(part, 10)
  const [tens = '', ones = ''] = part.replace('分', '').split('十')
  return '一二三四五'.indexOf(tens) * 10 + 10 + '一二三四五六七八九'.indexOf(ones || '〇') + 1
}

/** "Tomorrow evening at 7:30": the other half of a time that was written without one. */
export const dayParts: readonly Matcher<{ half: string }>[] = [
  {
    pattern:
      /\b(?:in the\s+|this\s+)?(morning|afternoon|evening|tonight|(?<=\b(?:tomorrow|[a-z]{3,6}day) )night)\b(?!['’-])/gi,
    read: ([, half = '']) => ({ half }),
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
