/*
 * Runs whole lines through `parseQuickCapture` and compares each outcome with one packed string:
 * title, due, reminders and repeat rule. `parse` does the packing against the fixed `now`, so a
 * slip in one part fails the row even if the others are right. `nothing` and `alone` build the
 * expectation for text that must come back untouched. The tables share no changing state, so rows
 * can be added or moved freely. The last test instead checks the recognized ranges and the CPU
 * time for long, repetitive input.
 */
import { expect, it } from 'vitest'
import { parseQuickCapture, splitRecognizedSegments } from '.'

/** A Wednesday, 10:30. */
const now = new Date(2025, 5, 11, 10, 30)

/** title | due | reminders | rule */
function parse(text: string): string {
  // `now` is passed in, not read from the clock, so relative days give the same result whenever
  // the tests run. Its 5 means June, because `Date` counts months from zero.
  const { cleanTitle, taskPatch, reminderOffsets } = parseQuickCapture(text, now)
  const { dueAt, dueDate, repeatRule, repeatInterval, repeatRuleJson } = taskPatch
  // A due time wins over a plain due date, so "T15:00" in a row shows that a time was found, and a
  // bare date that only a day was. "-" means neither.
  const due = dueAt ?? dueDate ?? '-'
  // The JSON is compared as text, so the order of its keys and weekdays matters:
  // `{"frequency":"week","interval":1,"weekdays":[0,6]}` must match exactly.
  const rule = repeatRule ? `${repeatRule} ${repeatInterval}${repeatRuleJson ? ` ${repeatRuleJson}` : ''}` : ''
  // Empty columns still get their separators, so a row without reminders and rule ends in " |  | "
  // with its trailing space, and one without a title starts with a space. Offsets are minutes
  // before the due time: "0 1440" is one reminder on time and one a day ahead.
  return [cleanTitle, due, reminderOffsets.join(' '), rule].join(' | ')
}

const nothing = (text: string) => `${text} | - |  | `

