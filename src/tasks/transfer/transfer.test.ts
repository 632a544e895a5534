/*
 * Checks the path of a task backup from raw input to imported tasks. Plain objects go through
 * validateTaskBackupV2 and CSV text through readTaskCsv, and the normalized tasks then feed the
 * summary, the import order and the picture search. Other groups cover picture URLs, the
 * comparison of archived pictures with those on the server, and the reading of ZIP bytes.
 * Expectations mostly use toMatchObject, which ignores properties that aren't listed but still
 * requires arrays of equal length.
 */
import { zipSync } from 'fflate'
import { describe, expect, it, vi } from 'vitest'
import type { Task } from '@/api/routes/tasks'
import { decodeText } from '@/lib/decodeText'
import { readZipEntries } from '@/lib/readZipEntries'
import { createImageComparer } from './archive'
import { readTaskCsv, taskBackupToCsv, tokenizeCsv } from './csv'
import { readTaskDate, summarizeTaskBackup, validateTaskBackupV2 } from './format'
import { orderTasksParentFirst } from './import'
import { findTaskImages, rewriteTaskImageUrl } from './pictures'

/**
 * Puts tasks into the envelope the validator expects. `more` lands beside `tasks` inside `data`,
 * as the projects do in the table test.
 */
const file = (tasks: object[], more = {}) => ({ format: 'sorna-task-backup', version: 2, data: { tasks, ...more } })
/**
 * Links a repeating task to the one it was generated from, by id.
 */
const from = (repeatGeneratedFromId: string) => ({ repeatGeneratedFromId })

describe('a backup', () => {
  // Each pattern has to match the error message, so the order of checks matters. The 5001 empty
  // objects have no titles either, yet the message must name the limit of 5000. The newer version
  // also has an unknown format, yet the message must name version 3. In the duplicate case, the
  // first task has no id and collides with the explicit `task-1`.
  it.each([
    [
      'a loop of parents',
      file([
        { id: 'a', title: 'A', parentId: 'b' },
        { id: 'b', title: 'B', parentId: 'a' },
      ]),
      /A → B/,
    ],
    ['an id that comes twice', file([{ title: 'A' }, { id: 'task-1', title: 'B' }]), /task-1/],
    ['a task without a title', file([{ title: 'A' }, { title: ' ' }]), /2/],
    ['too many tasks', file(Array(5001).fill({})), /5000/],
    ['a newer version', { ...file([]), format: 'x', version: 3 }, /3/],
  ])('is rejected for %s', (_, value, message) => {
    expect(() => validateTaskBackupV2(value)).toThrow(message)
  })

  it('reads files from other programs, and warns about missing data', () => {
    // The second task has no status, so `done` has to follow from `isCompleted: 'yes'`.
    const { data } = validateTaskBackupV2(
      file([
        { title: 'A', status: '已完成', priority: '高', completedAt: '2026-12-01 20:00:00' },
        { title: 'B', parentId: 'gone', isCompleted: 'yes', repeatRule: 'custom', repeatRuleJson: '{' },
      ]),
    )
    // A completion time without a zone keeps its digits: 20:00:00 becomes 20:00:00.000Z. Broken
    // rule JSON becomes null instead of rejecting the file, and `repeatRule` stays.
    expect(data.tasks).toMatchObject([
      { status: 'done', isCompleted: 1, priority: 3, completedAt: '2026-12-01T20:00:00.000Z' },
      { status: 'done', repeatRule: 'custom', repeatRuleJson: null },
    ])
    // A parent id that no task has is tolerated, but must give exactly one warning.
    expect(summarizeTaskBackup(validateTaskBackupV2(file([{ title: 'B', parentId: 'gone' }]))).warnings).toHaveLength(1)
  })

  // The keys are ids in file order, and the last string is the expected order. In the third case
  // the two relations contradict each other: `next` was generated from `done`, which is a child of
  // `next`. The parent relation wins, giving `next done`.
  it.each([
    ['parents before their children', { child: { parentId: 'root' }, first: {}, root: {} }, 'root child first'],
    [
      'each of a series after the one before it',
      { step: { parentId: 'third' }, third: from('second'), second: from('first'), first: {} },
      'first second third step',
    ],
    ['a parent before all else', { next: from('done'), done: { parentId: 'next' } }, 'next done'],
  ])('imports %s regardless of their positions', (_, tasks, order) => {
    // The position in the object becomes `sortOrder`, so in the first case child, first and root
    // get 0, 1 and 2. Root must still come out ahead of its child.
    const { data } = validateTaskBackupV2(
      file(Object.entries(tasks).map(([id, more], sortOrder) => ({ id, title: id, sortOrder, ...more }))),
    )
    expect(orderTasksParentFirst(data.tasks).map(({ sourceId }) => sourceId)).toEqual(order.split(' '))
  })
})

