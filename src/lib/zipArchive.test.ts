/*
 * Packs small archives in memory with fflate, alters chosen bytes where a case needs it, and
 * checks what `openZipArchive` lists, unpacks or refuses. The altered bytes stand for what fflate
 * doesn't write itself: names in an old code page, locked entries, unknown methods and wrong
 * checksums. Faults show up either on opening or only on reading a file, and the tests tell the
 * two apart.
 */
import { Blob as RealBlob } from 'node:buffer'
import { strFromU8, strToU8, Zip, ZipDeflate, zipSync } from 'fflate'
import { expect, it, vi } from 'vitest'
import { createArchiveNameDecoder } from './archiveNames'
import { openZipArchive } from './zipArchive'

// The blobs of the test environment can't be read.
vi.stubGlobal('Blob', RealBlob)

/** Writes other bytes of the same length into an archive's names. */
function renamed(bytes: Uint8Array, from: string, to: readonly number[]): Uint8Array {
  const name = strToU8(from)
  // Goes on after a match, since an archive holds each name twice: before the data and in the
  // central directory. The array itself is changed, so callers that need the original pass a copy.
  for (let at = 0; at <= bytes.length - name.length; at += 1) {
    if (name.every((byte, index) => bytes[at + index] === byte)) bytes.set(to, at)
  }
  return bytes
}

it('lists an archive, reads names of a Chinese Windows, and unpacks one file at a time', async () => {
  const packed = zipSync({ 'folder/': strToU8(''), 'abcd/note.md': strToU8('# 计划'), 'b.txt': strToU8('b') })
  const gbk = [0xb1, 0xca, 0xbc, 0xc7]
  const files = await openZipArchive(new Blob([renamed(packed, 'abcd', gbk) as BlobPart]))
  // The folder is left out. Size 8 is in bytes: 2 for "# " and 3 for each of the two Chinese
  // characters.
  expect(files.map(({ path, size }) => [path, size])).toEqual([
    ['笔记/note.md', 8],
    ['b.txt', 1],
  ])
  expect(await (await files[0]?.unpack())?.text()).toBe('# 计划')
})

it.each([
  ['Chinese alone', [[0xcd, 0xbc, 0xc6, 0xac]], ['图片']],
  [
    'UTF-8 with accents',
    [
      [0x43, 0x61, 0x66, 0xc3, 0xa9],
      [0xd0, 0x94, 0xd0, 0xb0],
    ],
    ['Café', 'Да'],
  ],
  [
    'Chinese beside what could be UTF-8',
    [
      [0xc3, 0xa9],
      [0xb1, 0xca, 0xbc, 0xc7],
    ],
    ['茅', '笔记'],
  ],
  ['one Chinese sign that could be an old Cyrillic letter', [[0xd1, 0xa7]], ['学']],
  ['one that could be an accent', [[0xcc, 0xab]], ['太']],
  [
    'a Western Windows',
    [
      [0x42, 0x81, 0x63, 0x68, 0x65, 0x72],
      [0x41, 0x87, 0xc6, 0x6f, 0x20, 0x85],
    ],
    ['Bücher', 'Ação à'],
  ],
])('reads unmarked names together: %s', (_, names, expected) => {
  // The decoder gets all names before it reads one. Alone, C3 A9 would be "é" in UTF-8, but B1
  // can't begin a UTF-8 character, so both names beside each other are read as Chinese.
  const bytes = names.map((name) => new Uint8Array(name))
  expect(bytes.map(createArchiveNameDecoder(bytes))).toEqual(expected)
})

it('unpacks what a page has packed piece by piece, as our own exports are', async () => {
  const pieces: Uint8Array[] = []
  const zip = new Zip((_, piece) => pieces.push(piece))
  const note = new ZipDeflate('Garden/Plan.md')
  zip.add(note)
  note.push(strToU8('Dig, '))
  // `true` marks the last piece. The header is already written by then, so size and checksum
  // follow the data.
  note.push(strToU8('sow'), true)
  zip.end()
  const [file] = await openZipArchive(new Blob(pieces as BlobPart[]))
  expect(await (await file?.unpack())?.text()).toBe('Dig, sow')
})

it('tells what is no archive from what is damaged or locked', async () => {
  // Stored as it is, so that only its checksum tells.
  const packed = zipSync({ 'note.md': [strToU8('Words that stay'), { level: 0 }] })
  // The copy keeps `packed` intact for the cases below. Opening doesn't compare checksums, so this
  // archive still opens and only `unpack` fails.
  const spoilt = renamed(packed.slice(), 'Words', [...strToU8('Sword')])
  // Sets the lowest bit of the flags in the central directory, which marks an entry as encrypted.
  // The data stays as it was.
  const locked = renamed(packed.slice(), 'PK\u0001\u0002\u0014\0\u0014\0\0', [
    ...strToU8('PK\u0001\u0002\u0014\0\u0014\0\u0001'),
  ])
  // Sets the compression method to 14, which isn't among the readable ones: 0, 8 and 9.
  const foreign = renamed(packed.slice(), 'PK\u0001\u0002\u0014\0\u0014\0\0\0\0', [
    ...strToU8('PK\u0001\u0002\u0014\0\u0014\0\0\0\u000e'),
  ])
  const open = (bytes: Uint8Array) => openZipArchive(new Blob([bytes as BlobPart]))
  await expect(open(strToU8('hello world'))).rejects.toMatchObject({ reason: 'noArchive' })
  // Cuts off the end record of 22 bytes and a part of the directory. The "PK" at the beginning
  // remains, hence "damaged" and not "noArchive".
  await expect(open(packed.slice(0, -30))).rejects.toMatchObject({ reason: 'damaged' })
  await expect(open(locked)).rejects.toMatchObject({ reason: 'locked' })
  await expect(open(foreign)).rejects.toMatchObject({ reason: 'foreign' })
  await expect((await open(spoilt))[0]?.unpack()).rejects.toMatchObject({ reason: 'damaged' })
})

it('leaves out only what has a password or is a mere link, and unpacks long files as well as short ones', async () => {
  // 12 * 100,000 characters are more than the 2 ** 20 bytes up to which entries are unpacked
  // without a stream.
  const long = 'Long words. '.repeat(100_000)
  const secret = strToU8('Secret')
  const packed = zipSync({
    'a.md': [secret, { level: 0 }],
    'long.md': strToU8(long),
    'empty.md': strToU8(''),
    'link.md': [strToU8('long.md'), { os: 3, attrs: 0o120777 << 16 }],
  })
  const stored = 'PK\u0001\u0002\u0014\0\u0014\0'
  // The four zeros are flags and method 0, so only the stored `a.md` matches; the others are
  // deflated. One readable entry is enough for the archive to open.
  const locked = renamed(packed, `${stored}\0\0\0\0`, [...strToU8(`${stored}\u0001\0\0\0`)])
  const [diary, whole, empty, link] = await openZipArchive(new Blob([locked as BlobPart]))
  await expect(diary?.read()).rejects.toMatchObject({ reason: 'locked' })
  await expect(link?.read()).rejects.toMatchObject({ reason: 'foreign' })
  expect(strFromU8((await whole?.read()) as Uint8Array) === long).toBe(true)
  expect((await whole?.unpack())?.size).toBe(long.length)
  expect((await empty?.read())?.length).toBe(0)
})