// Basic forms and limits, with `now` at 10:30. A time equal to `now` is still today, while 10:29
// moves to tomorrow, and "周三 9点" moves a whole week, from the 11th to the 18th. "2月29日" waits for
// the next leap year, 2028. Intervals are clamped: 0 becomes 1, and 1000 becomes 999. "提前提醒我"
// without an amount means 5 minutes.
it.each([
  ['明天下午3点开会', '开会 | 2025-06-12T15:00 |  | '],
  ['下午茶', nothing('下午茶')],
  ['明天的会', nothing('明天的会')],
  ['今天天气', nothing('今天天气')],
  ['meet at 9 a.m.', 'meet | 2025-06-12T09:00 |  | '],
  ['3:00 pm call', 'call | 2025-06-11T15:00 |  | '],
  ['10:30 standup', 'standup | 2025-06-11T10:30 |  | '],
  ['10:29 standup', 'standup | 2025-06-12T10:29 |  | '],
  ['10:30-11:30 sync', '10:30-11:30 sync | 2025-06-11T10:30 |  | '],
  ['12am', ' | 2025-06-12T00:00 |  | '],
  ['12 pm lunch', 'lunch | 2025-06-11T12:00 |  | '],
  ['13pm', nothing('13pm')],
  ['晚上12点', ' | 2025-06-12T00:00 |  | '],
  ['中午1点', ' | 2025-06-11T13:00 |  | '],
  ['明天晚上8点', ' | 2025-06-12T20:00 |  | '],
  ['in the morning', ' | 2025-06-12T09:00 |  | '],
  ['周三 9点', ' | 2025-06-18T09:00 |  | '],
  ['下周五 交报告', '交报告 | 2025-06-20 |  | '],
  ['下下周一9点 体检 提前1天提醒', '体检 | 2025-06-23T09:00 | 0 1440 | '],
  ['问一下周五 9点 提前5分钟提醒大家', '问一下 提醒大家 | 2025-06-13T09:00 | 0 5 | '],
  ['next wed', ' | 2025-06-18 |  | '],
  ['next friday', ' | 2025-06-13 |  | '],
  ['wed 9am', ' | 2025-06-18T09:00 |  | '],
  ['2月29日', ' | 2028-02-29 |  | '],
  ['march 5, 2024', ' | 2024-03-05 |  | '],
  ['march 5,2024', ' | 2024-03-05 |  | '],
  ['ver2.5 release', nothing('ver2.5 release')],
  ['3/4/2025 x', nothing('3/4/2025 x')],
  ['see [3.15](https://a.b/3/4) 明天', 'see [3.15](https://a.b/3/4) | 2025-06-12 |  | '],
  ['买牛奶，鸡蛋', nothing('买牛奶，鸡蛋')],
  ['每周一 9:00 例会', '例会 | 2025-06-16T09:00 |  | weekly 1'],
  ['每天 8:00 提前10分钟', ' | 2025-06-12T08:00 | 0 10 | daily 1'],
  ['每周末重复 打扫', '打扫 | 2025-06-14 |  | custom 1 {"frequency":"week","interval":1,"weekdays":[0,6]}'],
  ['每周末 打扫', nothing('每周末 打扫')],
  ['每月 交房租', nothing('每月 交房租')],
  ['每周三次', nothing('每周三次')],
  ['每周3次', '3次 | 2025-06-16 |  | weekly 1'],
  [
    'every weekday standup',
    'standup | 2025-06-11 |  | custom 1 {"frequency":"week","interval":1,"weekdays":[1,2,3,4,5]}',
  ],
  ['每月最后一天 交报告', '交报告 | 2025-06-30 |  | custom 1 {"frequency":"month","interval":1,"monthDay":31}'],
  ['每3天 浇水', '浇水 | 2025-06-11 |  | daily 3'],
  ['every 0 days', ' | 2025-06-11 |  | daily 1'],
  ['每1000天', ' | 2025-06-11 |  | daily 999'],
  ['每月15日9点', ' | 2025-06-15T09:00 |  | monthly 1'],
  ['每年3月15日', ' | 2026-03-15 |  | yearly 1'],
  ['2小时后 回电话', '回电话 | 2025-06-11T12:30 | 0 | '],
  ['2小时30分钟后 回电话 提醒我', '回电话 | 2025-06-11T13:00 | 0 | '],
  ['2小时后 明天', '2小时后 | 2025-06-12 |  | '],
  ['99999999年后', nothing('99999999年后')],
  ['明天9点 提前30分钟提醒我 开会', '开会 | 2025-06-12T09:00 | 0 30 | '],
  ['提前提醒我 明天10点开会', '开会 | 2025-06-12T10:00 | 0 5 | '],
  ['提醒我 开会', nothing('提醒我 开会')],
  ['remind me to call mom tomorrow 9am', 'call mom | 2025-06-12T09:00 | 0 | '],
  ['tomorrow 9am remind me 30 minutes before', ' | 2025-06-12T09:00 | 0 30 | '],
])('%s', (text, result) => {
  // `%s` puts the input line into the test's name, so a failing row can be found by its text.
  expect(parse(text)).toBe(result)
})

/**
 * The declared tuple type matters: without it the pair would be inferred as `string[]`, with no
 * fixed length.
 */
const alone = (text: string): [string, string] => [text, nothing(text)]

