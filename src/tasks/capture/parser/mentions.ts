import { isName, monthNames, weekdayNames } from './dates'
import { type Context, periods } from './matchers'
import { overlaps, type TextRange } from './ranges'

const number = '(?:(?<!\\d)\\d{1,3}|[一二两三四五六七八九十几半]{1,3})'
const clock = `(?=\\s*(?:(?:at|by|before)\\s+|@\\s*)?\\d{1,2}(?:\\s*[:：点]|\\s*[ap]\\.?m)|\\s*(?:${periods}))`
const ordinal = '(?<!\\d)\\d{1,2}(?:st|nd|rd|th)\\b'
/** "3号楼" and "3日游" are no days. */
const numbered =
  '[\\d线楼店院机门厅馆桌房车位柜台站厂井仓库区栋床铺窗选球文电游内间]|会议室|教室|出口|登机|航站|公路|病房|技师|诊室'
/** Days by a name: beside a day that was read, they are only things. */
const holidays = new RegExp(
  [
    '元旦|除夕|春节|元宵|清明|端午|七夕|中秋|重阳|冬至|腊八|国庆|劳动节|圣诞|平安夜|情人节|christmas|easter|halloween|new year',
    '生日|[寒暑]假|假期|五一(?!路)|六一(?!路)|双十[一二]|立[春夏秋冬]|[当那]天|同一天|(?<![超度])过[一两三四五六七八九十几\\d]{1,2}个?(?:天|周|星期|礼拜|月|年)|[上中下]旬|月中|周中|季度(?:末|(?=\\s))|假[之以]?前|次日',
    '\\b(?!(?:mon|tues|wednes|thurs|fri|satur|sun|to|yester)days?\\b)[a-z]*days?\\b|thanksgiving|whitsun|fortnight\\b|midweek|sometime\\b',
    '\\bin (?:spring|summer|autumn|winter|20\\d\\d)\\b|\\b(?:month|quarter|year)[ -]end\\b|\\bq[1-4]\\b',
    '\\bcouple of (?:days|weeks|months)\\b',
  ].join('|'),
  'i',
)

/** Whatever sounds like a day or a repetition, read or not. What is past counts for nothing: no task is due then. */
const days = new RegExp(
  [
    `(?<![\\d第a-z])(?:\\d{1,2}|[一二三四五六七八九十廿]{1,3})[号日](?!${numbered})`,
    '(?<![\\d个第])(?:\\d{1,2}|[一二三四五六七八九十]{1,2}|正|腊)月',
    '(?<![一上])(?:下{1,2}个?|这个?|本)(?:周|星期|礼拜|月)',
    '(?<![一两上每个])(?:周|星期|礼拜)[一二三四五六日天末]',
    '(?<![一两上每个\\d])(?:周|星期|礼拜)[1-7](?![\\d点:：次天个])',
    '月[底末初]|年[底末初]|明年|后年|(?<!\\d)初[一二三四五六七八九十]',
    '后天|[今明][天日晚早]|每个?(?:周|星期|月|年|季|隔)',
    `${number}\\s*个?(?:天|周|星期|礼拜|月|年)[之以]?后`,
    `(?<![\\d:/.-])(?!24/7)(?:[0-2]?\\d|3[01])/(?:[0-2]?\\d|3[01])(?![\\d:]|\\s+(?:of|cups?|[tk]?g|lbs?|oz|tsp|tbsp|litres?|miles?)\\b)`,
    `(?<![\\w:/.-])\\d{1,2}[.-]\\d{1,2}\\.?(?!\\d)${clock}`,
    '(?<![\\w/.-])(?:\\d{4}[-/.]\\d{1,2}[-/.]\\d{1,2}|\\d{1,2}[-.]\\d{1,2}[-.]\\d{4})(?!\\d)',
    `\\b(?:on|by|due|before|until|from)\\s+(?:the\\s+)?${ordinal}(?!\\s+(?:floor|st|street|ave|avenue)\\b)`,
    `${ordinal}(?=\\s*(?:$|[,;:)]|of\\b)|${clock})`,
    '\\b(?:next|this|following|coming)\\s+(?:week|month|year|quarter|season|term)\\b|\\bweekend\\b|\\bend of (?:the )?(?:week|month|year)',
    `(?<!\\blast\\s)\\b(?!(?:sun|sat|wed)\\b)(?:${weekdayNames})s?\\b`,
    `\\b(?:${monthNames})\\.?\\s+\\d{1,2}(?![\\d:]|\\s*[ap]\\.?m)|(?<!\\d)\\d{1,2}\\s+(?:${monthNames})\\b`,
    `\\b(?:in|by|until)\\s+(?:${monthNames})\\b`,
    '\\b(?:today|tonight|tomorrow|tmrw?)\\b',
    '\\b(?:in\\s+)?(?:an?|one|two|three|few|\\d{1,3})\\s+(?:days?|weeks?|months?|years?)(?:\\s+(?:from|later)\\b|(?<=\\bin\\s.{1,20}))',
    '\\b(?:every|each)\\s+(?:other|second|day|week|month|year|quarter|morning|evening|night)',
    '\\b(?:every|each)\\s+(?:(?:two|three|four|five|six|few)\\s+(?:day|week|month|year)|\\d+\\s+year)s',
    '隔[一两]?个?(?:周|星期|礼拜|月|年)(?=\\s|$)',
    '\\b(?:daily|(?:bi-?)?weekly|fortnightly|(?:bi-?)?monthly|quarterly|yearly|annually)(?=\\s*$|[,.;]|\\s+(?:at\\s+)?\\d)',
    holidays.source,
  ].join('|'),
  'gi',
)