describe('a table', () => {
  it('keeps every field after editing in a spreadsheet', () => {
    // The values are chosen to strain the CSV format: a comma, quotes, a line break, a nested rule
    // object, and one task with a due time next to one with just a due date.
    const backup = validateTaskBackupV2(
      file(
        [
          {
            id: 'a',
            title: '开会, "大家"',
            description: 'one\ntwo',
            projectId: 'p',
            dueAt: '2026-12-24T14:30',
            estimatedMinutes: 25,
          },
          {
            id: 'b',
            title: '准备',
            parentId: 'a',
            dueDate: '2026-03-05',
            isCompleted: 1,
            completedAt: '2026-03-04T10:00:00Z',
            repeatRule: 'custom',
            repeatRuleJson: { frequency: 'week', weekdays: [1, 3] },
            repeatNumber: 3,
            repeatSeriesDay: '2026-02-19',
          },
        ],
        { projects: [{ id: 'p', name: '工作' }] },
      ),
    )
    const written = taskBackupToCsv(backup)
    const again = readTaskCsv(written).backup.data
    // `projectSourceId` is left out, so the project's id may differ after reading. The first task
    // has just `dueAt`, and reading the table adds the matching day, hence the fallback
    // 2026-12-24. The second keeps its own date.
    expect(again.tasks).toMatchObject(
      backup.data.tasks.map(({ projectSourceId, ...task }) => ({ ...task, dueDate: task.dueDate ?? '2026-12-24' })),
    )
    // Imitates a spreadsheet that saves dates in its own style. The values read must stay the
    // same.
    const bySpreadsheet = written.replace('2026-03-05', '2026/3/5').replace('2026-12-24T14:30', '2026/12/24 14:30')
    expect(readTaskCsv(bySpreadsheet).backup.data.tasks).toMatchObject([
      { dueAt: '2026-12-24T14:30' },
      { dueDate: '2026-03-05' },
    ])
  })

  it('supports the encoding of Chinese Windows and custom column names', () => {
    // In UTF-8, 0xb1 can't begin a character, so decodeText has to recognize another encoding for
    // the title to come out right.
    const gb18030 = new Uint8Array([0xb1, 0xea, 0xcc, 0xe2, 0x0a, 0xc2, 0xf2, 0xb2, 0xcb])
    expect(readTaskCsv(decodeText(gb18030.buffer)).backup.data.tasks).toMatchObject([{ title: '买菜' }])
    // The semicolon is both the separator and part of a quoted title, which must stay in one
    // piece.
    const german = 'title;priority;dueDate\r\n"Fenster; Türen";high;2027-01-05\r\n'
    expect(readTaskCsv(german).backup.data.tasks).toMatchObject([{ title: 'Fenster; Türen', dueDate: '2027-01-05' }])
    // The parent column refers to a title path, not an id: `A` in the second row resolves to
    // `csv-task-1`, the id given to the first row. The one warning is for `next week`, which
    // becomes null.
    const { backup, warnings } = readTaskCsv('父任务路径,标题,due_date\n,A,next week\nA,B,\n')
    expect(backup.data.tasks).toMatchObject([{ title: 'A', dueDate: null }, { parentSourceId: 'csv-task-1' }])
    expect(warnings).toHaveLength(1)
    // A quote that is never closed is an error, not a field that runs to the end.
    expect(() => tokenizeCsv('a,"b')).toThrow()
  })

  // Several cases pin down ambiguous dates. With semicolons 05/01/2027 is read day first, with
  // commas 1/5/2027 month first, and both give January 5. Another row can overrule this: 1/31/2027
  // proves month first despite semicolons, and 31/01/2027 proves day first despite commas. A time
  // in a `dueDate` column is kept, seconds are dropped, and 上午12:05 is five past midnight.
  it.each([
    ['title;dueAt\nA;30.12.2026 17:30', '2026-12-30T17:30'],
    ['title;dueDate\nA;05/01/2027', '2027-01-05'],
    ['title;dueDate\nA;1/5/2027\nB;1/31/2027', '2027-01-05'],
    ['title,dueDate\nA,1/5/2027', '2027-01-05'],
    ['title;dueDate\nA;05.01.27', '2027-01-05'],
    ['title,dueDate\nA,1/5/27', '2027-01-05'],
    ['title,dueDate\nA,14-Feb-27', '2027-02-14'],
    ['title,dueDate\nA,"Feb 14, 2027"', '2027-02-14'],
    ['title;dueDate\nA;14. März 2027', '2027-03-14'],
    ['title;dueDate\nA;13.02.2027 18:00', '2027-02-13T18:00'],
    ['title,dueDate\nA,05/01/2027\nB,31/01/2027', '2027-01-05'],
    ['标题,截止日期\nA,2027年1月31日', '2027-01-31'],
    ['标题,截止日期\nA,2027年1月31号星期日', '2027-01-31'],
    ['title,dueDate\nA,"Sunday, January 31, 2027"', '2027-01-31'],
    ['标题,截止时间\nA,2027年1月31日 14:30', '2027-01-31T14:30'],
    ['标题,截止时间\nA,2027年1月31日下午2时30分', '2027-01-31T14:30'],
    ['标题,截止时间\nA,2027/1/31 上午12:05', '2027-01-31T00:05'],
    ['title,dueAt\nA,1/31/2027 2:30:00 PM', '2027-01-31T14:30'],
    ['title,dueAt\nA,2027-01-31T14:30:20', '2027-01-31T14:30'],
  ])('accepts dates as written by spreadsheets: %j', (text, day) => {
    const { backup, warnings } = readTaskCsv(text)
    // Comparing the warnings too makes sure that a date isn't accepted with a complaint.
    expect([backup.data.tasks[0]?.dueAt ?? backup.data.tasks[0]?.dueDate, warnings]).toEqual([day, []])
  })

  it('warns once about each unknown status and priority', () => {
    const { backup, warnings } = readTaskCsv(
      'title,status,priority\nA,someday,P9\nB,someday,\nC,To Do,Medium\nD,完成,高',
    )
    expect(backup.data.tasks).toMatchObject([{ status: 'todo', priority: 2 }, {}, {}, { status: 'done', priority: 3 }])
    // Takes the quoted value out of each message. `someday` occurs in two rows but is listed once,
    // and the empty priority of B isn't listed.
    expect(warnings.map((warning) => /"(.*)"/.exec(warning)?.[1])).toEqual(['someday', 'P9'])
  })

  it('keeps the order of tasks', () => {
    const { tasks } = readTaskCsv('title,sortOrder\nA,0\nB,0\nC,0').backup.data
    // With equal `sortOrder` values, the last row is expected first.
    expect(orderTasksParentFirst(tasks).map(({ title }) => title)).toEqual(['C', 'B', 'A'])
  })

  // Undefined means unreadable, null means empty, and toBe tells them apart. February 30 is
  // refused instead of rolling over into March. The dotted date is refused here, although
  // readTaskCsv accepts such dates.
  it.each([
    ['2026-2-9', '2026-02-09'],
    ['2026/12/24 9:05', '2026-12-24T09:05'],
    ['2026-02-30', undefined],
    ['24.12.2026', undefined],
    ['', null],
  ])('reads %j as %j', (text, day) => {
    expect(readTaskDate(text)).toBe(day)
  })
})