/** Realistic input. */
it.each([
  ['今晚8点和老王吃饭', '和老王吃饭 | 2025-06-11T20:00 |  | '],
  ['明晚8点 看电影', '看电影 | 2025-06-12T20:00 |  | '],
  ['每晚10点吃药', '吃药 | 2025-06-11T22:00 |  | daily 1'],
  ['大后天 交房租', '交房租 | 2025-06-14 |  | '],
  ['下午三点开会', '开会 | 2025-06-11T15:00 |  | '],
  ['3点开会', '开会 | 2025-06-12T03:00 |  | '],
  ['每天早上6点 起床', '起床 | 2025-06-12T06:00 |  | daily 1'],
  ['下午2点15分接机', '接机 | 2025-06-11T14:15 |  | '],
  ['周五前交报告', '交报告 | 2025-06-13 |  | '],
  ['明天8点前台集合', '前台集合 | 2025-06-12T08:00 |  | '],
  ['3月5号 体检', '体检 | 2026-03-05 |  | '],
  ['2026年3月5日 婚礼', '婚礼 | 2026-03-05 |  | '],
  ['明年8月5日 续签', '续签 | 2026-08-05 |  | '],
  ['每周二和周四 瑜伽', '瑜伽 | 2025-06-12 |  | custom 1 {"frequency":"week","interval":1,"weekdays":[2,4]}'],
  ['下午3点到5点 培训', '下午3点到5点 培训 | 2025-06-11T15:00 |  | '],
  ['明天，买牛奶，鸡蛋。', '买牛奶，鸡蛋。 | 2025-06-12 |  | '],
  ['下周一提交周报', '提交周报 | 2025-06-16 |  | '],
  ['每周四倒垃圾', '倒垃圾 | 2025-06-12 |  | weekly 1'],
  ['明天交作业', '交作业 | 2025-06-12 |  | '],
  ['明天下午开会', '开会 | 2025-06-12T13:00 |  | '],
  ['今晚和老王吃饭', '和老王吃饭 | 2025-06-11T20:00 |  | '],
  ['每晚吃药', '吃药 | 2025-06-11T20:00 |  | daily 1'],
  ['每月15号还信用卡', '还信用卡 | 2025-06-15 |  | monthly 1'],
  ['每年3月5日交税', '交税 | 2026-03-05 |  | yearly 1'],
  ['每年3月5日妈妈生日', '妈妈生日 | 2026-03-05 |  | yearly 1'],
  ['每月1号和15号发工资', '每月1号和15号发工资 | 2025-07-01 |  | monthly 1'],
  ['周五下班前交报告', '下班前交报告 | 2025-06-13 |  | '],
  ['后天记得买票', '记得买票 | 2025-06-13 |  | '],
  ['周六体检', '体检 | 2025-06-14 |  | '],
  alone('今天的总结'),
  alone('每周三次跑步'),
  alone('看完明天去哪里'),
  alone('买3.5升牛奶'),
  alone('看完第5-6章'),
  alone('写3点改进建议'),
  ['订8点的高铁票', '订8点的高铁票 | 2025-06-12T08:00 |  | '],
  alone('坐5号线去机场'),
  ['整理每天的数据', '整理每天的数据 | 2025-06-11 |  | daily 1'],
  alone('整理上周三 会议纪要'),
  ['周三或周四 聚餐', '周三或周四 聚餐 | 2025-06-11 |  | '],
  ['10月1日-10月7日 休假', '10月1日-10月7日 休假 | 2025-10-01 |  | '],
  ['明天 准备下周会议', '准备下周会议 | 2025-06-12 |  | '],
  ['今晚上课', '上课 | 2025-06-11T20:00 |  | '],
  ['3.15体检', '体检 | 2026-03-15 |  | '],
  ['明天3-5点开会', '3-5点开会 | 2025-06-12T05:00 |  | '],
  alone('15号上午10点'),
  alone('下周 9点 开会'),
  alone('2月30日 9点'),
  ['9点坐5号线去机场', '坐5号线去机场 | 2025-06-12T09:00 |  | '],
  ['every thursday yoga', 'yoga | 2025-06-12 |  | weekly 1'],
  ['call at 17:30', 'call | 2025-06-11T17:30 |  | '],
  ['send report by friday', 'send report | 2025-06-13 |  | '],
  ['Friday 3pm: demo', 'demo | 2025-06-13T15:00 |  | '],
  ['tomorrow evening at 7:30 dinner with Ann', 'dinner with Ann | 2025-06-12T19:30 |  | '],
  ['tomorrow 5:00 airport', 'airport | 2025-06-12T05:00 |  | '],
  ['dentist on 3/15', 'dentist | 2026-03-15 |  | '],
  ['2026-03-05 renew passport', 'renew passport | 2026-03-05 |  | '],
  ['water plants daily', 'water plants | 2025-06-11 |  | daily 1'],
  ['vitamins every morning', 'vitamins | 2025-06-12T09:00 |  | daily 1'],
  ['dinner tonight at 7', 'dinner | 2025-06-11T19:00 |  | '],
  ['dentist tomorrow morning at 10', 'dentist | 2025-06-12T10:00 |  | '],
  ['party friday night at 9', 'party | 2025-06-13T21:00 |  | '],
  ['party at 9 tomorrow evening', 'party | 2025-06-12T21:00 |  | '],
  ['flight on 2026-03-05 at 6:45am', 'flight | 2026-03-05T06:45 |  | '],
  alone('meet at 8 Main Street'),
  alone('install version 2.1'),
  alone('3/5 cup of sugar'),
  alone('buy sun cream'),
  alone('sit in the sun'),
  alone('buy 2-3 lemons'),
  alone('on the 28th 7pm'),
  alone('next week 9am'),
  ['9am pack for the weekend trip', 'pack for the weekend trip | 2025-06-12T09:00 |  | '],
  alone('last friday 9am'),
  ["prepare next week's plan 9am", "prepare next week's plan | 2025-06-12T09:00 |  | "],
  ["read today's paper", "read today's paper | 2025-06-11 |  | "],
  ['monday or tuesday lunch', 'monday or tuesday lunch | 2025-06-16 |  | '],
  ['book a table for saturday', 'book a table | 2025-06-14 |  | '],
  ['tomorrow buy tickets for Sunday', 'buy tickets for Sunday | 2025-06-12 |  | '],
  ['meeting from 3 to 5pm', 'meeting from 3 to 5pm | 2025-06-11T17:00 |  | '],
  ['file this today ![a](b)', 'file this ![a](b) | 2025-06-11 |  | '],
  ['tomorrow 3pm to 5pm workshop', '3pm to 5pm workshop | 2025-06-12T15:00 |  | '],
  ['Buy milk tomorrow.', 'Buy milk. | 2025-06-12 |  | '],
  ['lunch wed', 'lunch | 2025-06-11 |  | '],
  ['6/5 dentist', 'dentist | 2026-06-05 |  | '],
  ['daily standup', 'standup | 2025-06-11 |  | daily 1'],
  ['write weekly report', 'write report | 2025-06-16 |  | weekly 1'],
])('%s', (text, result) => {
  // A bare hour is read on the 24-hour clock, so "3点开会" is 03:00 tomorrow, but "下午三点" is 15:00
  // today. A part of the day without an hour has a default: 9:00 for morning, 13:00 for 下午, 20:00
  // for tonight. Recognized text may also stay in the title while still setting the due value, as
  // in "订8点的高铁票", where cutting it would leave a broken phrase.
  expect(parse(text)).toBe(result)
})

