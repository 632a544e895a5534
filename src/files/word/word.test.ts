/*
 * Tests the way from a note to a Word file and back. Notes are turned into an intermediate
 * document, written as a zip of XML parts and, in the round trip, read again; other tests stop
 * halfway and look at the intermediate document or the raw XML. Files of foreign origin are built
 * by hand as small zips, so that numbering, text boxes and harmful archives can be tried without
 * real documents. The helpers at the top build note nodes, export them and boil blocks down to
 * short strings for comparison.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { RichTextNode } from '@/content/formats'
import { exportNoteAsDocx, parseNoteContent } from './exportNoteAsDocx'
import { formatCount } from './numbering'
import { readDocxToIr } from './readDocx'
import { richTextToWordIr } from './richTextToWordIr'
import type { WordBlock } from './wordIr'
import { irToDocx } from './writeDocx'

const text = (value: string, ...marks: NonNullable<RichTextNode['marks']>) => ({ type: 'text', text: value, marks })
const p = (...content: RichTextNode[]) => ({ type: 'paragraph', content })
/**
 * Makes a list item with a single block of the given type around the content; items with nested
 * lists are written out by hand instead.
 */
const items = (type: string, ...content: RichTextNode[]) => ({ type: 'listItem', content: [{ type, content }] })

const bytesOf = (blob: Blob) =>
  new Promise<Uint8Array>((resolve) => {
    const reader = new FileReader()
    reader.onload = () => resolve(new Uint8Array(reader.result as ArrayBuffer))
    reader.readAsArrayBuffer(blob)
  })

/** Exports a note and returns the parts of the Word file. */
async function write(...content: RichTextNode[]) {
  const png = new Blob([new Uint8Array([0x89, 0x50, 0x4e, 0x47, 1, 2, 3, 4])], { type: 'image/png' })
  // An address with "lost" in it yields null, like a picture that cannot be loaded. All others
  // yield the same bytes at 400 by 200 pixels, which the size checks below build on.
  const document = await richTextToWordIr(
    { type: 'doc', content },
    { loadPicture: async (address) => (address.includes('lost') ? null : { blob: png, width: 400, height: 200 }) },
  )
  const bytes = await bytesOf(await irToDocx(document))
  const parts = unzipSync(bytes)
  const partOf = (path: string) => strFromU8(parts[path] as Uint8Array)
  return { bytes, parts, xml: partOf('word/document.xml'), partOf }
}

/**
 * Boils a block down to what the tests compare. A hyperlink shows its address and not its text,
 * and a picture becomes a sign. A table becomes rows of cells, with the blocks of a cell joined by
 * "/" and a span added, as in "tall×2". Properties such as heading level or bold are lost here, so
 * they need checks of their own.
 */
const said = (block: WordBlock): string | string[][] =>
  block.type === 'paragraph'
    ? (block.list ? `${block.list.marker} ` : '') +
      block.runs.map((item) => (item.type === 'run' ? item.text : item.type === 'image' ? '🖼' : item.href)).join('')
    : block.rows.map(({ cells }) =>
        cells.map(({ body, rowSpan }) => body.map(said).join('/') + (rowSpan > 1 ? `×${rowSpan}` : '')),
      )