describe('pictures', () => {
  const image = (id: string) => ({ sourceAttachmentId: id, originalUrl: `/api/task-attachments/${id}` })

  it('get their new URLs without changes to other URLs', () => {
    const text =
      '![a](/api/task-attachments/1) ![b](/api/task-attachments/12) ![c](https://x.org/api/task-attachments/1?v=2)'
    // `$&` would insert the matched text if the new URL were used as a replacement string, so it
    // has to arrive literally. Picture c is replaced too, because host and query don't matter when
    // the attachment id is the same.
    expect(rewriteTaskImageUrl(text, image('1'), '/$&')).toBe('![a](/$&) ![b](/api/task-attachments/12) ![c](/$&)')
    const { data } = validateTaskBackupV2(
      file([{ title: text, description: '![a](/api/task-attachments/1) ![x](/other)' }]),
    )
    // The title holds three different URLs. The description adds none: its first is a repetition
    // within the same task, and `/other` is no attachment.
    expect(findTaskImages(data.tasks)).toHaveLength(3)
  })

  // The columns after the name are the picture id in the existing task, whether it counts as the
  // same task, and how often a lacking picture is reported. `old` and `lost` both give 404, but
  // `old` is the id from the backup itself, so the task still matches and its picture is reported.
  it.each([
    ['which it shows', 'here', true, 0],
    ['another one', 'other', false, 0],
    ['which an interrupted import never brought', 'old', true, 1],
    ['which the server has lost since', 'lost', false, 0],
  ])('decide whether a task already exists: %s', async (_, address, isSame, lacking) => {
    const shown: Record<string, string> = { here: 'a cat', other: 'a dog' }
    // Attachments without content answer 404. Other URLs succeed with an empty body.
    vi.stubGlobal('fetch', async (url: string) => {
      const content = shown[/task-attachments\/(\w+)/.exec(url)?.[1] ?? 'none']
      return new Response(content ?? '', { status: content || !url.includes('task-attachments') ? 200 : 404 })
    })
    const { data } = validateTaskBackupV2(file([{ id: 'a', title: '![](/api/task-attachments/old)' }]))
    const [source] = data.tasks
    if (!source) throw new Error('no task')
    // `path` names the ZIP entry below, and `size` is the length of `a cat`, 5 bytes.
    const picture = { ...image('old'), taskSourceId: 'a', filename: 'a', mimeType: 'image/png', size: 5, path: 'a' }
    const entries = readZipEntries(zipSync({ a: new TextEncoder().encode('a cat') }))
    const onLacking = vi.fn()
    const existing = { id: 'b', title: `![](/api/task-attachments/${address})`, description: '' } as Task
    expect(await createImageComparer(entries, [picture], onLacking)(source, existing)).toBe(isSame)
    expect(onLacking).toHaveBeenCalledTimes(lacking)
    vi.unstubAllGlobals()
  })
})

