/*
 * Runs a real server on a tiny file system that the tests fill up, to show that the disk reserve
 * keeps sign-in and deletion working when ordinary writes fail. Both tests put the server's data
 * folder and a filler file on the same mounted disk, so they depend on running in order: the first
 * one removes its files to give the second one an empty disk. The filler stands in for other
 * programs that use up the space.
 */
import { spawnSync } from 'node:child_process'
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { startTestServer } from '../tests/testServer'
import { freeBytes } from './freeBytes'

/** A disk of 24 MB. The tests are skipped where mounting isn't allowed. */
const disk = mkdtempSync(join(tmpdir(), 'sorna-disk-'))
/**
 * Mounting needs rights that many environments lack. The result has to be known while the tests
 * are being collected, since `runIf` reads it then.
 */
const hasDisk = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=24m', 'tmpfs', disk]).status === 0
afterAll(() => {
  // A lazy unmount works even while files are still open. It has to come first, since a mount
  // point can't be removed.
  if (hasDisk) spawnSync('umount', ['-l', disk])
  rmSync(disk, { recursive: true, force: true })
})

/**
 * Can be called repeatedly: it appends to the same file, outside the server's data folder, until
 * writing fails.
 */
function fillDisk(): void {
  // Steps of 1 MB are fast. Steps of 4 KB then take what a failed large step may have left.
  for (const size of [2 ** 20, 2 ** 12]) {
    try {
      for (;;) appendFileSync(join(disk, 'other'), Buffer.alloc(size, 'x'))
    } catch {
      // The disk is full.
    }
  }
}

test.runIf(hasDisk)(
  'on a full disk the server still starts, and users can sign in, delete and then write',
  async () => {
    const dataFolder = join(disk, 'data')
    let server = await startTestServer({ dataFolder })
    let admin = await server.signIn()
    const [notebook] = (await admin.ask<Notebook[]>('/notebooks')).body
    // `length` should be a multiple of 5, the length of 'word '. The text is sent twice, so
    // 100,000 characters make a request of about 200 KB.
    const write = (length: number) => {
      const content = 'word '.repeat(length / 5)
      const body = { notebookId: notebook?.id, title: 'Note', content, contentText: content, contentFormat: 'markdown' }
      return admin.ask<Note>('/notes', { method: 'POST', body })
    }
    const ids: string[] = []
    // 20 files of 50,000 bytes, 1 MB in total. Each is filled with its own index, so that no two
    // are equal.
    for (let index = 0; index < 20; index += 1) {
      const form = new FormData()
      form.append('file', new Blob([Buffer.alloc(50_000, index)]), `${index}.bin`)
      const answer = await admin.fetch('/api/files/upload', { method: 'POST', body: form })
      ids.push(((await answer.json()) as { id: string }).id)
    }
    const note = (await write(50)).body
    fillDisk()
    // A plain POST to `/notes` matches no route that may use the reserve, so it has to fail.
    expect(await write(100_000)).toMatchObject({ status: 507, body: { code: 'DISK_FULL' } })

    // Repeated, since each start releases the reserve and has to build it again on a disk without
    // other space.
    for (let start = 0; start < 3; start += 1) {
      await server.stop()
      // Takes the space that stopping the server may have freed, so that the start depends on the
      // reserve file.
      fillDisk()
      server = await startTestServer({ dataFolder })
      fillDisk()
      admin = await server.signIn()
      expect((await admin.ask('/me')).status).toBe(200)
    }
    // `isTrashed` in the body gives this PUT access to the reserve. The next request gets it by
    // its method, and the batch deletion by its URL.
    expect((await admin.ask(`/notes/${note.id}`, { method: 'PUT', body: { isTrashed: 1 } })).status).toBe(200)
    expect((await admin.ask('/notes/trash/empty', { method: 'DELETE' })).status).toBe(200)
    const deletion = await admin.ask('/files/batch-delete', { method: 'POST', body: { ids } })
    expect(deletion.body).toEqual({ deleted: 20, failed: [] })
    // The same request that was refused with 507 above.
    expect((await write(100_000)).status).toBe(200)
    expect(freeBytes(disk)).toBeGreaterThan(0)
    await server.close()
    for (const name of ['data', 'other']) rmSync(join(disk, name), { recursive: true })
  },
)

test.runIf(hasDisk)(
  'deletes a folder that is larger than the reserve from a full disk, and empties the trash',
  async () => {
    const server = await startTestServer({ dataFolder: join(disk, 'more') })
    const admin = await server.signIn()
    const { body: folder } = await admin.ask<Notebook>('/notebooks', { method: 'POST', body: { name: 'Large' } })
    const content = 'word '.repeat(60_000)
    let count = 0
    // `count` also grows after the request that fails: if 30 notes are stored, the 31st request
    // ends the loop with `count` 31. Hence `count - 1` below.
    for (let status = 200; status === 200; count += 1) {
      const body = {
        notebookId: folder.id,
        title: `Note ${count}`,
        content,
        contentText: '',
        contentFormat: 'markdown',
      }
      ;({ status } = await admin.ask('/notes', { method: 'POST', body }))
    }
    fillDisk()
    const deletion = await admin.ask<{ trashedNoteIds: string[] }>(`/notebooks/${folder.id}`, { method: 'DELETE' })
    expect(deletion.body.trashedNoteIds).toHaveLength(count - 1)
    const emptied = await admin.ask('/notes/trash/empty', { method: 'DELETE' })
    expect(emptied.body).toMatchObject({ count: count - 1, skipped: 0 })
    await server.close()
  },
)
