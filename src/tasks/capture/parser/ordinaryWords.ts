/*
 * Hides words and numbers that only look like dates or times, before the patterns for dates and times run. If another
 * ordinary word is cut out of a title, add it to `ordinaryWords`.
 */

/** Regular expressions, separated by commas */
const ordinaryWords = [
  // "最晚8点到", "周四晚一点吃饭", "周五晚会"
  '最晚, 最早, 提早, 一早, 早晚, 晚一点, 早一点, 晚些, 晚会, 晚宴, 晚班, 晚课, 晚点, 晚餐, 晚饭, 晚间, 晚自习',
  // "明天晚上线新版本", but not "周四晚上班会"
  '上班(?![会委群服]), 上课(?![后件间]), 上线(?![上下]), 上门维修, 上门安装, 上门服务, 上门取, 上门送, 上级',
  // "9点前台集合"
  '前后, 前往, 前台, 前端, 前期, 前厅, 前门, 前辈, 前锋, 前列腺',
  '后台, 后端, 后期, 后门, 后院, 后厨, 后勤, 后续, 内部, 内容, 内衣, 内存, 内科',
  // "今晚餐厅见"
  '饭店, 饭局, 饭菜, 餐厅, 餐馆, 餐饮, 餐桌, 茶馆, 茶楼, 茶叶, 茶水',
  // "9点整理房间", "9点30分享会"
  '整理, 整改, 整合, 整体, 整队, 整治, 钟点工, 钟表, 分享, 分析, 半导体, 半决赛, 半程马',
  // "每周一日语课", "6.20人民医院体检"
  '一起, 一下, 一家人, 一对一, 一般, 日语, 日报, 日记, 日常, 日本, 日程, 人民, 人员, 人事, 集团, 集体, 集中',
  'the sun, sun cream, sun screen, sun block, sun glasses, sun hat, sun lotion, sat nav',
  'good morning, good afternoon, good evening, good night, afternoon tea, evening dress, evening gown',
  '24/7, 1/[24] (?:pill|tablet|gallon|marathon|price|day)s?',
].join(', ')

/** Stands for each hidden character, so that positions stay the same. */
export const hidden = '\uE000'

/** "3号楼" begins with "0:", which is no time, but a day may end before it and a time follow: "明天3号楼10点开会". */
const hide = (text: string) => (/^\d/.test(text) ? '0:' : '').padEnd(text.length, hidden)

const alwaysHidden = [
  // Images, links and URLs
  /!?\[[^[\]]*\]\((?:[^()]|\([^()]*\))+\)|https?:\/\/[^\s)]+/gi,
  // Quotes, but not 5" or 6". The limit keeps the search for a missing end short.
  /(?<!\w)"[^"]{1,80}"|“[^”]{1,80}”|《[^》]{1,80}》/g,
  // "明早上学带伞", but not "周五晚上学做饭"
  /(?<=[今明每][晚早])上[班课学网线海传门车床架山]/g,
  /\b(?:the SAT|SAT (?:exam|test|scores?|registration|prep|practice))\b/g,
  /(?<!\d)\d+\s*(?:号(?:[线楼门院]|电池|会议室)|(?:st|nd|rd|th)\s+(?:floor|aid)\b)/gi,
]
/** No word begins inside a day or time: 晚会 in "今晚会下雨", 一起 in "周一起床", 后端 in "10分钟后端菜". */
const notInsideTime = '(?<![a-z]|[今明每傍](?=[晚早])|[\\d周期](?=[一日])|[钟时天周月年](?=后))'
const listedWords = new RegExp(`${notInsideTime}(?:${ordinaryWords.replaceAll(', ', '|')})(?![a-z])`, 'gi')

export function hideOrdinaryWords(text: string): string {
  const line = alwaysHidden.reduce((rest, pattern) => rest.replace(pattern, hide), text)
  return line.replace(listedWords, (word, index: number) => (isWord(word, line.slice(index)) ? hide(word) : word))
}

const segmenter = new Intl.Segmenter('zh', { granularity: 'word' })
const countWords = (text: string) => [...segmenter.segment(text)].length

/** 前台 is a word in "前台集合", but not in "前台风来了": the text then consists of fewer words. */
function isWord(word: string, text: string): boolean {
  const rest = text.slice(word.length, word.length + 6)
  return countWords(rest) < countWords(word.slice(1) + rest)
}

const units =
  '(?:[%％升斤克吨米元块万亿倍岁个只瓶盒箱次页章点版折人份层楼寸粒颗杯勺碗袋桶圈片](?![子装])|[天周集](?![气边会报合一二三四五六日])|公[斤里]|毫升|厘米|小时|分钟|(?:[ap]m|k?g|m?l|[ck]?m|lb|oz|tsp|tbsp|cup|mile|inch|hour|pound|of)s?\\b)'
/** "3.15 at 9am", "3.15 in the morning" */
const timeAfterDate =
  '(?:(?:at|by|from|before|after|around|in|the|this)\\s+)*(?:\\d{1,2}(?::\\d|\\s*[ap]\\.?m\\b)|(?:morning|afternoon|evening|tonight|noon)\\b)'
const number = '(?<![\\w.:/-])\\d{1,2}'
const quantities = new RegExp(
  [
    // "第5-6章", "chapter 3.2"
    '(?:[第#$€£¥￥]|版本?|\\b(?:chapter|ch|section|page|pp?\\.|step|problem|question|exercise|unit|size|episode|season|level|age|version|ver|v)s?)\\s*\\d+[./-]\\d+',
    // "数学题1-10", "at 9.15"
    '(?:题|单词)\\s*\\d+-\\d+|\\bat\\s+\\d+\\.\\d+',
    // "2.5升", "3/4 cup"
    `${number}[./-]\\d{1,2}(?=\\s*${units})`,
    // "2-3件衣服", "2-3 lemons"
    `${number}-(?:\\d(?=[件条位组道题双根支遍月])|\\d{1,2}(?=[号日]|\\s+[a-z]+s\\b))`,
    // "10.5 shoes" and "9-5 job", but not "on 3.15 dentist"
    `${number}(?<!\\b(?:on|by|due)\\s+\\d+)(?:\\.\\d{1,2}|-(?:\\d|1[0-2]))(?=\\s*(?!${timeAfterDate})\\p{Script=Latin})`,
  ].join('|'),
  'giu',
)

/** Hides "7-8" in "7-8杯". Only from the patterns for dates: "3-5pm" is a time. */
export const hideQuantities = (text: string) => text.replace(quantities, hide)
