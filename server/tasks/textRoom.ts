import { spaceFilter, spaceValue } from '../notes/tree'
import { Refusal } from '../refusal'
import type { Database, Space } from '../types'

/** Lists bring the texts of all tasks, or all templates, of a space along. */
const maxTextOfSpace = 32 * 2 ** 20
/** Shorter ones always find room. */
const shortLength = 1000

const columnOf = { tasks: 'description', task_templates: 'items' } as const

/** What is no longer than the one `before`, which it replaces, always fits. */
export function requireTextRoom(
  db: Database,
  space: Space,
  table: keyof typeof columnOf,
  text: string,
  before = '',
): void {
  if (text.length <= Math.max(before.length, shortLength)) return
  const taken = db
    .prepare(`SELECT COALESCE(SUM(octet_length(${columnOf[table]})), 0) FROM ${table} WHERE ${spaceFilter(space)}`)
    .pluck()
    .get(spaceValue(space)) as number
  if (taken + text.length - before.length <= maxTextOfSpace) return
  throw new Refusal(413, 'TOO_LARGE', {
    en: 'The tasks of this space hold too much text already. Please move long texts into notes.',
    zh: '当前空间的任务文字过多，请将较长的内容移到笔记中',
  })
}
