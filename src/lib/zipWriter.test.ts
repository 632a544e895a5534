import { Blob as RealBlob } from 'node:buffer'
import { expect, it, vi } from 'vitest'
import { readZipEntries } from './readZipEntries'
import { createZipWriter } from './zipWriter'

// The blobs of the test environment can't be read.
vi.stubGlobal('Blob', RealBlob)

it('writes names that every program reads, for files that people may open', async () => {
  const writer = createZipWriter()
  const percents: number[] = []
  const text = '计划'.repeat(60_000)
  await writer.add('笔记/计划.md', Buffer.from(text), { onPercent: (percent) => percents.push(percent) })
  await writer.add('笔记/照片.png', Buffer.from('photo'), { isCompressed: true })
  await writer.add('empty.txt', new Uint8Array())
  const bytes = Buffer.from(await writer.finish().arrayBuffer())

  const files = [...readZipEntries(bytes)].map(([path, file]) => [path, Buffer.from(file.read()).toString()])
  expect(files).toEqual([
    ['笔记/计划.md', text],
    ['笔记/照片.png', 'photo'],
    ['empty.txt', ''],
  ])
  expect(percents).toEqual([73, 100])

  // The list at the end names the system that each file comes from, and who may read and write it there.
  const [heads, entries] = ['PK\u0003\u0004', 'PK\u0001\u0002'].map((character) =>
    bytes.toString('latin1').split(character).slice(1),
  ) as [string[], string[]]
  const systems = entries.map((entry) => [entry.charCodeAt(1), Buffer.from(entry, 'latin1').readUInt16LE(36)])
  expect(systems).toEqual(Array(3).fill([3, 0o100644]))
  // Programs compare it with the header of each file: version, flags and method.
  expect(entries.map((entry) => entry.slice(2, 8))).toEqual(heads.map((head) => head.slice(0, 6)))
})
