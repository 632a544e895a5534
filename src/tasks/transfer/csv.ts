/*
 * Converts backups to CSV, and CSV files from spreadsheets back to backups. Export writes one row
 * for each task, with the project's name and the parent's path next to the ids. Import detects the
 * separator, maps the headers to known columns, settles one date order for the whole file and then
 * reads row by row, collecting warnings for unreadable cells. Parents are resolved by path only
 * after all rows are read, since a child may precede its parent. Both directions go through the
 * backup validator, which applies limits and defaults.
 */
import { getCurrentWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { parseCsv } from '@/lib/parseCsv'
import { plainFieldNames, readPlainFields } from '../model/record'
import {
  clampInteger,
  cleanOptionalText,
  cleanText,
  normalizeMatchKey,
  normalizeRepeatKind,
  readTaskDate,
  readTaskPriority,
  readTaskStatus,
  type TaskBackup,
  type TaskBackupProject,
  validateTaskBackupV2,
} from './format'
import { createParentPathReader, distinctWarnings } from './import'
import './texts'

const columnNames = [
  ...(['id', 'parentId', 'title', 'description', 'status', 'priority', 'startDate', 'dueDate', 'dueAt'] as const),
  ...(['completedAt', 'project', 'parentPath', 'repeatRule', 'repeatInterval', 'repeatEndDate'] as const),
  ...(['repeatEndCount', 'isCompleted', 'sortOrder', 'repeatRuleJson', 'repeatNumber', 'repeatSeriesDay'] as const),
  ...plainFieldNames,
] as const

type Column = (typeof columnNames)[number]

/** Alternative column names in lower case, without spaces and punctuation. */
const aliases: Record<string, Column> = {
  taskid: 'id',
  任务id: 'id',
  父任务id: 'parentId',
  task: 'title',
  标题: 'title',
  任务: 'title',
  描述: 'description',
  备注: 'description',
  状态: 'status',
  优先级: 'priority',
  开始日期: 'startDate',
  截止日期: 'dueDate',
  截止时间: 'dueAt',
  项目: 'project',
  父任务路径: 'parentPath',
  循环规则: 'repeatRule',
  循环间隔: 'repeatInterval',
  循环结束日期: 'repeatEndDate',
  循环次数: 'repeatEndCount',
  已完成: 'isCompleted',
  排序: 'sortOrder',
  completiontime: 'completedAt',
  完成时间: 'completedAt',
}

/** Creates a CSV file. It starts with a byte order mark, by which spreadsheets detect UTF-8. */
export function taskBackupToCsv(value: TaskBackup): string {
  const { projects, tasks } = validateTaskBackupV2(value).data
  const projectNames = new Map(projects.map(({ sourceId, name }) => [sourceId, name]))
  const getParentPath = createParentPathReader(
    tasks,
    ({ sourceId }) => sourceId,
    ({ parentSourceId }) => parentSourceId,
  )
  const records = tasks.map((task) => {
    // Takes the fields with a matching column name from the task and adds those that CSV names
    // differently or derives. Other fields of the task have no column and are left out.
    const row: Partial<Record<Column, unknown>> = {
      ...task,
      id: task.sourceId,
      parentId: task.parentSourceId,
      completedAt: task.completedAt,
      project: projectNames.get(task.projectSourceId ?? ''),
      parentPath: getParentPath(task),
    }
    return columnNames.map((name) => quoteCell(row[name])).join(',')
  })
  return `\ufeff${columnNames.join(',')}\r\n${records.join('\r\n')}`
}

/** Also quotes the separators of other spreadsheets. */
function quoteCell(value: unknown): string {
  const text = value === null || value === undefined ? '' : String(value)
  // Quotes inside are doubled: `say "hi"` becomes `"say ""hi"""`.
  return /[",;\t\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

/** Detects the separator: spreadsheets use semicolons in locales with a decimal comma. Column names contain neither. */
function detectSeparator(text: string): string {
  const headerLine = text.slice(0, text.search(/\n|$/))
  // `title;status` gives a semicolon; a header with a comma, or with a single column, gives a
  // comma.
  return [';', '\t'].find((character) => headerLine.includes(character) && !headerLine.includes(',')) ?? ','
}

/** 31.1.2027 or 1/31/2027, perhaps with a time. */
const numericDate = /^(\d{1,2})([./])(\d{1,2})\2(\d{4})(?=\s|$)/

/** 2027年1月31日, 2027.1.31 */
const yearFirstDate = /^(\d{4})\s*[年.]\s*(\d{1,2})\s*[月.]\s*(\d{1,2})[日号]?(?!\d)/
/** 14时30分, 下午2:30, 2:30 PM */
const timeOfDay = /\s*([上下]午)?\s*(\d{1,2})[:时](\d{2})(?::\d{2}|分(?:\d{2}秒)?)?(?:\s*([ap])\.?m\.?)?$/i

/**
 * The position plus 1 is the month; each entry lists the beginnings of its English and German
 * names.
 */
const monthNames = ['jan', 'feb', 'mar|mär', 'apr', 'may|mai', 'jun', 'jul', 'aug', 'sep', 'oct|okt', 'nov', 'dec|dez']
/** 14-Feb-27, 14. Februar 2027, Feb 14, 2027 */
const monthNameDate = /^(?:(\d{1,2})\.?[\s-])?([a-zä]{3,9})\.?[\s-](?:(\d{1,2}),\s*)?(\d{2}|\d{4})(?=\s|$)/i

function toNumericDate(cell: string): string {
  // Writes the day first, with dots: `Feb 14, 2027` becomes `14.2.2027`. Text with an unknown
  // month or without a day stays as it is.
  const withNumericMonth = cell.replace(
    monthNameDate,
    (matched, day = '', name: string, dayAfterMonth = '', year: string) => {
      const month = monthNames.findIndex((monthPattern) => new RegExp(`^(?:${monthPattern})`, 'i').test(name)) + 1
      return month > 0 && (day || dayAfterMonth) ? `${day || dayAfterMonth}.${month}.${year}` : matched
    },
  )
  // Completes a two-digit year: `14.2.27` becomes `14.2.2027`.
  return withNumericMonth.replace(
    /^(\d{1,2}([./])\d{1,2}\2)(\d{2})(?=\s|$)/,
    (_, day: string, _separator, year: string) => `${day}20${year}`,
  )
}

/** "Sunday, January 31, 2027", "2027年1月31日星期日" */
const weekday = /^[a-z]{3,6}day,\s*|\s*(?:星期|周)[一二三四五六日]/i

/** Converts a date to the export format. `datePattern`: replacement pattern for the parts of a `numericDate`. */
function normalizeDate(cell: string, datePattern: string): string {
  const day = cell.replace(weekday, '')
  // `toNumericDate` writes such dates with the day first, so they must not follow the order
  // detected for the file.
  const hasMonthName = monthNameDate.test(day)
  const isoDay = toNumericDate(day)
    .replace(numericDate, hasMonthName ? '$4-$3-$1' : datePattern)
    .replace(yearFirstDate, '$1-$2-$3')
  return isoDay.replace(timeOfDay, (_, chinese: string | undefined, hour: string, minute: string, english?: string) => {
    const meridiem = chinese ?? english
    // 12 counts as 0 before the half-day is added: `12:05 AM` gives 0:05 and `2:30 PM` gives
    // 14:30. An hour above 12 is already in 24-hour form, so the marker is ignored.
    const is12HourClock = meridiem !== undefined && Number(hour) <= 12
    return ` ${is12HourClock ? (Number(hour) % 12) + (/下午|p/i.test(meridiem) ? 12 : 0) : hour}:${minute}`
  })
}

/** Whether dates start with the day. Dots or a first number above 12 prove it; otherwise, semicolons suggest it. */
function isDayFirst(cells: readonly string[], separator: string): boolean {
  // Dates with month names are left out, because their conversion to dots would wrongly prove that
  // the day comes first.
  const dates = cells.flatMap((cell) =>
    [numericDate.exec(monthNameDate.test(cell.trim()) ? '' : toNumericDate(cell.trim())) ?? []].filter(
      ({ length }) => length > 0,
    ),
  )
  if (dates.some(([, first, dateSeparator]) => dateSeparator === '.' || Number(first) > 12)) return true
  // If no other date decides, `1/2/2027` is 1 February in a semicolon file and January 2 in
  // others. A second number above 12 anywhere, as in `1/31/2027`, speaks against the day-first
  // order.
  return separator === ';' && !dates.some(([, , , second]) => Number(second) > 12)
}

export function tokenizeCsv(text: string): string[][] {
  const records = parseCsv(text, detectSeparator(text))
  if (!records) throw new Error(t('taskTransferFiles.csvQuoteOpen'))
  return records
}

export function readTaskCsv(text: string): { backup: TaskBackup; warnings: string[] } {
  const [header, ...records] = tokenizeCsv(text)
  if (!header || records.length === 0) throw new Error(t('taskTransferFiles.csvEmpty'))
  const columns = header.map(canonicalCsvHeader)
  if (!columns.includes('title')) throw new Error(t('taskTransferFiles.csvWithoutTitle'))
  const datePattern = isDayFirst(records.flat(), detectSeparator(text)) ? '$4-$3-$1' : '$4-$1-$3'
  const warnings: string[] = []
  const projects = new Map<string, TaskBackupProject>()
  const rows = records.flatMap((record, index) => {
    const row: Partial<Record<Column, string>> = Object.fromEntries(
      columns.map((name, index) => [name, record[index] ?? '']),
    )
    const title = cleanText(row.title, 20_000).trim()
    // Records without a title are dropped, but they still count in `index`, so a generated id
    // keeps the number of its record.
    if (!title) return []
    // An empty cell gives null without a warning; an unreadable one gives null with a warning.
    function readDateCell(name: 'startDate' | 'dueDate' | 'dueAt' | 'repeatEndDate' | 'completedAt'): string | null {
      const cell = row[name]?.trim() ?? ''
      const parsed = readTaskDate(normalizeDate(cell, datePattern))
      if (parsed !== undefined) return parsed
      // Completion times may also have a form with a time zone, such as `2027-01-31T14:30:00Z`,
      // which `readTaskDate` refuses. They are converted to UTC below.
      if (name === 'completedAt' && !Number.isNaN(Date.parse(cell))) return cell
      warnings.push(t('taskTransferFiles.hasDateThatCant', { title, cell }))
      return null
    }
    const invalid = [readTaskStatus(row.status) ? '' : row.status, readTaskPriority(row.priority) ? '' : row.priority]
    for (const cell of invalid) {
      if (cell?.trim()) warnings.push(t('taskTransferFiles.wordUnreadable', { cell }))
    }
    const dueDay = readDateCell('dueDate')
    // If `dueAt` is empty, a time in the `dueDate` cell is used; if `dueDate` is empty, the day
    // comes from `dueAt`. So `2027-01-31 14:30` in either column fills both fields.
    const dueAt = readDateCell('dueAt') ?? dueDay
    const repeatRule = normalizeRepeatKind(row.repeatRule)
    const task = {
      sourceId: cleanOptionalText(row.id, 200) ?? `csv-task-${index + 1}`,
      title,
      description: cleanText(row.description, 1_000_000),
      status: row.status?.trim() || null,
      isCompleted: row.isCompleted,
      priority: row.priority,
      startDate: readDateCell('startDate'),
      dueDate: (dueDay ?? dueAt)?.slice(0, 10) ?? null,
      // A spreadsheet may have removed the time.
      dueAt: dueAt && dueAt.length > 10 ? dueAt : null,
      completedAt: readDateCell('completedAt'),
      parentSourceId: cleanOptionalText(row.parentId, 200),
      projectSourceId: addProject(row.project),
      sortOrder: clampInteger(row.sortOrder, 0, -1_000_000, 1_000_000),
      repeatRule,
      repeatInterval: clampInteger(row.repeatInterval, 1, 1, 999),
      repeatEndDate: repeatRule === 'none' ? null : readDateCell('repeatEndDate'),
      repeatEndCount: row.repeatEndCount?.trim() || null,
      repeatRuleJson: row.repeatRuleJson,
      repeatNumber: row.repeatNumber,
      repeatSeriesDay: row.repeatSeriesDay,
      ...readPlainFields(row),
    }
    return { task, parentPath: cleanText(row.parentPath, 100_000).trim() }
  })
  if (rows.length === 0) throw new Error(t('taskTransferFiles.csvWithoutTitles'))

  // The first task with a path wins. `B` below `A` has the key `a / b`, which a row with the
  // parent path `A / B` looks up.
  const taskIdsByPath = new Map<string, string>()
  for (const { task, parentPath } of rows) {
    const key = normalizeMatchKey(parentPath ? `${parentPath} / ${task.title}` : task.title)
    if (!taskIdsByPath.has(key)) taskIdsByPath.set(key, task.sourceId)
  }
  // A parent id takes precedence over a path, and a path that matches no row leaves the task
  // without a parent.
  const backup = validateTaskBackupV2({
    format: 'sorna-task-backup',
    version: 2,
    exportedAt: new Date().toISOString(),
    source: { workspace: getCurrentWorkspace(), app: 'sorna-note' },
    data: {
      projects: [...projects.values()],
      tasks: rows.map(({ task, parentPath }) => ({
        ...task,
        completedAt: task.completedAt && new Date(task.completedAt).toISOString(),
        parentSourceId: task.parentSourceId ?? (parentPath ? taskIdsByPath.get(normalizeMatchKey(parentPath)) : null),
      })),
    },
  })
  return { backup, warnings: distinctWarnings(warnings) }

  function addProject(cell: string | undefined): string | null {
    const name = cleanText(cell, 200).trim()
    if (!name) return null
    // Names that differ in case or spacing share an id, so they become one project with the first
    // spelling.
    const sourceId = `csv-project-${normalizeMatchKey(name)}`
    const project = { sourceId, name, icon: '📁', color: '#6366f1', sortOrder: projects.size }
    if (!projects.has(sourceId)) projects.set(sourceId, project)
    return sourceId
  }
}

function canonicalCsvHeader(cell: string): string {
  // `Due Date` and `due_date` both become `duedate` and find `dueDate`. An unknown header is just
  // trimmed.
  const normalizedName = cell.replace(/[\s_-]+/g, '').toLocaleLowerCase()
  return aliases[normalizedName] ?? columnNames.find((name) => name.toLowerCase() === normalizedName) ?? cell.trim()
}
