/*
 * Keeps response texts for later reading, short ones in memory and longer ones in a private file,
 * and limits how long and how many a client retains. The two halves are independent: a response's
 * `discard` fits as the `drop` that the retention calls.
 */
import { randomUUID } from 'node:crypto'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

export const storedResponseLifetime = 60 * 60_000
/** Characters. Longer responses are stored on the disk. */
export const maxLengthInMemory = 10_000

/** Drops stored results after an hour, or when a client has more than `maxCount`. Register each with a `drop` function. */
export function createResponseRetention(maxCount: number): (client: string, drop: () => void) => void {
  const retained = new Map<string, (() => void)[]>()
  return (client, drop) => {
    const clientEntries = retained.get(client) ?? []
    retained.set(client, clientEntries)
    const timer = setTimeout(expire, storedResponseLifetime).unref()
    function expire(): void {
      // Both the timer and an overflow end here. Stopping the timer and removing the entry keeps
      // `drop` from running twice.
      clearTimeout(timer)
      clientEntries.splice(clientEntries.indexOf(expire), 1)
      if (clientEntries.length === 0) retained.delete(client)
      drop()
    }
    clientEntries.push(expire)
    // Entries stand in order of arrival, so with a `maxCount` of 2 the third one expires the
    // first.
    if (clientEntries.length > maxCount) clientEntries[0]?.()
  }
}

export interface StoredResponse {
  read(): Promise<string>
  discard(): void
}

export async function storeResponse(folder: string, text: string): Promise<StoredResponse> {
  if (text.length <= maxLengthInMemory) return { read: async () => text, discard: () => {} }
  const path = join(folder, `${randomUUID()}.json`)
  await writeFile(path, text, { mode: 0o600 })
  return {
    read: () => readFile(path, 'utf8'),
    discard: () =>
      void rm(path, { force: true }).catch((error) => console.error('A result is still on the disk:', error)),
  }
}