it('preserves a note that is exported to Word and imported again', async () => {
  // Replaces the browser function with a fixed address, so that reading pictures does not depend
  // on the test environment having it.
  URL.createObjectURL = () => 'blob:picture'
  const list = (...lines: string[]) => ({
    type: 'orderedList',
    content: lines.map((line) => items('paragraph', text(line))),
  })
  const cell = (value: string, attrs = {}) => ({ type: 'tableCell', attrs, content: [p(text(value))] })
  // The second row has one cell only, since "tall" reaches down into its first column.
  const table = {
    type: 'table',
    content: [
      { type: 'tableRow', content: [cell('tall', { rowspan: 2 }), cell('b')] },
      { type: 'tableRow', content: [cell('c')] },
    ],
  }
  // The same table comes twice in a row on purpose, and the last definition belongs to a footnote
  // that nothing refers to.
  const { bytes } = await write(
    { type: 'heading', attrs: { level: 2 }, content: [text('中文 & <标题> 🙂')] },
    list('one', 'two'),
    p(text('between')),
    { ...list('anew'), attrs: { start: 5 } },
    {
      type: 'orderedList',
      content: [
        { type: 'listItem', content: [p(text('outer')), list('inner', 'second')] },
        { type: 'listItem', content: [p(text('next')), list('anew')] },
        items('paragraph', text('last')),
      ],
    },
    { type: 'taskList', content: [{ type: 'taskItem', attrs: { checked: true }, content: [p(text('done'))] }] },
    p(text('bell\u0007 and half \ud83d a sign\nnext'), { type: 'mathInline', attrs: { latex: 'x^2' } }),
    p(text('page', { type: 'link', attrs: { href: 'https://example.org/a b' } })),
    p({ type: 'image', attrs: { src: '/api/attachments/1', width: 200 } }, { type: 'image', attrs: { src: '/lost' } }),
    table,
    table,
    p(
      { type: 'image', attrs: { src: '/1' }, marks: [{ type: 'link', attrs: { href: 'https://example.org/' } }] },
      { type: 'footnoteReference', attrs: { identifier: 'why' } },
    ),
    { type: 'footnoteDefinition', attrs: { identifier: 'why', content: 'It **is**' } },
    { type: 'footnoteDefinition', attrs: { identifier: 'alone', content: 'nobody asks' } },
  )
  const [section] = (await readDocxToIr(bytes)).sections
  expect(section?.body.map(said)).toEqual([
    '中文 & <标题> 🙂',
    '1. one',
    '2. two',
    'between',
    '5. anew',
    '1. outer',
    '1. inner',
    '2. second',
    '2. next',
    '1. anew',
    '3. last',
    '  ☑ done',
    'bell and half  a sign\nnextx^2',
    'https://example.org/a%20b',
    '🖼[picture: /lost]',
    [['tall×2', 'b'], ['c']],
    '',
    [['tall×2', 'b'], ['c']],
    '',
    'https://example.org/1',
    '[2] nobody asks',
    '',
    '1 It is',
  ])
  // The string for this block shows only the address, so this makes sure that the picture is still
  // inside the link. The empty object stands for the footnote number, because the lengths of the
  // arrays must match too.
  expect(section?.body[19]).toMatchObject({ runs: [{ type: 'hyperlink', runs: [{ type: 'image' }] }, {}] })
  expect(section?.body[0]).toMatchObject({ headingLevel: 2 })
  // 200 pixels are 150 points at 0.75 points each. The height is not given in the note and follows
  // the 400 by 200 picture: 100 pixels, or 75 points.
  expect(section?.body[14]).toMatchObject({ runs: [{ widthPt: 150, heightPt: 75 }, {}] })
})

it('exports a Markdown note, with links to private notes and files as plain text', async () => {
  const file = '/api/attachments/5a1b2c3d-0000-4000-8000-000000000000'
  const source = `# Plan\n\n3. **three** [here](${file})\n4. [old.pdf](${file})\n\n| Name | Sum |\n|---|--:|\n| a | 1 |`
  const document = await richTextToWordIr(parseNoteContent(source, 'markdown'), { nameFile: async () => 'new.pdf' })
  const [heading, three, , table] = document.sections[0]?.body ?? []
  // Both items show "1." although the list begins at 3: before a file is written and read back,
  // the start is found in list.start, checked below. A link would show its address here, so "here
  // (new.pdf)" proves plain text.
  expect(document.sections[0]?.body.slice(0, 3).map(said)).toEqual(['Plan', '1. three here (new.pdf)', '1. old.pdf'])
  expect(heading).toMatchObject({ headingLevel: 1 })
  expect(three).toMatchObject({ list: { start: 3 }, runs: [{ props: { bold: true } }, {}, {}] })
  // The "--:" in the Markdown source must reach the second cell of the body row as right
  // alignment.
  expect(table).toMatchObject({ rows: [{ isHead: true }, { cells: [{}, { body: [{ alignment: 'right' }] }] }] })
})

