import { createHash } from 'node:crypto'
import { serverTimestamp } from '../notes/time'
import type { Database, Principal } from '../types'
import type { Input } from './input'
import { inputOf, textOf } from './input'
import { parseStoredJson } from './json'

const maxAge = 30 * 86_400_000

/**
 * If the response to a save got lost, the client saves again: the same text with newer edits, but over the old `base`.
 * Merging that would duplicate what has already arrived, so this replaces `base` by the text that the same form
 * sent last. `writer`: the form's id, perhaps with a counter that it raises after taking over changes of others, since
 * `base` may repeat then. `names`: the merged fields. They are stored, so never pass secrets.
 */
export function createLastSentMergeBase(db: Database) {
  const find = db.prepare('SELECT base, sent FROM last_sent WHERE userId = ? AND place = ? AND writer = ?')
  const insert = db.prepare('INSERT OR REPLACE INTO last_sent VALUES (?, ?, ?, ?, ?, ?)')
  const deleteOld = db.prepare('DELETE FROM last_sent WHERE sentAt < ?')

  return function withLastSentBase(user: Principal, key: string, input: Input, names: readonly string[]): Input {
    const { writer: _, ...rest } = input
    const writer = textOf(input, 'writer', 100)
    if (!writer || !input.base) return rest
    const base = { ...inputOf(input.base) }
    const [field = ''] = writer.split(' ')
    // Separately for each field, since a form doesn't always send all of them.
    for (const name of names.filter((name) => name in rest)) {
      const fingerprint = createHash('sha256')
        .update(JSON.stringify([writer, base[name]]))
        .digest('base64')
      const last = find.get(user.id, `${key} ${name}`, field) as { base: string; sent: string } | undefined
      if (last?.base === fingerprint) base[name] = parseStoredJson(last.sent)
      insert.run(user.id, `${key} ${name}`, field, fingerprint, JSON.stringify(rest[name] ?? null), serverTimestamp())
    }
    deleteOld.run(serverTimestamp(new Date(Date.now() - maxAge)))
    return { ...rest, base }
  }
}
