/*
 * Checks that a failed import leaves nothing behind, using a real database and file store in a
 * temporary folder. Only the attachments are a stub, which writes the bytes through the file store
 * and commits them under the given id.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createTransaction, openDatabase } from '../data/db'
import type { Attachments } from '../files/attachments'
import { createFileStore } from '../files/fileStore'
import type { Services } from '../services'
import { importFiles } from './importFiles'

test('deletes all files after a disk error, also those still being downloaded', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'sorna-bring-'))
  const db = openDatabase(folder)
  const files = createFileStore(folder)
  const services = { db, files, transaction: createTransaction(db) } as Services
  const attachments = {
    async receiveContent(bytes: Uint8Array, { id }: { id: string }) {
      const incoming = await files.receive(Readable.from([bytes]))
      await incoming.commit(id)
      return { id }
    },
  } as unknown as Attachments

  // "full" fails at once with a disk error, while "slow" delivers its bytes 50 ms later. The
  // import has to wait for "slow" before it cleans up.
  const bringing = importFiles({ services, attachments }, ['slow', 'full'], async (source) => {
    if (source === 'full') throw Object.assign(new Error('no space left'), { code: 'ENOSPC' })
    await wait(50)
    return { bytes: Buffer.from('late'), filename: 'late.txt', mimeType: 'text/plain' }
  })
  await expect(bringing).rejects.toThrow('no space left')
  // Gives a download that was wrongly left running the time to write its file, which the next
  // check would then find.
  await wait(100)
  const left = readdirSync(files.folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  expect(left).toEqual([])
  expect(db.prepare('SELECT id FROM arriving_files').all()).toEqual([])
  db.close()
  rmSync(folder, { recursive: true })
})