it('stores identical images once, and limits them to the width of the page or cell', async () => {
  const picture = (src: string, attrs = {}) => p({ type: 'image', attrs: { src, ...attrs } })
  const cells = [picture('/a'), p(text('words as long as those'))].map((line) => ({
    type: 'tableCell',
    content: [line],
  }))
  const table = { type: 'table', content: [{ type: 'tableRow', content: cells }] }
  const { parts, xml } = await write(picture('/a'), picture('/b', { width: 4000 }), table)
  expect(Object.keys(parts).filter((path) => path.includes('media'))).toEqual(['word/media/image1.png'])
  // A pixel is 9525 units, so 400 pixels give 3810000. The picture of 4000 pixels is cut to
  // 5727700, which is 451 points of 12700 units; half of that, 225.5, is rounded to 226 points, or
  // 2870200. In the cell, the width must fall below the natural 3810000 but not under 3000000.
  expect(xml.match(/<wp:extent [^>]*>/g)).toEqual([
    '<wp:extent cx="3810000" cy="1905000"/>',
    '<wp:extent cx="5727700" cy="2870200"/>',
    expect.stringMatching(/cx="3[0-7]\d{5}"/),
  ])
})

it('reads numbers, headings and merged cells of other documents like Word', async () => {
  const w = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"'
  const item = (level: number) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="7"/></w:numPr></w:pPr><w:r><w:t>x</w:t></w:r></w:p>`
  const level = (at: number, format: string, label: string) =>
    `<w:lvl w:ilvl="${at}"><w:numFmt w:val="${format}"/><w:lvlText w:val="${label}"/></w:lvl>`
  // Style "b" has a name of its own and is a heading only through "a", on which it is based. Style
  // "c" carries the numbering itself, at the second level of list 7. List 8 has no levels: its
  // definition points to style "c", and the levels have to be found from there.
  const file = (body: string) =>
    zipSync({
      'word/document.xml': strToU8(`<w:document ${w}><w:body>${body}</w:body></w:document>`),
      'word/styles.xml': strToU8(
        `<w:styles ${w}><w:style w:styleId="a"><w:name w:val="标题 1"/></w:style><w:style w:styleId="b"><w:name w:val="Mine"/><w:basedOn w:val="a"/></w:style><w:style w:styleId="c"><w:pPr><w:numPr><w:ilvl w:val="1"/><w:numId w:val="7"/></w:numPr></w:pPr></w:style></w:styles>`,
      ),
      'word/numbering.xml': strToU8(
        `<w:numbering ${w}><w:abstractNum w:abstractNumId="0">${level(0, 'upperRoman', '%1.')}${level(1, 'lowerLetter', '%1.%2)')}</w:abstractNum><w:abstractNum w:abstractNumId="1"><w:numStyleLink w:val="c"/></w:abstractNum><w:num w:numId="7"><w:abstractNumId w:val="0"/></w:num><w:num w:numId="8"><w:abstractNumId w:val="1"/></w:num></w:numbering>`,
      ),
    })
  const heading = '<w:p><w:pPr><w:pStyle w:val="b"/></w:pPr></w:p>'
  const styled = '<w:p><w:pPr><w:pStyle w:val="c"/></w:pPr></w:p>'
  // Moves a first-level item from list 7 to list 8.
  const linked = item(0).replace('"7"', '"8"')
  const { sections } = await readDocxToIr(file(heading + [0, 1, 1, 0, 1].map(item).join('') + styled + linked))
  // The second level repeats the first in its label, hence "I.a)", and starts again at "a" after
  // "II.". The styled paragraph has no number in its own properties, yet goes on with "II.b)". The
  // last item takes the Roman format from list 7 but counts for itself, so it is "I." and not
  // "III.".
  expect(
    sections[0]?.body.map((block) => block.type === 'paragraph' && (block.list?.marker ?? block.headingLevel)),
  ).toEqual([1, 'I.', 'I.a)', 'I.b)', 'II.', 'II.a)', 'II.b)', 'I.'])
  await expect(readDocxToIr(file('<w:p>'))).rejects.toThrow('OPC: XML parse error in word/document.xml')
})

it.each([
  ['chineseCountingThousand', [1, 10, 12, 20, 105, 110], '一 十 十二 二十 一百零五 一百一十'],
  ['lowerLetter', [1, 26, 27], 'a z aa'],
  ['none', [1, 2], ' '],
])('writes list numbers of the format "%s"', (format, counts, expected) => {
  // The format is passed in lower case, as formatCount is given it here for every row. After "z"
  // for 26 comes "aa" for 27. In Chinese, 10 is written without a leading one but 110 with it, and
  // 105 needs a zero in the gap. "none" gives two empty strings, so only the joining space is
  // left.
  expect(counts.map((count) => formatCount(count, format.toLowerCase())).join(' ')).toBe(expected)
})

it('shows text boxes and images of all formats in the preview', async () => {
  URL.createObjectURL = () => 'blob:picture'
  // Each prefix is bound to its own name instead of the real namespace address, so the reader must
  // get by without the real ones.
  const names = ['w', 'mc', 'wps', 'wp', 'a', 'v', 'r'].map((name) => `xmlns:${name}="${name}"`).join(' ')
  const run = (content: string) => `<w:r><w:t>${content}</w:t></w:r>`
  const box = `<w:txbxContent><w:p>${run('in a box')}</w:p></w:txbxContent>`
  // Holds the same content in a newer and an older form, of which a reader should show one.
  const either = (choice: string, fallback: string) =>
    `<w:r><mc:AlternateContent><mc:Choice Requires="wps">${choice}</mc:Choice><mc:Fallback>${fallback}</mc:Fallback></mc:AlternateContent></w:r>`
  const old = '<w:pict><v:shape style="width:30pt;height:20pt"><v:imagedata r:id="p"/></v:shape></w:pict>'
  const body = [
    `<w:p>${either(`<w:drawing><wp:anchor><wps:txbx>${box}</wps:txbx></wp:anchor></w:drawing>`, `<w:pict><v:textbox>${box}</v:textbox></w:pict>`)}</w:p>`,
    `<w:p>${either('<w:drawing><wp:inline/></w:drawing>', old)}${run('beside')}</w:p>`,
    `<w:sdt><w:sdtContent><w:p><w:ins>${run('kept')}</w:ins></w:p></w:sdtContent></w:sdt>`,
  ].join('')
  const file = zipSync({
    'word/document.xml': strToU8(`<w:document ${names}><w:body>${body}</w:body></w:document>`),
    'word/_rels/document.xml.rels': strToU8(
      '<Relationships><Relationship Id="p" Type="image" Target="media/a.png"/></Relationships>',
    ),
    'word/media/a.png': new Uint8Array([1]),
  })
  const { sections } = await readDocxToIr(file)
  // The text box comes out as a table with one cell, and its text appears once although both forms
  // hold it. In the second paragraph the newer form is empty, so the older picture is taken.
  // Inserted text inside a content control is kept.
  expect(sections[0]?.body.map(said)).toEqual([[['in a box']], '🖼beside', 'kept'])
})

it('rejects zip bombs, even with false size declarations', async () => {
  // 90 million zero bytes shrink to a small archive, so the size of the file itself gives no
  // warning.
  const bomb = zipSync({ 'word/document.xml': new Uint8Array(90e6) })
  await expect(readDocxToIr(bomb)).rejects.toMatchObject({ exceededLimit: { code: 'XML_TOO_LARGE' } })
  const view = new DataView(bomb.buffer)
  // Looks for the signature that opens an entry in the central directory of the zip. The bound
  // keeps the four-byte read inside the buffer.
  const entry = bomb.findIndex((_, index) => index + 4 < bomb.length && view.getUint32(index, true) === 0x02014b50)
  // The unpacked size stands 24 bytes into that entry, in little-endian order. With 1000 declared
  // in place of 90 million, the declared size no longer exceeds a limit, and the file has to be
  // refused as damaged instead.
  view.setUint32(entry + 24, 1000, true)
  await expect(readDocxToIr(bomb)).rejects.toThrow('damaged')
})

it('writes the titles of linked notes, and reports missing images', async () => {
  // Answers for any note with the same title, so no server is needed.
  vi.spyOn(api, 'resolveNoteLink').mockResolvedValue({ note: { id: 'n', title: 'Garden' }, block: null })
  const link = '[[note:11111111-1111-4111-8111-111111111111]]'
  const markdown = `see ${link}[^1] ![](/lost.png)\n\n[^1]: ${link}, ${link}`
  const onPictureLost = vi.fn()
  const document = await exportNoteAsDocx(markdown, 'Plan', undefined, { contentFormat: 'markdown', onPictureLost })
  const parts = unzipSync(await bytesOf(document))
  expect(strFromU8(parts['word/document.xml'] as Uint8Array)).toContain('Garden')
  // Two matches show that each link in the footnote got its title, not just the first.
  expect(strFromU8(parts['word/footnotes.xml'] as Uint8Array).match(/Garden/g)).toHaveLength(2)
  expect(onPictureLost.mock.calls).toEqual([['/lost.png']])
})

it('exports Markdown like its preview', async () => {
  const markdown = '<!-- ask Bob -->\n\n> [!faq]- Why?\n> So <!-- or not -->\n\n{: id="x"}'
  const document = await exportNoteAsDocx(markdown, 'Plan', undefined, { contentFormat: 'markdown' })
  const text = strFromU8(unzipSync(await bytesOf(document))['word/document.xml'] as Uint8Array)
  expect(text).toContain('Why?')
  // Quotes are escaped in XML, so the attribute has to be searched for as id=&quot;x. The check
  // for "Why?" before it keeps an empty document from passing.
  expect(text).not.toMatch(/faq|id=&quot;x|\{:|Bob|or not/)
})

it('keeps images next to wide columns at a visible size', async () => {
  // Makes nine columns; called with dashes, it gives the separator line under the head.
  const row = (cell: string, amount: string) => `| ${cell} |${` ${amount} |`.repeat(8)}`
  const source = [row('Photo', 'Depreciation'), row('-', '-'), row('![](/photo.png)', '$1,082,156.00')].join('\n')
  const { sections } = await richTextToWordIr(parseNoteContent(source, 'markdown'))
  const table = sections[0]?.body[0]
  // The first column holds little text besides the picture, so widths shared out by text alone
  // would squeeze it.
  expect(table?.type === 'table' && table.colWidths?.[0]).toBeGreaterThan(40)
})

it('does not break amounts in a table with a column for each month', async () => {
  // Covers amounts with plain spaces, with a no-break space and with commas.
  const amounts = ['12 316,76 €', '-10\u00a0742,37', '$1,082,156.00']
  const row = (name: string, amount: string) => `| ${name} |${` ${amount} |`.repeat(13)}`
  const source = [row('Item', 'May'), row('-', '-'), ...amounts.map((amount) => row('Depreciation', amount))]
  const { sections } = await richTextToWordIr(parseNoteContent(source.join('\n'), 'markdown'))
  const table = sections[0]?.body[0]
  if (table?.type !== 'table') throw new Error('no table')
  // Row 0 is the head, so row 3 holds the third amount, the one measured below.
  const run = table.rows[3]?.cells[5]?.body[0]?.runs[0]
  const letters = (run?.type === 'run' && run.props?.fontSize) || 11
  // Takes the narrowest of the amount columns, without the name column, and subtracts the margin
  // on both sides.
  const room = Math.min(...(table.colWidths ?? []).slice(1)) - 2 * (table.cellMargin ?? 0)
  // Counts 0.55 of the font size for each of the 13 characters. At size 11 that asks for more than
  // 78.65; smaller letters ask for less, so a table may also pass by shrinking its text.
  expect(room).toBeGreaterThan('$1,082,156.00'.length * letters * 0.55)
})
