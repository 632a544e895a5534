import { Blob as RealBlob } from 'node:buffer'
import { expect, it, vi } from 'vitest'
import { unzipWithin } from './unzipWithin'
import { createZipWriter } from './zipWriter'

// The tests' own page has blobs that nobody can read.
vi.stubGlobal('Blob', RealBlob)

it('writes names that every program reads, for files that people may open', async () => {
  const writer = createZipWriter()
  const percents: number[] = []
  const text = '计划'.repeat(60_000)
  await writer.add('笔记/计划.md', Buffer.from(text), { onPercent: (percent) => percents.push(percent) })
  await writer.add('笔记/照片.png', Buffer.from('photo'), { isPacked: true })
  await writer.add('empty.txt', new Uint8Array())
  const bytes = Buffer.from(await writer.finish().arrayBuffer())

  const files = [...unzipWithin(bytes)].map(([path, file]) => [path, Buffer.from(file.read()).toString()])
  expect(files).toEqual([
    ['笔记/计划.md', text],
    ['笔记/照片.png', 'photo'],
    ['empty.txt', ''],
  ])
  expect(percents).toEqual([73, 100])

  // What the list at the end says of each file: the system it comes from, and who may read and write it there.
  const entries = bytes.toString('latin1').split('PK\u0001\u0002').slice(1)
  const systems = entries.map((entry) => [entry.charCodeAt(1), Buffer.from(entry, 'latin1').readUInt16LE(36)])
  expect(systems).toEqual(entries.map(() => [3, 0o100644]))
})
