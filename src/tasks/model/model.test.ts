/*
 * Checks the task model through its exported functions, with plain records and fixed days instead
 * of a server or the real clock. Small builders create tasks and dependencies holding just the
 * fields that a case needs. Tables of cases cover the date rules, where month ends, leap years,
 * lunar months and the end of the calendar matter most. Two cases also guard against deep
 * recursion and slow searches.
 */
import { describe, expect, it } from 'vitest'
import type { Task, TaskDependency } from '@/api/routes/tasks'
import { blockingPredecessors, suggestDependencySchedule, wouldCreateDependencyCycle } from './dependencies'
import { buildDueDatePatch, clampTaskInteger, isStartAfterDue, normalizeWeekdays, taskTimePart } from './fields'
import { applyUpdateResult } from './lists'
import { buildRepeatRule, nextRepeatDay, parseRepeatEndCount, readRepeatRuleDraft } from './repeat'
import { serializeRepeatRule } from './repeatRule'
import { buildTaskTree, compareTasksByDue, computeTaskProgress, flattenVisibleTaskTree, orderForTree } from './tree'

/**
 * The cast hides that the remaining fields are undefined at run time, so code under test may meet
 * tasks without a `parentId` or `sortOrder`.
 */
const task = (id: string, fields: Partial<Task> = {}) => ({ id, title: id, isCompleted: 0, ...fields }) as Task

describe('dates', () => {
  // A start at 10:00 is after a due time of 09:00 on the same day, but not after a due day without
  // a time. The due time with a space instead of "T" must be understood too.
  it.each([
    ['2024-05-06', '2024-05-06', null, false],
    ['2024-05-06T10:00', '2024-05-06', '2024-05-06 09:00', true],
    ['2024-05-06T10:00', '2024-05-06', null, false],
    ['2024-05-07', '2024-05-06', null, true],
  ])('a start of %s against %s, %s', (start, dueDate, dueAt, isAfter) => {
    expect(isStartAfterDue(start, dueDate, dueAt)).toBe(isAfter)
  })

  it('keeps the time when the date changes, and ends the repetition when it is cleared', () => {
    const due = { dueAt: '2024-05-06T18:00', repeatRule: 'weekly' } as const
    // `toEqual` also rejects additional fields with a value, so this shows that moving the day
    // leaves `repeatRule` out of the patch.
    expect(buildDueDatePatch(due, '2024-05-09')).toEqual({ dueDate: '2024-05-09', dueAt: '2024-05-09T18:00' })
    expect(buildDueDatePatch(due, '')).toMatchObject({ dueDate: null, dueAt: null, repeatRule: 'none' })
    expect(taskTimePart('2024-05-06 09:30:00')).toBe('09:30')
  })

  it('clamps numbers to their limits', () => {
    // "x" is no number and gives the fallback 7, not one of the limits; 12.9 ends up as 12 and -3
    // as 1.
    expect([
      clampTaskInteger(12.9, 1, 12, 1),
      clampTaskInteger('x', 1, 12, 7),
      clampTaskInteger(-3, 1, 999, 1),
    ]).toEqual([12, 7, 1])
    // The text "1" counts as a number and merges with the 1 after it. 7 and 2.5 are dropped, as
    // weekdays are whole numbers from 0 to 6, and the rest is sorted.
    expect(normalizeWeekdays([3, '1', 1, 7, 2.5])).toEqual([1, 3])
  })
})

