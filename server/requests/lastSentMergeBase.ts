import { createHash } from 'node:crypto'
import { serverTimestamp } from '../notes/time'
import type { Database, Principal } from '../types'
import type { Input } from './input'
import { inputOf, textOf } from './input'
import { parseStoredJson } from './json'

const keptFor = 30 * 86_400_000

/**
 * An answer may get lost: then the same words come again, with what was typed since, over the same `base`. What has arrived
 * of them is what they really grew from.
 *
 *   const input = mergeChange(sinceLastSent(user, `moment ${id}`, inputOf(request.body), ['contentText']), stored)
 *
 * `names`: the texts and lists that are joined. `writer` in the request tells one field or form from the next. One that
 * goes on from what others have written puts a number behind it: `base` may say again what it said before. Secrets are
 * never among them.
 */
export function createLastSentMergeBase(db: Database) {
  const find = db.prepare('SELECT base, sent FROM last_sent WHERE userId = ? AND place = ? AND writer = ?')
  const keep = db.prepare('INSERT OR REPLACE INTO last_sent VALUES (?, ?, ?, ?, ?, ?)')
  const forget = db.prepare('DELETE FROM last_sent WHERE sentAt < ?')

  return function sinceLastSent(user: Principal, place: string, input: Input, names: readonly string[]): Input {
    const { writer: _, ...rest } = input
    const writer = textOf(input, 'writer', 100)
    if (!writer || !input.base) return rest
    const base = { ...inputOf(input.base) }
    const [field = ''] = writer.split(' ')
    // Each by itself: a form sends now one of them, now another.
    for (const name of names.filter((one) => one in rest)) {
      const mark = createHash('sha256')
        .update(JSON.stringify([writer, base[name]]))
        .digest('base64')
      const last = find.get(user.id, `${place} ${name}`, field) as { base: string; sent: string } | undefined
      if (last?.base === mark) base[name] = parseStoredJson(last.sent)
      keep.run(user.id, `${place} ${name}`, field, mark, JSON.stringify(rest[name] ?? null), serverTimestamp())
    }
    forget.run(serverTimestamp(new Date(Date.now() - keptFor)))
    return { ...rest, base }
  }
}
