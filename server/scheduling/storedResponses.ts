import { randomUUID } from 'node:crypto'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

export const storedResponseLifetime = 60 * 60_000
/** In memory: most results are a few numbers. */
export const maxShort = 10_000

/**
 * What long work leaves for whoever asked for it: they have an hour to come for it, and of each account only the latest
 * `most` are kept. `drop` takes one away.
 */
export function createResponseRetention(most: number): (who: string, drop: () => void) => void {
  const kept = new Map<string, (() => void)[]>()
  return (who, drop) => {
    const own = kept.get(who) ?? []
    kept.set(who, own)
    const timer = setTimeout(end, storedResponseLifetime).unref()
    function end(): void {
      clearTimeout(timer)
      own.splice(own.indexOf(end), 1)
      if (own.length === 0) kept.delete(who)
      drop()
    }
    own.push(end)
    if (own.length > most) own[0]?.()
  }
}

/** A result, as JSON text. A long one lies on the disk until it is read. */
export interface StoredResponse {
  read(): Promise<string>
  drop(): void
}

export async function storeResponse(folder: string, text: string): Promise<StoredResponse> {
  if (text.length <= maxShort) return { read: async () => text, drop: () => {} }
  const path = join(folder, `${randomUUID()}.json`)
  await writeFile(path, text, { mode: 0o600 })
  return {
    read: () => readFile(path, 'utf8'),
    drop: () => void rm(path, { force: true }).catch((error) => console.error('A result is still on the disk:', error)),
  }
}
