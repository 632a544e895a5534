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
import { distinctWarnings, parentPaths } from './import'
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
  const names = new Map(projects.map(({ sourceId, name }) => [sourceId, name]))
  const pathOf = parentPaths(
    tasks,
    ({ sourceId }) => sourceId,
    ({ parentSourceId }) => parentSourceId,
  )
  const records = tasks.map((task) => {
    const row: Partial<Record<Column, unknown>> = {
      ...task,
      id: task.sourceId,
      parentId: task.parentSourceId,
      completedAt: task.completedAt,
      project: names.get(task.projectSourceId ?? ''),
      parentPath: pathOf(task),
    }
    return columnNames.map((name) => quoted(row[name])).join(',')
  })
  return `\ufeff${columnNames.join(',')}\r\n${records.join('\r\n')}`
}

function quoted(value: unknown): string {
  const text = value === null || value === undefined ? '' : String(value)
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

/** Detects the separator: spreadsheets use semicolons in locales with a decimal comma. Column names contain neither. */
function separatorOf(text: string): string {
  const head = text.slice(0, text.search(/\n|$/))
  return [';', '\t'].find((character) => head.includes(character) && !head.includes(',')) ?? ','
}

/** 31.1.2027 or 1/31/2027, perhaps with a time. */
const sheetDate = /^(\d{1,2})([./])(\d{1,2})\2(\d{4})(?=\s|$)/

/** 2027年1月31日, 2027.1.31 */
const yearFirst = /^(\d{4})\s*[年.]\s*(\d{1,2})\s*[月.]\s*(\d{1,2})日?(?!\d)/
/** 14时30分, 下午2:30, 2:30 PM */
const clock = /\s*([上下]午)?\s*(\d{1,2})[:时](\d{2})(?::\d{2}|分(?:\d{2}秒)?)?(?:\s*([ap])\.?m\.?)?$/i

const monthNames = ['jan', 'feb', 'mar|mär', 'apr', 'may|mai', 'jun', 'jul', 'aug', 'sep', 'oct|okt', 'nov', 'dec|dez']
/** 14-Feb-27, 14. Februar 2027, Feb 14, 2027 */
const namedMonth = /^(?:(\d{1,2})\.?[\s-])?([a-zä]{3,9})\.?[\s-](?:(\d{1,2}),\s*)?(\d{2}|\d{4})(?=\s|$)/i

/** Converts dates to a numeric month and a four-digit year. */
function withNumbers(cell: string): string {
  const numbered = cell.replace(namedMonth, (written, before = '', name: string, behind = '', year: string) => {
    const month = monthNames.findIndex((names) => new RegExp(`^(?:${names})`, 'i').test(name)) + 1
    return month > 0 && (before || behind) ? `${before || behind}.${month}.${year}` : written
  })
  return numbered.replace(
    /^(\d{1,2}([./])\d{1,2}\2)(\d{2})(?=\s|$)/,
    (_, day: string, _sign, year: string) => `${day}20${year}`,
  )
}

/** Converts a date to the export format. `order`: replacement pattern for the parts of a `sheetDate`. */
function plainDate(cell: string, order: string): string {
  const isNamed = namedMonth.test(cell)
  const dated = withNumbers(cell)
    .replace(sheetDate, isNamed ? '$4-$3-$1' : order)
    .replace(yearFirst, '$1-$2-$3')
  return dated.replace(clock, (_, chinese: string | undefined, hour: string, minute: string, english?: string) => {
    const half = chinese ?? english
    const isHalf = half !== undefined && Number(hour) <= 12
    return ` ${isHalf ? (Number(hour) % 12) + (/下午|p/i.test(half) ? 12 : 0) : hour}:${minute}`
  })
}

/** Whether dates start with the day: with dots, or if a first number exceeds 12; else guessed by the separator. */
function isDayFirst(cells: readonly string[], separator: string): boolean {
  const dates = cells.flatMap((cell) =>
    [sheetDate.exec(namedMonth.test(cell.trim()) ? '' : withNumbers(cell.trim())) ?? []].filter(
      ({ length }) => length > 0,
    ),
  )
  if (dates.some(([, first, character]) => character === '.' || Number(first) > 12)) return true
  return separator === ';' && !dates.some(([, , , second]) => Number(second) > 12)
}

export function tokenizeCsv(text: string): string[][] {
  const records = parseCsv(text, separatorOf(text))
  if (!records) throw new Error(t('taskTransferFiles.csvQuoteOpen'))
  return records
}

/** Reads an exported CSV file, or a manually created one with English or Chinese column names. */
export function readTaskCsv(text: string): { backup: TaskBackup; warnings: string[] } {
  const [header, ...records] = tokenizeCsv(text)
  if (!header || records.length === 0) throw new Error(t('taskTransferFiles.csvEmpty'))
  const columns = header.map(canonicalCsvHeader)
  if (!columns.includes('title')) throw new Error(t('taskTransferFiles.csvWithoutTitle'))
  const order = isDayFirst(records.flat(), separatorOf(text)) ? '$4-$3-$1' : '$4-$1-$3'
  const warnings: string[] = []
  const projects = new Map<string, TaskBackupProject>()
  const rows = records.flatMap((record, index) => {
    const row: Partial<Record<Column, string>> = Object.fromEntries(
      columns.map((name, index) => [name, record[index] ?? '']),
    )
    const title = cleanText(row.title, 20_000).trim()
    if (!title) return []
    function date(name: 'startDate' | 'dueDate' | 'dueAt' | 'repeatEndDate' | 'completedAt'): string | null {
      const cell = row[name]?.trim() ?? ''
      const read = readTaskDate(plainDate(cell, order))
      if (read !== undefined) return read
      if (name === 'completedAt' && !Number.isNaN(Date.parse(cell))) return cell
      warnings.push(t('taskTransferFiles.hasDateThatCant', { title, cell }))
      return null
    }
    const unknown = [readTaskStatus(row.status) ? '' : row.status, readTaskPriority(row.priority) ? '' : row.priority]
    for (const cell of unknown) {
      if (cell?.trim()) warnings.push(t('taskTransferFiles.wordUnreadable', { cell }))
    }
    const due = date('dueDate')
    const dueAt = date('dueAt') ?? due
    const repeatRule = normalizeRepeatKind(row.repeatRule)
    const task = {
      sourceId: cleanOptionalText(row.id, 200) ?? `csv-task-${index + 1}`,
      title,
      description: cleanText(row.description, 1_000_000),
      status: row.status?.trim() || null,
      isCompleted: row.isCompleted,
      priority: row.priority,
      startDate: date('startDate'),
      dueDate: (due ?? dueAt)?.slice(0, 10) ?? null,
      // A spreadsheet may have removed the time.
      dueAt: dueAt && dueAt.length > 10 ? dueAt : null,
      completedAt: date('completedAt'),
      parentSourceId: cleanOptionalText(row.parentId, 200),
      projectSourceId: projectOf(row.project),
      sortOrder: clampInteger(row.sortOrder, 0, -1_000_000, 1_000_000),
      repeatRule,
      repeatInterval: clampInteger(row.repeatInterval, 1, 1, 999),
      repeatEndDate: repeatRule === 'none' ? null : date('repeatEndDate'),
      repeatEndCount: row.repeatEndCount?.trim() || null,
      repeatRuleJson: row.repeatRuleJson,
      repeatNumber: row.repeatNumber,
      repeatSeriesDay: row.repeatSeriesDay,
      ...readPlainFields(row),
    }
    return { task, parentPath: cleanText(row.parentPath, 100_000).trim() }
  })
  if (rows.length === 0) throw new Error(t('taskTransferFiles.csvWithoutTitles'))

  const byPath = new Map<string, string>()
  for (const { task, parentPath } of rows) {
    const key = normalizeMatchKey(parentPath ? `${parentPath} / ${task.title}` : task.title)
    if (!byPath.has(key)) byPath.set(key, task.sourceId)
  }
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
        parentSourceId: task.parentSourceId ?? (parentPath ? byPath.get(normalizeMatchKey(parentPath)) : null),
      })),
    },
  })
  return { backup, warnings: distinctWarnings(warnings) }

  function projectOf(cell: string | undefined): string | null {
    const name = cleanText(cell, 200).trim()
    if (!name) return null
    const sourceId = `csv-project-${normalizeMatchKey(name)}`
    const project = { sourceId, name, icon: '📁', color: '#6366f1', sortOrder: projects.size }
    if (!projects.has(sourceId)) projects.set(sourceId, project)
    return sourceId
  }
}

function canonicalCsvHeader(cell: string): string {
  const head = cell.replace(/[\s_-]+/g, '').toLocaleLowerCase()
  return aliases[head] ?? columnNames.find((name) => name.toLowerCase() === head) ?? cell.trim()
}
