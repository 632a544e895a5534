/*
 * Inserts a single notebook row under a fresh UUID and returns that id, with the name in Chinese
 * or English by the flag and one timestamp for both dates.
 */
import { randomUUID } from 'node:crypto'
import type { Space } from './access'
import type { Database } from './db'
import { serverTimestamp } from './notes/time'

/** Every note needs a notebook, so nobody starts without one. */
export function makeFirstNotebook(db: Database, space: Space, chinese: boolean): string {
  const id = randomUUID()
  db.prepare(
    `INSERT INTO notebooks (id, userId, workspaceId, name, createdAt, updatedAt)
     VALUES (@id, @userId, @workspaceId, @name, @now, @now)`,
  ).run({ id, ...space, name: chinese ? '我的笔记' : 'My notes', now: serverTimestamp() })
  return id
}