/** Numbers, ranges and weekdays that look like another day. */
it.each([
  alone('Give Mia 2.5 mg syrup'),
  alone('Pay 4.5 euros to Tom'),
  alone('10.5 shoes'),
  alone('3.15 dentist'),
  ['Give Mia 2.5mg syrup at 8pm', 'Give Mia 2.5mg syrup | 2025-06-11T20:00 |  | '],
  ['Dentist 3.15 at 9am', 'Dentist | 2026-03-15T09:00 |  | '],
  ['Report due 3.15 tonight', 'Report | 2026-03-15T20:00 |  | '],
  ['Turn in essay by 3.15 please', 'Turn in essay please | 2026-03-15 |  | '],
  ['3.15 体检', '体检 | 2026-03-15 |  | '],

  ['1.5小时后 关火', '关火 | 2025-06-11T12:00 | 0 | '],
  ['1.5小时30分钟后 关火', '关火 | 2025-06-11T12:30 | 0 | '],
  alone('2.5天后 复查'),
  ['tomorrow 9am flight remind me 1.5 hours before', 'flight | 2025-06-12T09:00 | 0 90 | '],
  ['明天9点 提前1.5小时提醒我 开会', '开会 | 2025-06-12T09:00 | 0 90 | '],
  alone('Dinner 7.10pm'),
  alone('Version 2.5 may break login'),

  alone('summer camp aug 3-7'),
  alone('vacation july 10-20 9am'),
  alone('festival fri aug 13-15'),
  alone('周六 8月3-7日 夏令营'),

  ['friday jun 20 dentist', 'dentist | 2025-06-20 |  | '],
  ['Swimming on Sat, 21 June at 9am', 'Swimming | 2025-06-21T09:00 |  | '],
  ['jun 20 friday dentist', 'dentist | 2025-06-20 |  | '],
  ['fri 6/20 dentist', 'dentist | 2025-06-20 |  | '],
  ['周五 6月20日 家长会', '家长会 | 2025-06-20 |  | '],
  ['6月20日（周五）上午9点 家长会', '家长会 | 2025-06-20T09:00 |  | '],
  ['周五（6月20日）家长会', '家长会 | 2025-06-20 |  | '],
  ["jun 20 monday's report", "monday's report | 2025-06-20 |  | "],
  ['Dinner (Jan 8, Fri) at 8pm', 'Dinner | 2026-01-08T20:00 |  | '],
  ['Dinner (Jan 8) at 8pm', 'Dinner | 2026-01-08T20:00 |  | '],
  ['Party on Jan 8, Friday! 8pm', 'Party! | 2026-01-08T20:00 |  | '],
  ['Ferry Jan 8 Fri–Sun 9am', 'Ferry Fri–Sun | 2026-01-08T09:00 |  | '],
  ['Jan 9 SAT exam', 'SAT exam | 2026-01-09 |  | '],
  ['Jan 9 Sat at 9am exam', 'exam | 2026-01-09T09:00 |  | '],
  ['Buy on 3/5 sun glasses', 'Buy sun glasses | 2026-03-05 |  | '],

  ['3天后下午3点 复诊', '复诊 | 2025-06-14T15:00 |  | '],
  alone('两周后下午3点拆线'),
  alone('in 3 days 9am'),
  alone('Check the roof in three weeks at 9am'),
  ['9点 准备两周后的会议', '准备两周后的会议 | 2025-06-12T09:00 |  | '],
])('%s', (text, result) => {
  // When a date and a weekday stand together, the date decides: "周五 6月20日" is the 20th, not the
  // coming Friday, the 13th, and "Jan 8, Fri" stays January 8 although that is a Thursday in 2026.
  // Ranges of days such as "july 10-20 9am" set nothing, not even the time. Fractions count in
  // minutes: 10:30 plus 1.5 hours is 12:00, and "1.5 hours before" is 90.
  expect(parse(text)).toBe(result)
})