describe('an archive', () => {
  const text = new TextEncoder().encode('hello '.repeat(1000))

  it('can be read again, with Chinese file names', () => {
    // The first entry is compressed and the second stored, so both ways of reading are covered.
    const entries = readZipEntries(zipSync({ '图/一.txt': text, 'b.txt': [text, { level: 0 }] }))
    expect([...entries.keys()]).toEqual(['图/一.txt', 'b.txt'])
    expect([...entries.values()].every((entry) => entry.read().length === text.length)).toBe(true)
  })

  it('is rejected if its content exceeds the declared size or the limits', () => {
    const bytes = zipSync({ 'a.txt': text })
    // The honest size of 6000 bytes exceeds the limit of 100 as soon as the entries are listed.
    expect(() => readZipEntries(bytes, { entryBytes: 100 })).toThrow()
    const lying = bytes.slice()
    // Finds the central directory header from the end: 22 bytes for the end record, then 46 for
    // the fixed header plus 5 for the name `a.txt`. This holds for a single entry without extra
    // fields or comments.
    const at = lying.length - 22 - (46 + 5)
    // Offset 24 holds the uncompressed size, little-endian. Declaring 10 bytes passes the limit of
    // 100, so the real content of 6000 has to be noticed while unpacking.
    new DataView(lying.buffer).setUint32(at + 24, 10, true)
    expect(() => readZipEntries(lying, { entryBytes: 100 }).get('a.txt')?.read()).toThrow()
    // The first 50 bytes lack the directory at the end of the archive.
    expect(() => readZipEntries(bytes.slice(0, 50))).toThrow()
  })
})