const anyDay = `(?:${weekdayNames}|today|tomorrow)`
/** Days and times of which only a part is read: the first Monday of July is seldom the coming one. */
const longerDays = new RegExp(
  [
    `\\b(?:${weekdayNames})(?:\\s*[,/&]\\s*|\\s+)(?:and\\s+)?(?:${weekdayNames})\\b`,
    `\\b(?:first|second|third|fourth|fifth|[1-5](?:st|nd|rd|th)|easter|good|black|cyber|ash|palm|whit|shrove)\\s+(?:${weekdayNames})\\b`,
    `\\b(?:(?:days?|eve|weeks?|fortnight)\\s+(?:from|of|before|after)|(?:week|fortnight)\\s+on)\\s+${anyDay}\\b`,
    '\\b(?:weeks?|fortnight)\\s+(?:today|tomorrow)\\b|\\bnext\\s+next\\b|\\bweekdays\\b',
    `\\b${anyDay}\\s+(?:week|fortnight|after\\s+next|of|the\\s+week\\s+after)\\b`,
    `\\b(?:after|from|since|around)\\s+${anyDay}(?=\\s*$|${clock})`,
    `\\bweek\\s+\\d{1,2}(?=\\s*$|${clock})|第\\d{1,2}周(?=\\s*$|${clock})|改[天日]`,
    `\\bfirst\\s+of\\s+(?:${monthNames})\\b|\\bon\\s+the\\s+(?:first|second|third|last)(?=\\s*$|${clock})`,
    '\\d\\.\\d+\\s*个?(?:分钟|小时|天|周|月|年)[之以]?后',
    `\\b(?:mid|early|late|(?:start|beginning|middle|end|(?:first|last)\\s+(?:day|week))\\s+(?:of|in))[\\s-]+(?:${monthNames})\\b`,
    `\\b(?:${weekdayNames})\\.?,?\\s+\\d{1,2}(?!\\d)(?=\\s*$|${clock})`,
    `\\b(?:(?:${monthNames})\\.?\\s+\\d{1,2}|\\d{1,2}\\s+(?:${monthNames})\\.?),?\\s+['’]?(?:2[5-9]|3\\d)(?!\\d|\\s*(?:[:：点]|[ap]\\.?m|min))`,
    '(?:第[一二三四五\\d]个?|最后一?个?|[隔单双])(?:周|星期|礼拜)[一二三四五六日天]',
    `(?:周|星期|礼拜)[一二三四五六日天]\\s*[、,，]\\s*[一二三四五六日天](?=\\s|\\d|$|${periods}|[一二两三四五六七八九十]{1,2}点)|隔[天日]`,
    '(?<!提)(?:前|后|第)[一二两三]天(?!的|(?<=前一天)提醒)|每[两二三四五六\\d]个?(?:天|周|星期|礼拜|月|年)|(?<!\\d个)工作日(?!志)',
    '(?<![\\d:/.-])\\d{1,2}\\s*[-–~]\\s*\\d{1,2}\\s*[ap]\\.?m\\b|半夜\\s*(?:12|十二)\\s*[点:：]|每逢|\\bbetween\\s+\\d',
    `\\b(?:yearly|annually|monthly)\\s+(?:${monthNames})\\b`,
  ].join('|'),
  'gi',
)

const pastDay = `(?:昨[天日晚早]|前[天晚]|上个?(?:周|星期|礼拜)[一二三四五六日天末]?|\\b(?:yesterday|last\\s+(?:night|week|${weekdayNames}))\\b(?!['’]s))`
/** Beside a past day, a time is past, too. */
const pastMoment = new RegExp(
  `${pastDay}(?:${clock}|(?=\\s+at\\s+\\d))|\\d(?:\\s*[ap]\\.?m\\.?|:\\d\\d)\\s+(?:on\\s+)?${pastDay}`,
  'gi',
)

