/*
 * Checks two sides of reading documents: that a Word list keeps its numbers on the way to
 * Markdown, and that content which inflates too far is refused before a reader sees it. The first
 * test writes a changed .docx to a temporary folder and reads it through the real worker. The
 * second calls `inflatesBeyondLimit` directly on hand-made bytes, so it needs neither files nor a
 * worker.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { deflateSync } from 'node:zlib'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { expect, it } from 'vitest'
import { wordWith } from '../tests/testDocuments'
import { readDocumentMarkdown } from './documentText'
import { inflatesBeyondLimit } from './unpackedDocuments'

it('keeps the numbers of a list in a Word document that a paragraph interrupts', async () => {
  const w = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'
  const parts = unzipSync(wordWith(''))
  const step = (text: string) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`
  // "Hot" has no `w:numPr`, so it splits the list in two. Plain HTML lists would start again
  // there, and "Close" would become 1 instead of 3.
  const lines = `${step('Open')}${step('Turn')}<w:p><w:r><w:t>Hot</w:t></w:r></w:p>${step('Close')}`
  const document = strFromU8(parts['word/document.xml'] as Uint8Array)
  // The greedy pattern replaces everything from the first plain `<w:p>` to the last `</w:p>`.
  // Number 1 in the steps leads to abstract list 0, which counts in decimals from 1 and writes
  // them as "1.".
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
  // The path has no extension on purpose of the call below: the kind of document comes from the
  // file name passed with it.
  const path = join(await mkdtemp(join(tmpdir(), 'sorna-documents-')), 'steps')
  await writeFile(path, file)
  expect(await readDocumentMarkdown(path, 'steps.docx')).toBe('1. Open\n2. Turn\n\nHot\n\n3. Close')
  await rm(dirname(path), { recursive: true })
})

it('refuses documents whose text inflates beyond the limit, but ignores the size of pictures', async () => {
  // 70 MiB of one repeated character deflate to a tiny fraction of that, so the packed size says
  // nothing about the danger.
  const flood = Buffer.alloc(70 * 2 ** 20, ' ')
  const packed = deflateSync(flood)
  // Objects are numbered from 4, so that `page` can point to the first stream as `4 0 R`. There is
  // no header or cross-reference table, so the check has only the objects to go by.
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
  expect(await inflatesBeyondLimit('pdf', pdf('/Filter/FlateDecode'))).toBe(true)
  const picture = '/Subtype/Image/Filter/FlateDecode'
  // Left open after `/Contents`, so that each case adds its own value and the closing `>>`. Object
  // 4 is already a picture in the resources; only `/Contents` decides whether it is page content
  // too.
  const page = '3 0 obj\n<</Type/Page/Resources<</XObject<</A 4 0 R>>>>/Contents'
  expect(await inflatesBeyondLimit('pdf', pdf(picture, { count: 2, page: `${page} 9 0 R>>` }))).toBe(false)
  // Each case is a way to pass off page content as a picture or to hide the compression. In PDF
  // names `#6F` is "o", `#65` is "e" and `#70` is "p", so `C#6Fnt#65nts` means `Contents`. A `%`
  // comment ends with its line, so there the content is `4 0 R`.
  const floods = {
    'an image that is also the content of a page': pdf(picture, { page: `${page} 4 0 R>>` }),
    'the same in an array': pdf(picture, { page: `${page} 9 0 R>>\nendobj\n9 0 obj\n[8 0 R 4 0 R]` }),
    'the same with an escaped name': pdf(picture, { page: `${page.replace('Contents', 'C#6Fnt#65nts')} 4 0 R>>` }),
    'the same after a comment': pdf(picture, { page: `${page}% 9 0 R\n4 0 R>>` }),
    'a form with two subtypes': pdf(`${picture}/Subty#70e/Form`),
    'compressed twice': pdf('/Filter[/FlateDecode/FlateDecode]', { bytes: deflateSync(packed) }),
    'in hexadecimal': pdf('/Filter[/ASCIIHexDecode/FlateDecode]', { bytes: Buffer.from(`${packed.toString('hex')}>`) }),
  }
  for (const [name, file] of Object.entries(floods)) expect(await inflatesBeyondLimit('pdf', file), name).toBe(true)
  expect(await inflatesBeyondLimit('docx', word('word/footnotes.xml'))).toBe(true)
  // Differs from the line above only in the name of the large entry, so the name alone decides
  // what counts.
  expect(await inflatesBeyondLimit('docx', word('word/media/image1.bmp'))).toBe(false)
})
