/*
 * Writes archives to a temporary folder and opens them again, to check that contents survive, that
 * limits and damage lead to the right errors, and that no file stays open after an early stop.
 * Most tests overwrite the same archive path, so they must run one after another and close what
 * they open.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { afterAll, expect, test, vi } from 'vitest'
import { openZip, writeZip, zipStream } from './zip'

const folder = mkdtempSync(join(tmpdir(), 'sorna-zip-'))
const path = join(folder, 'all.zip')
afterAll(() => rmSync(folder, { recursive: true }))

test('reads back the entries that were written', async () => {
  writeFileSync(join(folder, 'a'), 'on the disk')
  await writeZip(path, [
    { name: '笔记/计划.md', bytes: '# 计划' },
    { name: 'disk.txt', path: join(folder, 'a') },
    { name: 'stream.png', open: () => Readable.from([Buffer.alloc(300_000, 7)]) },
  ])
  const { entries, close } = await openZip(path)
  expect([...entries.keys()]).toEqual(['笔记/计划.md', 'disk.txt', 'stream.png'])
  expect((await entries.get('笔记/计划.md')!.bytes()).toString()).toBe('# 计划')
  expect((await entries.get('stream.png')!.bytes()).length).toBe(300_000)
  close()
})

test('refuses entries that would exceed the disk or the memory', async () => {
  await writeZip(path, [
    { name: 'zeros.json', bytes: Buffer.alloc(2 ** 20) },
    { name: 'many.json', bytes: `[${'{},'.repeat(2 ** 21)}0]` },
  ])
  const crammed = await openZip(path, { maxBytes: 2 ** 20 })
  // Both entries together inflate to about 7 MB, far beyond the limit of 1 MB. This one has
  // exactly 1 MB, which `bytes` would still read on a full disk, so the refusal is tested with
  // `open`. The larger one is refused by `json` too.
  await expect(crammed.entries.get('zeros.json')!.open()).rejects.toThrow('disk space')
  await expect(crammed.entries.get('many.json')!.json()).rejects.toThrow('disk space')
  crammed.close()
  const { entries, close } = await openZip(path)
  await expect(entries.get('zeros.json')!.bytes(1000)).rejects.toThrow('too large')
  // Valid JSON of 6 MB, below the default limit for memory, but `parseJson` refuses its two
  // million objects.
  expect(await entries.get('many.json')!.json()).toBeUndefined()
  close()
})

test('refuses truncated and modified archives', async () => {
  await writeZip(path, [{ name: 'a.png', bytes: 'abcdef' }])
  const bytes = readFileSync(path)
  // A .png is stored uncompressed, so its text can be found in the archive. Changing one letter
  // keeps the size, and only the checksum reveals it.
  bytes[bytes.indexOf('abcdef')] = 0x7a
  writeFileSync(path, bytes)
  const changed = await openZip(path)
  await expect(changed.entries.get('a.png')!.bytes()).rejects.toThrow('damaged: a.png')
  changed.close()
  // Random hexadecimal digits still take about 9000 bytes when compressed. The overwritten bytes
  // 2000 to 4000 thus lie within the entry's data, and the list of files at the end stays
  // readable.
  await writeZip(path, [{ name: 'a.txt', bytes: randomBytes(9000).toString('hex') }])
  writeFileSync(path, readFileSync(path).fill(1, 2000, 4000))
  const squeezed = await openZip(path)
  await expect(squeezed.entries.get('a.txt')!.bytes()).rejects.toThrow('damaged: a.txt')
  squeezed.close()
  // Cuts off the list of files at the end, without which the archive can't be opened at all.
  writeFileSync(path, bytes.subarray(0, 40))
  await expect(openZip(path)).rejects.toThrow('no archive')
})

test('a part that fails ends the archive with its error', async () => {
  const broken = { name: 'x', open: () => Promise.reject(new Error('gone')) }
  await expect(writeZip(path, [broken])).rejects.toThrow('gone')
  await expect(writeZip(path, [{ name: 'x', path: join(folder, 'nothing') }])).rejects.toThrow('ENOENT')
})

test('closes its source files if the client disconnects', async () => {
  // More than 6 MB, too much for the stream buffers, so the source is still unfinished when the
  // archive is destroyed.
  const source = Readable.from(Array.from({ length: 100 }, () => Buffer.alloc(2 ** 16, 7)))
  const archive = zipStream([{ name: 'film.mp4', open: () => source }])
  await once(archive, 'readable')
  archive.destroy()
  await vi.waitFor(() => expect(source.destroyed).toBe(true))
})

test.runIf(process.platform === 'linux')('closes the archive after an entry was read in part', async () => {
  // A deleted file uses disk space as long as it is open.
  const isOpen = () =>
    readdirSync('/proc/self/fd').some((name) => {
      const link = `/proc/self/fd/${name}`
      // The descriptor that listed the folder is closed by now, so its link may be gone. The links
      // show resolved paths, while the temporary folder may be reached through a symbolic link.
      return existsSync(link) && readlinkSync(link) === realpathSync(path)
    })
  await writeZip(path, [{ name: 'film.mp4', open: () => Readable.from([Buffer.alloc(2 ** 20, 7)]) }])
  const archive = await openZip(path)
  const film = await archive.entries.get('film.mp4')!.open()
  await once(film, 'readable')
  film.destroy()
  archive.close()
  await vi.waitFor(() => expect(isOpen()).toBe(false))
})