/** "The Friday report" is a report, on whatever day it is finished. */
export function namesThing({ text }: Context, { start, end }: TextRange): boolean {
  const isBehindArticle = /\b(?:the|an?|my|our|your|his|her|their)\s+$/i.test(text.slice(Math.max(0, start - 8), start))
  return isBehindArticle && /^\s+(?!at\b|by\b|in\b)[a-z]/i.test(text.slice(end, end + 8))
}

const exceptBefore =
  /(?:\b(?:except|excluding|excl\.?|minus|but|not|unless|without|apart\s+from|other\s+than)\s+(?:(?:for|on|in|at|before|after|until|every)\s+)*|除(?:了|去|开)?|不[含算]|不包括|非)\s*$/i
const exceptBehind = /^\s*(?:除外|[以之]外|不算|不用|excluded|excepted)/i

/** "Every day except Sunday", "每天跑步，周日除外": no task can hold that. */
export function isExcepted({ text }: Context, { start, end }: TextRange): boolean {
  return exceptBefore.test(text.slice(Math.max(0, start - 30), start)) || exceptBehind.test(text.slice(end, end + 12))
}

const limits = new RegExp(
  [
    '\\b(?:except(?:ing)?|excl(?:uding|\\b)|minus|apart from|other than|unless)\\b|\\bweekends?\\s+off\\b|除了|除外',
    `\\b(?:in\\s+(?:${monthNames})|(?:starting|beginning|until|till|through)\\b|for\\s+(?:an?|one|two|three|the next|\\d+)\\s+(?:\\d+\\s+)?(?:days?|weeks?|months?|years?))\\b`,
  ].join('|'),
  'i',
)

/** "Every day in January", "daily, weekends off": without these words, it would never end. */
export const limitsRepeat = ({ text }: Context, { start, end }: TextRange) =>
  limits.test(`${text.slice(0, start)} ${text.slice(end)}`)

/** "January 12, 13 and 14" */
export const beginsList = ({ text }: Context, { end }: TextRange) =>
  /^\s*,?\s*(?:\d{1,2}\s*,\s*)*(?:\d{1,2}\s*)?(?:and|&|or)\s*\d{1,2}(?:st|nd|rd|th)?\b(?!\s*(?:[:.]\d|[ap]\.?m))/i.test(
    text.slice(end, end + 40),
  )

/** "After Friday" and "from tomorrow on" name no day on which something is due. */
export const opensSpan = ({ text }: Context, { start }: TextRange) =>
  /\b(?:after|from|since)\s+$/i.test(text.slice(Math.max(0, start - 8), start))

const rule = new RegExp(
  [
    '\\b(?:every|each|daily|(?:bi-?)?weekly|fortnightly|(?:bi-?)?monthly|quarterly|yearly|annually)(?:\\s+the)?\\s+$',
    '(?:[单双]周|隔[一两]?个?(?:周|星期|礼拜|月|年)|每个?(?:周|星期|月|年)|[农阴]历)的?\\s*$',
  ].join('|'),
  'i',
)

/** "Biweekly on Friday", "双周周三", "农历3月5日": the day alone would be another one, and its rule half a title. */
export function isPartOfRule({ text }: Context, { start }: TextRange, read?: TextRange): boolean {
  const from = Math.max(0, start - 24)
  const found = rule.exec(text.slice(from, start))
  return !!found && !(read && overlaps(read, { start: from + found.index, end: start }))
}

/** "下周的计划", "tomorrow's slides". */
const belongs = new RegExp(`['’]s\\b|(?:的|计划|安排|工作)(?!\\s*(?:\\d|${periods}))`, 'y')

/**
 * Whether a day stands in the text that nothing has read: what else was understood may belong to it, and would set a
 * wrong one. Beside a day that was read, "tomorrow's slides" and "Christmas presents" are only things.
 */
export function hasUnreadDay(context: Context, read: readonly TextRange[]): boolean {
  const { text, protectedRanges } = context
  const known = [...protectedRanges, ...read]
  const isSet = read.length > 0
  for (const pattern of [longerDays, pastMoment]) {
    for (const { 0: words, index } of text.matchAll(pattern)) {
      const end = index + words.length
      if (!known.some((one) => one.start <= index && end <= one.end)) return true
    }
  }
  for (const { 0: word, index } of text.matchAll(days)) {
    const range = { start: index, end: index + word.length }
    if (known.some((one) => overlaps(one, range))) continue
    belongs.lastIndex = range.end
    const isThing = holidays.test(word) || belongs.test(text) || namesThing(context, range) || isName(context, range)
    if (!isSet || !isThing) return true
  }
  return false
}