/** Ordinary lines that resemble those above. */
it.each([
  alone('Buy 2.5 kg apples'),
  alone('Ask for $3.50 back'),
  alone('Read pages 10-20'),
  alone('conference jan 16-20'),
  alone('Water the garden in 3 days'),
  alone('两周后 拆线'),
  ['Run 5 km saturday morning', 'Run 5 km | 2025-06-14T09:00 |  | '],
  ['Dentist 3.15', 'Dentist | 2026-03-15 |  | '],
  ['Trip 7/4 at 8am', 'Trip | 2025-07-04T08:00 |  | '],
  ['5-1 放假', '放假 | 2026-05-01 |  | '],
  ['dinner friday 7.30', 'dinner 7.30 | 2025-06-13 |  | '],
  ['Friday 3-5pm workshop', '3-5pm workshop | 2025-06-13T17:00 |  | '],
  ['周五 9.30 开会', '9.30 开会 | 2025-06-13 |  | '],
  ['周五3-5点开会', '3-5点开会 | 2025-06-13T05:00 |  | '],
  ['Haircut this saturday at 10am', 'Haircut | 2025-06-14T10:00 |  | '],
  ['Renew passport march 5, 2027', 'Renew passport | 2027-03-05 |  | '],
  ['flight tomorrow 6am 2 hours before', 'flight | 2025-06-12T06:00 | 0 120 | '],
  ['3天后 复诊', '复诊 | 2025-06-14T10:30 | 0 | '],
  ['关火 10分钟后', '关火 | 2025-06-11T10:40 | 0 | '],
  ['1月8日上午9点 家长会', '家长会 | 2026-01-08T09:00 |  | '],
])('%s', (text, result) => {
  // Small differences in wording decide here: "Dentist 3.15" is a date, but "3.15 dentist" in the
  // table above is not. "3天后" keeps the current clock time, giving 10:30 on the 14th, and adds a
  // reminder at that moment. In "Friday 3-5pm" the due time is 17:00, from the number that carries
  // the "pm", and the range stays in the title.
  expect(parse(text)).toBe(result)
})