describe('the tree', () => {
  it('keeps a changed subtask below a new parent that is still listed by its local id', () => {
    // No listed task has the id "server", so taking over that `parentId` would turn the child into
    // a root. The other fields of the answer still apply.
    const listed = [task('local', { parentId: null }), task('child', { parentId: 'local' })]
    const answer = { task: task('child', { title: 'New', parentId: 'server' }), generatedTask: null }
    expect(applyUpdateResult(listed, answer)[1]).toMatchObject({ title: 'New', parentId: 'local' })
  })

  it('lists every task once, even with missing or circular parents', () => {
    // "a" and "b" are each other's parent, and "self" is a cycle of one. "below" merely points
    // into a cycle without being part of it, so it stays a child of "a".
    const tasks = [
      task('a', { parentId: 'b' }),
      task('b', { parentId: 'a' }),
      task('self', { parentId: 'self' }),
      task('below', { parentId: 'a' }),
      task('orphan', { parentId: 'gone' }),
    ]
    const roots = buildTaskTree(tasks)
    expect(roots.map(({ id }) => id)).toEqual(['a', 'b', 'self', 'orphan'])
    // The digit is the depth. Just "a" is expanded, so its child follows it directly, before the
    // next root.
    expect(flattenVisibleTaskTree(roots, new Set(['a'])).map(({ node, depth }) => `${node.id}${depth}`)).toEqual([
      'a0',
      'below1',
      'b0',
      'self0',
      'orphan0',
    ])
  })

  it('computes progress from the leaves up', () => {
    // "inner" is the mean of 100 and 0, so 50; the root is the mean of 100 and 50, so 75. The
    // number of completed children ignores grandchildren: "x" isn't counted.
    const [root] = buildTaskTree([
      task('root'),
      task('done', { parentId: 'root', isCompleted: 1 }),
      task('inner', { parentId: 'root' }),
      task('x', { parentId: 'inner', isCompleted: 1 }),
      task('y', { parentId: 'inner' }),
    ])
    expect(root && computeTaskProgress(root)).toEqual({ progress: 75, completedChildren: 1, totalChildren: 2 })
  })

  it('supports deeply nested subtasks', () => {
    // Each task is the child of the one before it, which makes a chain of 30,000 levels. A
    // function calling itself once per level could overflow the call stack here.
    const deep = Array.from({ length: 30_000 }, (_, at) => task(`${at}`, { parentId: at === 0 ? null : `${at - 1}` }))
    const [root] = buildTaskTree(deep)
    expect(root && computeTaskProgress(root)).toMatchObject({ progress: 0, totalChildren: 1 })
    expect(flattenVisibleTaskTree(root ? [root] : [], new Set(deep.map(({ id }) => id)))).toHaveLength(30_000)
  })

  it('orders roots by their due time, and open ones before completed ones', () => {
    // "day" has no time and counts as due at 23:59:59, after "hour" at 09:00. "done" has the
    // earliest date but follows the open roots, and "child" comes last although it is open,
    // because subtasks are listed after all roots.
    const tasks = [
      task('none'),
      task('day', { dueDate: '2024-05-06' }),
      task('hour', { dueDate: '2024-05-06', dueAt: '2024-05-06T09:00' }),
      task('done', { dueDate: '2024-01-01', isCompleted: 1 }),
      task('child', { parentId: 'day' }),
    ]
    expect(orderForTree(tasks, compareTasksByDue).map(({ id }) => id)).toEqual(['hour', 'day', 'none', 'done', 'child'])
  })
})

describe('dependencies', () => {
  const edge = (predecessorTaskId: string, successorTaskId: string) =>
    ({ predecessorTaskId, successorTaskId }) as TaskDependency

  it('rejects circular dependencies', () => {
    // The arguments are the predecessor, then the successor. With a before b before c, putting c
    // before a closes a circle, while a before c is just a shortcut. A task can't precede itself
    // either, even without other edges.
    const edges = [edge('a', 'b'), edge('b', 'c')]
    expect(wouldCreateDependencyCycle(edges, 'c', 'a')).toBe(true)
    expect(wouldCreateDependencyCycle(edges, 'a', 'c')).toBe(false)
    expect(wouldCreateDependencyCycle([], 'a', 'a')).toBe(true)
  })

  // The predecessor is due on 2024-05-10. In the first case the start moves to the day after it,
  // and the due day moves along to keep the three days between them. Without a start, a due day
  // that is late enough needs no change; one that is too early becomes both start and due day. A
  // task without dates gets no suggestion.
  it.each([
    [
      { startDate: '2024-05-09', dueDate: '2024-05-12' },
      '2024-05-08',
      { startDay: '2024-05-11', dueDay: '2024-05-14' },
    ],
    [{ dueDate: '2024-05-20' }, '2024-05-08', null],
    // The predecessor is overdue, and ends today at the earliest.
    [{ dueDate: '2024-05-20' }, '2024-05-11', null],
    [{ dueDate: '2024-05-20' }, '2024-05-20', { startDay: '2024-05-21', dueDay: '2024-05-21' }],
    [
      { startDate: '2024-05-12', dueDate: '2024-05-14' },
      '2024-06-01',
      { startDay: '2024-06-02', dueDay: '2024-06-04' },
    ],
    [{ startDate: '2024-05-09' }, '2024-05-08', { startDay: '2024-05-11', dueDay: null }],
    [{}, '2024-05-20', null],
  ])('%o on %s is moved after its predecessor: %o', (dates, today, suggestion) => {
    const tasks = [task('before', { dueDate: '2024-05-10' }), task('after', dates)]
    // "unknown" isn't among the tasks, so its edge must not block anything.
    const edges = [edge('before', 'after'), edge('unknown', 'after')]
    expect(blockingPredecessors('after', edges, tasks).map(({ id }) => id)).toEqual(['before'])
    expect(suggestDependencySchedule('after', edges, tasks, today)).toEqual(suggestion)
  })
})

