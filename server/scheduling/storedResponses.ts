import { randomUUID } from 'node:crypto'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

export const storedResponseLifetime = 60 * 60_000
/** Characters. Longer responses are stored on the disk. */
export const maxShort = 10_000

/** Drops stored results after an hour, or when a client has more than `most`. Register each with a `drop` function. */
export function createResponseRetention(most: number): (client: string, drop: () => void) => void {
  const kept = new Map<string, (() => void)[]>()
  return (client, drop) => {
    const own = kept.get(client) ?? []
    kept.set(client, own)
    const timer = setTimeout(end, storedResponseLifetime).unref()
    function end(): void {
      clearTimeout(timer)
      own.splice(own.indexOf(end), 1)
      if (own.length === 0) kept.delete(client)
      drop()
    }
    own.push(end)
    if (own.length > most) own[0]?.()
  }
}

export interface StoredResponse {
  read(): Promise<string>
  discard(): void
}

export async function storeResponse(folder: string, text: string): Promise<StoredResponse> {
  if (text.length <= maxShort) return { read: async () => text, discard: () => {} }
  const path = join(folder, `${randomUUID()}.json`)
  await writeFile(path, text, { mode: 0o600 })
  return {
    read: () => readFile(path, 'utf8'),
    discard: () =>
      void rm(path, { force: true }).catch((error) => console.error('A result is still on the disk:', error)),
  }
}