/** Titles keep whole words, and days and times are right or missing. */
it.each([
  ['明天9点前往机场', '前往机场 | 2025-06-12T09:00 |  | '],
  ['9点后端评审', '后端评审 | 2025-06-12T09:00 |  | '],
  ['下午3点整理房间', '整理房间 | 2025-06-11T15:00 |  | '],
  ['明天9点30分享会', '分享会 | 2025-06-12T09:30 |  | '],
  ['9点钟点工打扫', '钟点工打扫 | 2025-06-12T09:00 |  | '],
  ['今晚上线发布', '上线发布 | 2025-06-11T20:00 |  | '],
  ['周五前提交报告', '提交报告 | 2025-06-13 |  | '],
  ['明天中午前交稿', '交稿 | 2025-06-12T12:00 |  | '],
  ['今天内回复', '回复 | 2025-06-11 |  | '],
  ['明天9点提醒我妈吃药', '提醒我妈吃药 | 2025-06-12T09:00 | 0 | '],
  ['remind me at 5pm to leave', 'leave | 2025-06-11T17:00 | 0 | '],

  // A day or time stays in the title when the words around it need it.
  ['会议改到周五', '会议改到周五 | 2025-06-13 |  | '],
  ['准备明天上午的会议', '准备明天上午的会议 | 2025-06-12 |  | '],
  ['周一三五晚上健身', '周一三五健身 | 2025-06-16T20:00 |  | '],
  ['take the 9:42 train', 'take the 9:42 train | 2025-06-12T09:42 |  | '],
  ['move dentist to friday', 'move dentist to friday | 2025-06-13 |  | '],
  ['gym mon wed 7am', 'gym mon wed | 2025-06-16T07:00 |  | '],
  ['school run mon-fri 8:30', 'school run mon-fri | 2025-06-16T08:30 |  | '],

  ['周五晚7点聚餐', '聚餐 | 2025-06-13T19:00 |  | '],
  ['周六晚看电影', '看电影 | 2025-06-14T20:00 |  | '],
  ['周一早8点开会', '开会 | 2025-06-16T08:00 |  | '],
  ['最晚8点到公司', '最晚到公司 | 2025-06-12T08:00 |  | '],
  ['明天早一点起床', '早一点起床 | 2025-06-12 |  | '],
  ['今晚2点看球', '看球 | 2025-06-12T02:00 |  | '],
  ['2点取蛋糕 今晚聚餐', '取蛋糕 聚餐 | 2025-06-11T14:00 |  | '],
  ['下午三点十五开会', '开会 | 2025-06-11T15:15 |  | '],
  ['下午三点零五分开会', '开会 | 2025-06-11T15:05 |  | '],
  ['下午三点十个人开会', '十个人开会 | 2025-06-11T15:00 |  | '],
  ['party sat night', 'party | 2025-06-14T20:00 |  | '],
  ['call 3:00-4:00pm', 'call 3:00-4:00pm | 2025-06-11T15:00 |  | '],
  ['call 11:30-1pm', 'call 11:30-1pm | 2025-06-11T11:30 |  | '],

  ['周五27号下午3点面试', '面试 | 2025-06-27T15:00 |  | '],
  ['面试27号（周五）下午3点', '面试 | 2025-06-27T15:00 |  | '],
  ['周五5号电池要买', '5号电池要买 | 2025-06-13 |  | '],
  ['dentist on friday the 27th 3pm', 'dentist | 2025-06-27T15:00 |  | '],
  ['dentist on the 26th of june at 3pm', 'dentist | 2025-06-26T15:00 |  | '],
  ['table for 4 june 20 at 7pm', 'table for 4 | 2025-06-20T19:00 |  | '],
  ['dinner 19:30 nov 26', 'dinner | 2025-11-26T19:30 |  | '],
  ['pay rent july 1 1500', 'pay rent 1500 | 2025-07-01 |  | '],
  ['dentist tommorow at 3pm', 'dentist | 2025-06-12T15:00 |  | '],
  ['work 9-5 tomorrow', 'work 9-5 | 2025-06-12 |  | '],
  ['明日下午3点签约', '签约 | 2025-06-12T15:00 |  | '],
  ['3 月 5 日 9 点 30 分体检', '体检 | 2026-03-05T09:30 |  | '],
  ['周五9点20号楼集合', '20号楼集合 | 2025-06-13T09:00 |  | '],
  ['开会 下午2点 12月1日', '开会 | 2025-12-01T14:00 |  | '],
  alone('十五号下午三点开会'),
  alone('礼拜五下午3点开会'),
  alone('6月20 下午3点面试'),
  alone('dentist 3/4/2027 at 3pm'),
  alone('dentist 28/11 at 3pm'),
  alone('dentist 4.3.2027 15:00'),
  alone('周五26号下午3点面试'),
  alone('面试26号（周五）下午3点'),
  alone('dentist friday 26th 3pm'),
  alone('dentist friday next week at 3pm'),
  alone('holiday 1-14 aug'),
  ['call the 24/7 helpline at 3pm', 'call the 24/7 helpline | 2025-06-11T15:00 |  | '],

  ['明天9点开会 提前半小时提醒我', '开会 | 2025-06-12T09:00 | 0 30 | '],
  ['明早9点飞机 提前两小时到机场', '飞机 提前两小时到机场 | 2025-06-12T09:00 |  | '],
  [
    '每周一到周五9点站会',
    '站会 | 2025-06-12T09:00 |  | custom 1 {"frequency":"week","interval":1,"weekdays":[1,2,3,4,5]}',
  ],
  ['每周五一起吃饭', '一起吃饭 | 2025-06-13 |  | weekly 1'],
  ['gym every mon wed', 'gym | 2025-06-11 |  | custom 1 {"frequency":"week","interval":1,"weekdays":[1,3]}'],
])('%s', (text, result) => {
  // A weekday and a bare day of the month must agree: June 27 is a Friday, so "周五27号" is accepted,
  // while "周五26号" leaves the whole line alone. "今晚2点" falls after midnight, hence on the 12th. In
  // a range, the start takes over "pm" only if it then still comes before the end: "3:00-4:00pm"
  // starts at 15:00, but "11:30-1pm" at 11:30.
  expect(parse(text)).toBe(result)
})

