import { HttpError } from '../httpError'
import { spaceFilter, spaceIdOf } from '../notes/tree'
import type { Database, Space } from '../types'

/** Maximum bytes of text per space and kind, because lists contain the complete texts. */
const maxTextPerSpace = 32 * 2 ** 20
/** Shorter texts are always accepted. */
const shortLength = 1000

const sizeQueries = {
  tasks: (filter: string) =>
    `SELECT SUM(octet_length(title) + octet_length(description) + octet_length(COALESCE(captureExcerpt, '')))
     FROM tasks WHERE ${filter}`,
  task_templates: (filter: string) =>
    `SELECT SUM(octet_length(items) + octet_length(COALESCE(description, ''))) FROM task_templates WHERE ${filter}`,
  habit_checkins: (filter: string) =>
    `SELECT SUM(octet_length(note)) FROM habit_checkins WHERE habitId IN (SELECT id FROM habits WHERE ${filter})`,
}

/** Throws if a text exceeds the quota. Texts no longer than the previous one (`before`) are always accepted. */
export function requireTextQuota(
  db: Database,
  space: Space,
  kind: keyof typeof sizeQueries,
  text: string,
  before = '',
): void {
  if (hasTextQuota(db, space, kind, text.length, before.length)) return
  throw new HttpError(413, 'TOO_LARGE', {
    en: 'The tasks of this space hold too much text already. Please move long texts into notes.',
    zh: '当前空间的任务文字过多，请将较长的内容移到笔记中',
  })
}

export function hasTextQuota(
  db: Database,
  space: Space,
  kind: keyof typeof sizeQueries,
  length: number,
  before = 0,
): boolean {
  if (length <= Math.max(before, shortLength)) return true
  const usedBytes = Number(
    db
      .prepare(sizeQueries[kind](spaceFilter(space)))
      .pluck()
      .get(spaceIdOf(space)),
  )
  return usedBytes + length - before <= maxTextPerSpace
}
