import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { deflateSync } from 'node:zlib'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { expect, it } from 'vitest'
import { wordWith } from '../tests/testDocuments'
import { documentMarkdown } from './documentText'
import { unpacksToTooMuch } from './unpackedDocuments'

it('the steps of a Word document keep their numbers, also behind a warning between them', async () => {
  const w = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'
  const parts = unzipSync(wordWith(''))
  const step = (text: string) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`
  const lines = `${step('Open')}${step('Turn')}<w:p><w:r><w:t>Hot</w:t></w:r></w:p>${step('Close')}`
  const document = strFromU8(parts['word/document.xml'] as Uint8Array)
  const file = zipSync({
    ...parts,
    'word/document.xml': strToU8(document.replace(/<w:p>.*<\/w:p>/, lines)),
    'word/numbering.xml': strToU8(
      `<w:numbering xmlns:w="${w}"><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="%1."/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
    ),
    'word/_rels/document.xml.rels': strToU8(
      '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="n" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/numbering" Target="numbering.xml"/></Relationships>',
    ),
  })
  const path = join(await mkdtemp(join(tmpdir(), 'sorna-documents-')), 'steps')
  await writeFile(path, file)
  expect(await documentMarkdown(path, 'steps.docx')).toBe('1. Open\n2. Turn\n\nHot\n\n3. Close')
  await rm(dirname(path), { recursive: true })
})

it('a small document that unpacks to a flood is not read, whatever its pictures hold', async () => {
  const flood = Buffer.alloc(70 * 2 ** 20, ' ')
  const packed = deflateSync(flood)
  const pdf = (about: string, { count = 1, bytes = packed, page = '' } = {}) =>
    Buffer.concat([
      ...Array.from({ length: count }, (_, index) => [
        Buffer.from(`${index + 4} 0 obj\n<</Length ${bytes.length}${about}>>\nstream\r\n`),
        bytes,
        Buffer.from('\nendstream\nendobj\n'),
      ]).flat(),
      Buffer.from(page),
    ])
  const word = (name: string) => Buffer.from(zipSync({ 'word/document.xml': strToU8('<w:document/>'), [name]: flood }))
  expect(await unpacksToTooMuch('pdf', pdf('/Filter/FlateDecode'))).toBe(true)
  const picture = '/Subtype/Image/Filter/FlateDecode'
  const page = '3 0 obj\n<</Type/Page/Resources<</XObject<</A 4 0 R>>>>/Contents'
  expect(await unpacksToTooMuch('pdf', pdf(picture, { count: 2, page: `${page} 9 0 R>>` }))).toBe(false)
  const floods = {
    'a picture that a page is written in': pdf(picture, { page: `${page} 4 0 R>>` }),
    'the same by a list': pdf(picture, { page: `${page} 9 0 R>>\nendobj\n9 0 obj\n[8 0 R 4 0 R]` }),
    'the same in other letters': pdf(picture, { page: `${page.replace('Contents', 'C#6Fnt#65nts')} 4 0 R>>` }),
    'the same behind a remark': pdf(picture, { page: `${page}% 9 0 R\n4 0 R>>` }),
    'a drawing that calls itself a picture first': pdf(`${picture}/Subty#70e/Form`),
    'packed twice': pdf('/Filter[/FlateDecode/FlateDecode]', { bytes: deflateSync(packed) }),
    'in letters': pdf('/Filter[/ASCIIHexDecode/FlateDecode]', { bytes: Buffer.from(`${packed.toString('hex')}>`) }),
  }
  for (const [name, file] of Object.entries(floods)) expect(await unpacksToTooMuch('pdf', file), name).toBe(true)
  expect(await unpacksToTooMuch('docx', word('word/footnotes.xml'))).toBe(true)
  expect(await unpacksToTooMuch('docx', word('word/media/image1.bmp'))).toBe(false)
})
