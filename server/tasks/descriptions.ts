import { createHash } from 'node:crypto'
import { joinTexts } from '@/lib/joinTexts'
import { anyLength, type Input, textOf } from '../input'
import { serverTimestamp } from '../notes/time'
import type { Database } from '../types'
import { createWritingOrder } from '../writingOrder'

const keptFor = 30 * 24 * 60 * 60_000

/**
 * Several people write in one description. A text that comes with the one it was based on is joined with what others have
 * written since; alone, it takes the place of all.
 */
export function createDescriptions(db: Database) {
  const find = db.prepare('SELECT base, text FROM task_text_writers WHERE taskId = ? AND writer = ?')
  const keep = db.prepare(
    `INSERT INTO task_text_writers (taskId, writer, base, text, writtenAt) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET base = excluded.base, text = excluded.text, writtenAt = excluded.writtenAt`,
  )
  const isNewest = createWritingOrder(db)
  const forget = db.prepare('DELETE FROM task_text_writers WHERE taskId = ? AND writtenAt < ?')

  return function descriptionAfter(task: { id: string; description: string }, own: string, input: Input): string {
    const base = textOf(input, 'descriptionBase', anyLength)
    const writer = textOf(input, 'descriptionWriter')?.slice(0, 100)
    // Each field that it is typed in has its own order: what two windows write is joined.
    const place = `task ${task.id} description ${writer ?? ''}`
    if (!isNewest(place, textOf(input, 'descriptionStep'))) return task.description
    if (base === undefined) return own
    if (!writer) return joinTexts(base, own, task.description)
    const mark = createHash('sha256').update(base).digest('base64')
    // An answer got lost: the same words come again, with what was typed since.
    const last = find.get(task.id, writer) as { base: string; text: string } | undefined
    const known = last?.base === mark ? last.text : base
    keep.run(task.id, writer, mark, own, serverTimestamp())
    forget.run(task.id, serverTimestamp(new Date(Date.now() - keptFor)))
    return joinTexts(known, own, task.description)
  }
}