describe('repeating', () => {
  it('stores only what the frequency needs', () => {
    // Month 4 is May, as JavaScript counts months from 0. The missing day and month of the rule
    // come from this date, and the missing interval becomes 2.
    const draft = readRepeatRuleDraft({ frequency: 'week' }, new Date(2024, 4, 6))
    expect(draft).toMatchObject({ interval: 2, monthDay: 6, yearMonth: 5 })
    // The text is compared exactly, so the order of the keys matters. Interval 0 is raised to 1,
    // and the empty weekdays are left out.
    expect(serializeRepeatRule(buildRepeatRule(draft, { interval: 0 }))).toBe(
      '{"calendar":"gregorian","frequency":"week","interval":1}',
    )
    // The draft is weekly, but a lunar rule is stored as yearly. The 2 is the draft's interval.
    expect(serializeRepeatRule(buildRepeatRule(draft, { calendar: 'lunar', lunarMonth: 8, lunarDay: 15 }))).toBe(
      '{"calendar":"lunar","frequency":"year","interval":2,"lunarMonth":8,"lunarDay":15}',
    )
    // Broken JSON counts as an empty rule, which gives the defaults.
    expect(readRepeatRuleDraft('{"frequency"')).toMatchObject({ frequency: 'day', calendar: 'gregorian' })
    expect(['0', '1500', 'x', ' '].map(parseRepeatEndCount)).toEqual([1, 999, 1, null])
  })

  const custom = (rule: object) => ({ repeatRule: 'custom', repeatRuleJson: JSON.stringify(rule) }) as const
  // In the first case, 7 days have passed: two intervals of 3 lead to 7 May, before today, so the
  // third gives 10 May. With every second week on Monday and Friday, Monday 6 May leads to Friday
  // of the same week, but that Friday leads to Monday 20 May, skipping a week. Every five months
  // from 31 January, ten months give 30 November, before 1 December, so the result is 30 April.
  it.each([
    [{ repeatRule: 'daily', repeatInterval: 3 }, '2024-05-01', { today: '2024-05-08' }, '2024-05-10'],
    [{ repeatRule: 'daily' }, '2024-05-01', { today: '2024-04-01' }, '2024-05-02'],
    [{ repeatRule: 'monthly' }, '2024-01-31', {}, '2024-02-29'],
    [{ repeatRule: 'monthly' }, '2024-02-29', { seriesDay: '2024-01-31' }, '2024-03-31'],
    [{ repeatRule: 'monthly' }, '2024-01-31', { today: '2024-04-10' }, '2024-04-30'],
    [{ repeatRule: 'yearly' }, '2024-02-29', {}, '2025-02-28'],
    [{ repeatRule: 'yearly' }, '2027-02-28', { seriesDay: '2024-02-29' }, '2028-02-29'],
    [custom({ frequency: 'week', interval: 1 }), '2024-05-08', {}, '2024-05-15'],
    [custom({ frequency: 'week', interval: 2, weekdays: [1, 5] }), '2024-05-06', {}, '2024-05-10'],
    [custom({ frequency: 'week', interval: 2, weekdays: [1, 5] }), '2024-05-10', {}, '2024-05-20'],
    [custom({ frequency: 'month', interval: 1, monthDay: 31 }), '2024-02-29', {}, '2024-03-31'],
    [custom({ frequency: 'year', interval: 1, yearMonth: 3, yearDay: 8 }), '2024-03-08', {}, '2025-03-08'],
    // The mid-autumn festival, and a 30th in a month of 29 days.
    [custom({ calendar: 'lunar', interval: 1, lunarMonth: 8, lunarDay: 15 }), '2024-09-17', {}, '2025-10-06'],
    [custom({ calendar: 'lunar', interval: 1, lunarMonth: 12, lunarDay: 30 }), '2024-02-09', {}, '2025-01-28'],
    // New moons close to midnight: the new year falls on a Saturday and on a Sunday.
    [custom({ calendar: 'lunar', interval: 1, lunarMonth: 1, lunarDay: 1 }), '2026-02-17', {}, '2027-02-06'],
    [custom({ calendar: 'lunar', interval: 1, lunarMonth: 1, lunarDay: 1 }), '2029-02-13', {}, '2030-02-03'],
    // After the last year of the published calendar.
    [custom({ calendar: 'lunar', interval: 1, lunarMonth: 1, lunarDay: 1 }), '2100-02-09', {}, '2101-01-29'],
    // 2023 had a leap second month, which is ignored.
    [custom({ calendar: 'lunar', interval: 1, lunarMonth: 2, lunarDay: 10 }), '2022-03-12', {}, '2023-03-01'],
    [custom({ frequency: 'week', interval: 3, weekdays: [1, 5] }), '2024-05-06', { today: '2024-05-18' }, '2024-05-27'],
    [{ repeatRule: 'monthly', repeatInterval: 5 }, '2024-01-31', { today: '2024-12-01' }, '2025-04-30'],
  ])('%o after %s, %o: %s', (rule, due, options, next) => {
    // The defaults come first, so that a case can replace them.
    expect(nextRepeatDay({ repeatInterval: 1, repeatRuleJson: null, ...rule } as Task, due, options)).toBe(next)
  })

  it.each([
    { repeatRule: 'daily' },
    { repeatRule: 'weekly' },
    { repeatRule: 'monthly' },
    { repeatRule: 'yearly' },
    custom({ frequency: 'week', interval: 999, weekdays: [0, 3] }),
    custom({ calendar: 'lunar', interval: 999, lunarMonth: 12, lunarDay: 30 }),
    custom({ calendar: 'lunar', interval: 1, lunarMonth: 12, lunarDay: 30 }),
  ])('%o ends with the supported calendar, and is fast for tasks long overdue', (rule) => {
    const task = { repeatInterval: 1, repeatRuleJson: null, ...rule } as Task
    const started = process.cpuUsage()
    for (const due of ['9999-12-31', '9999-12-30']) expect(nextRepeatDay(task, due)).toBeNull()
    // The search must jump close to today instead of stepping through the centuries. An interval
    // of 999 years may overshoot by far, so the pattern accepts the years 2000 to 3999.
    expect(nextRepeatDay(task, '1000-01-01', { today: '2024-05-06' })).toMatch(/^[23]\d{3}-/)
    expect(nextRepeatDay(task, '0024-05-06', { today: '2024-05-06' })).toMatch(/^[23]\d{3}-/)
    // `cpuUsage` counts microseconds, so the limit is 500 milliseconds of computing time for the
    // four calls, whatever else the machine is doing.
    expect(process.cpuUsage(started).user / 1000).toBeLessThan(500)
  })

  it('returns null if the next occurrence is outside the supported calendar range', () => {
    const next = (repeatRule: string, due: string, seriesDay = due) =>
      nextRepeatDay({ repeatRule, repeatInterval: 1, repeatRuleJson: null } as Task, due, { seriesDay })
    expect(next('yearly', '9999-01-01')).toBeNull()
    // 28 February 9999 stands in for the 29th. It is the due day itself, and the next one would be
    // in the year 10000.
    expect(next('yearly', '9999-02-28', '9996-02-29')).toBeNull()
    // The series began on a 31st, so the next day would be 9999-12-31. That last day also stands
    // for clamped dates, and therefore gives null.
    expect(next('monthly', '9999-11-30', '9999-10-31')).toBeNull()
    expect(next('monthly', '9999-10-31')).toBe('9999-11-30')
  })
})