it('returns the recognized ranges, and parses unusual input quickly', () => {
  const text = '和设计组 明天下午3点'
  // The ranges are offsets into the text that was parsed, so the same string has to be split. Here
  // the recognized part covers 5 to 11, and the space before it stays with the plain part.
  const segments = splitRecognizedSegments(text, parseQuickCapture(text, now).recognizedRanges)
  expect(segments.map(({ text: part, recognized }) => [part, recognized])).toEqual([
    ['和设计组 ', false],
    ['明天下午3点', true],
  ])
  // CPU time rather than elapsed time, so waiting for other processes does not count against the
  // limit.
  const started = process.cpuUsage()
  // Each part tempts a pattern to begin a match at every repetition and then fail, such as a
  // bracket that is never closed. '![' alone gives 40,000 characters; rescanning the rest from
  // each of them would take about 800 million steps, so a pattern with quadratic cost shows up
  // here.
  for (const part of ['![', '1 ', '每 ', '[a](', ' ', 'at ', '1:', '1.1 a', 'fri ', '周五 1/', '周五（1/8'])
    parseQuickCapture(part.repeat(20_000), now)
  // Given the earlier reading, `cpuUsage` returns the difference, in microseconds. Divided by 1000
  // that is milliseconds, so all the inputs together may take 2 seconds.
  expect(process.cpuUsage(started).user / 1000).toBeLessThan(2000)
})
