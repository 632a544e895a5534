/*
 * Checks the path from a Word file to the content of a note, along with the check of a saved note
 * and the import job with its retry. Most conversion tests build a tiny package in memory, convert
 * it, and compare the HTML or the rich text that comes out; where styles or numbering matter, the
 * package is unzipped, given another part and zipped again. One test goes the whole way round,
 * from rich text to an exported document and back. No test needs a server: attachment URLs are
 * made up, and the job runs functions defined in the test.
 */
import { strToU8, unzipSync, zipSync } from 'fflate'
import { expect, it } from 'vitest'
import type { RichTextNode } from '@/content/formats'
import { richTextToWordIr } from '../word/richTextToWordIr'
import { irToDocx } from '../word/writeDocx'
import { verifySavedWordImport } from './checks'
import { convertDocx } from './convertDocx'
import {
  deriveDocxTitle,
  htmlPlainText,
  htmlToRichTextJson,
  readNoteTitle,
  replaceDocxImageSources,
  restoreNoteFormatting,
} from './importedHtml'
import {
  closeWordImportJob,
  getWordImportJob,
  reportWordImportProgress,
  retryWordImportJob,
  startWordImportJob,
} from './wordImportJob'

const office = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const w = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'

/**
 * Builds the smallest package these tests need. The body and the relations are inserted as raw
 * XML, so callers must escape special characters themselves. The media file is always included,
 * but a picture reaches it only through a relation that targets it. Its three bytes are no real
 * PNG, which is enough here because the tests compare bytes and never draw them.
 */
function docx(body: string, relations = ''): Uint8Array<ArrayBuffer> {
  return zipSync({
    '[Content_Types].xml': strToU8(
      '<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="png" ContentType="image/png"/></Types>',
    ),
    'word/_rels/document.xml.rels': strToU8(
      `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${relations}</Relationships>`,
    ),
    'word/media/a.png': new Uint8Array([1, 2, 3]),
    'word/document.xml': strToU8(
      `<w:document xmlns:w="${w}" xmlns:r="${office}" xmlns:wp="wp" xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math" xmlns:c="c" xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" xmlns:pic="http://schemas.openxmlformats.org/drawingml/2006/picture"><w:body>${body}</w:body></w:document>`,
    ),
  })
}

/**
 * A whole paragraph with one inline picture. The attribute decides where the picture comes from:
 * r:embed for a file in the package, r:link for an external address. It has no size, so tests that
 * need one insert an extent before wp:docPr.
 */
const picture = (attribute: string) =>
  `<w:p><w:r><w:drawing><wp:inline xmlns:wp="http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing"><wp:docPr id="1" descr="A dot"/><a:graphic><a:graphicData><pic:pic><pic:blipFill><a:blip ${attribute}/></pic:blipFill></pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>`

it('extracts images from the document, and fails if one is missing in the note', async () => {
  const relation = `<Relationship Id="p" Type="${office}/image" Target="media/a.png"/><Relationship Id="web" Type="${office}/image" Target="https://example.org/b.png" TargetMode="External"/>`
  const { html, images } = await convertDocx(
    docx(picture('r:embed="p"') + picture('r:embed="p"') + picture('r:link="web"'), relation),
  )
  // A picture that is used twice yields two entries with ids of their own, although both come from
  // the same file. The linked picture is not extracted.
  expect(images.map(({ id, contentType, buffer }) => [id, contentType, ...new Uint8Array(buffer)])).toEqual([
    ['docx-image-1', 'image/png', 1, 2, 3],
    ['docx-image-2', 'image/png', 1, 2, 3],
  ])
  const urls = new Map([
    ['docx-image-1', '/api/attachments/1'],
    ['docx-image-2', '/api/attachments/2'],
  ])
  // Exactly two sources are expected, so the external address must not get into the content
  // either.
  const content = htmlToRichTextJson(replaceDocxImageSources(html, urls))
  expect(content.match(/"src":"[^"]*"/g)).toEqual(['"src":"/api/attachments/1"', '"src":"/api/attachments/2"'])
  // Without a URL the replacement has to fail and name the picture, or a note could be saved with
  // a source that leads nowhere.
  urls.delete('docx-image-2')
  expect(() => replaceDocxImageSources(html, urls)).toThrow('docx-image-2')
})

it('creates plain text with one line for each block and without scripts', () => {
  const html =
    '<h2> A  title\n</h2><p>one</p><ul><li>two<ul><li>three</li></ul></li></ul><p>10<sup>2</sup><br>x</p><pre>if a:\n  b()</pre>'
  // Runs of blanks collapse and nested items get lines of their own. The superscript 2 becomes ²,
  // so that 10² doesn't read as 102, and the code loses its indentation.
  expect(htmlPlainText(html)).toBe('A title\none\ntwo\nthree\n10²\nx\nif a:\nb()')
  expect(deriveDocxTitle(html, 'file')).toBe('A title')
  // A line break within the heading becomes a blank, so the title stays on one line.
  expect(deriveDocxTitle('<h1>Garden<br>Plan</h1>', 'file')).toBe('Garden Plan')
  // Without a heading the first text is used, here cut from 80 to 60 characters. If there is no
  // text at all, as in the next check, the fallback is returned.
  expect(deriveDocxTitle(`<p>${'x'.repeat(80)}</p>`, 'file')).toHaveLength(60)
  expect(deriveDocxTitle('<p><img></p>', 'file')).toBe('file')
  expect(htmlToRichTextJson('<p><a href="javascript:alert(1)">x</a></p>')).not.toContain('javascript')
})

it('names a note after the paragraph in the style "Title", in whichever language Word runs', async () => {
  // The style is given by its id, which differs between languages, while the name in the styles
  // part stays the same. The conversion must therefore go by the name.
  const line = (style: string, content: string) => `<w:p><w:pPr><w:pStyle w:val="${style}"/></w:pPr>${content}</w:p>`
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`
  // Strips the paragraph tags and keeps the run, because paragraphs can't be nested and this
  // picture has to sit inside a styled one.
  const logo = picture('r:embed="p"').replace(/<\/?w:p>/g, '')
  const body = line('Titel', logo) + line('Titel', run('Plan')) + line('a', run('for us')) + line('b1', run('Start'))
  const file = unzipSync(docx(body, `<Relationship Id="p" Type="${office}/image" Target="media/a.png"/>`))
  // Maps each style id to its built-in name. The id "Titel" stands for "Title", and the ids "a"
  // and "b1" say nothing about their styles.
  const styles = Object.entries({ Titel: 'Title', a: 'Subtitle', b1: 'heading 1' }).map(
    ([id, name]) => `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${name}"/></w:style>`,
  )
  file['word/styles.xml'] = strToU8(`<w:styles xmlns:w="${w}">${styles.join('')}</w:styles>`)
  const { html } = await convertDocx(zipSync(file))
  // Title and heading 1 both become h1, while the subtitle stays a normal paragraph.
  expect(html).toMatch(/<h1><img [^>]+><\/h1><h1>Plan<\/h1><p>for us<\/p><h1>Start<\/h1>$/)
  // The first h1 holds just the picture and has no text, so the title comes from the second one.
  expect(deriveDocxTitle(html, 'file')).toBe('Plan')
})

it('converts footnotes, and links within the document to plain text', () => {
  // The input has a reference with its back link, as well as a link to a bookmark. The 7 belongs
  // to the anchor, whereas the label [1] is what the reader sees.
  const html = restoreNoteFormatting(
    '<p>a<sup><a href="#footnote-7" id="r">[1]</a></sup> see <a href="#_Toc1">chapter</a></p><ol><li id="footnote-7"><p>text <a href="#r">↑</a></p></li></ol>',
  )
  const { content } = JSON.parse(htmlToRichTextJson(html))
  // The identifier comes from the label, so it is 1 and not 7. The link to the bookmark loses its
  // mark, which lets its text join the text before it in a single node.
  expect(content[0].content.map((node: RichTextNode) => node.text ?? node.attrs?.identifier)).toEqual([
    'a',
    '1',
    ' see chapter',
  ])
  // The arrow that leads back to the reference is no part of the footnote's text.
  expect(content.slice(1)).toMatchObject([{ type: 'footnoteDefinition', attrs: { identifier: '1', content: 'text' } }])
})

it('reports which image is missing on the server', () => {
  const saved = { id: 'n', contentFormat: 'tiptap-json', version: 2, contentText: 'a b' } as const
  const urls = ['1', '2'].map((end) => `/api/attachments/00000000-0000-4000-8000-00000000000${end}`)
  // Holds the first URL alone, so that a check against both must notice the second.
  const content = JSON.stringify({ src: urls[0] })
  // Differences in the amount of whitespace are tolerated: "a  b" matches "a b".
  expect(verifySavedWordImport(saved, { ...saved, contentText: 'a  b', content }, urls.slice(0, 1))).toBeNull()
  expect(verifySavedWordImport(saved, { ...saved, content }, urls)).toContain(urls[1])
  // The text matches and no attachment is expected, so the version alone causes this mismatch: 3
  // was expected and 2 was saved.
  expect(verifySavedWordImport({ ...saved, version: 3 }, { ...saved, content }, [])).not.toBeNull()
})

it('lets the user retry a failed import, and runs only one at a time', async () => {
  let attempts = 0
  const file = new File(['x'], 'a.docx')
  // This promise outlives the failed attempt. It stays pending while the job shows its error, and
  // settles once a retry succeeds or the job is closed.
  const imported = startWordImportJob(file, async () => {
    attempts += 1
    // Deliberately above 100, to show that the job limits the percentage: the poll below expects
    // 100.
    reportWordImportProgress({ stage: 'save', percent: 130, message: '' })
    if (attempts === 1) throw new Error('away')
    return 'note'
  })
  await expect.poll(() => getWordImportJob()).toMatchObject({ status: 'error', error: 'away', percent: 100 })
  // A failed job still occupies the only slot until it is retried or closed, so a second import is
  // refused.
  await expect(startWordImportJob(file, async () => 'other')).rejects.toThrow()
  // Calls the same function again. This time attempts is 2, so it returns the note.
  retryWordImportJob()
  expect(await imported).toBe('note')

  const closed = startWordImportJob(file, () => Promise.reject(new Error('gone')))
  await expect.poll(() => getWordImportJob()?.status).toBe('error')
  // Closing gives up on the retry: the promise rejects with the error of the last attempt, and the
  // slot becomes free.
  closeWordImportJob()
  await expect(closed).rejects.toThrow('gone')
  expect(getWordImportJob()).toBeNull()
})

it('keeps list numbers, underlines, image sizes and the indentation of code', async () => {
  // Levels count from 0. The numId selects the numbering, so items with the same one continue the
  // same list even if other paragraphs come between them.
  const item = (level: number, text: string, numId = 1) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${numId}"/></w:numPr></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`
  const run = (text: string, props = '') => `<w:r><w:rPr>${props}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`
  // A monospaced font is the only sign of code in this document, as no code style is defined.
  const typed = '<w:rFonts w:ascii="Consolas"/>'
  // In the label, %1 stands for the number at the first level and %2 for the one at the second.
  // The optional style links the level to a paragraph style.
  const level = (at: number, format: string, label: string, style = '') =>
    `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="${format}"/>${style}<w:lvlText w:val="${label}"/></w:lvl>`
  // The underlined paragraph interrupts the first list, so "three" has to continue at 3, while
  // "anew" uses another numbering. The empty entry among the code lines becomes a paragraph
  // without a run, which must survive as a blank line.
  const body = [
    `<w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr>${run('Heads')}</w:p>`,
    item(0, 'one') + item(1, 'inner') + item(0, 'two'),
    `<w:p>${run('Warning', '<w:u w:val="single"/>')}</w:p>`,
    item(0, 'three') + item(0, 'anew', 2),
    ['if a:', '    b()', '', 'c()'].map((line) => `<w:p>${line && run(line, typed)}</w:p>`).join(''),
    `<w:p>${run('calls ')}${run('b()', typed)}</w:p>`,
    picture('r:embed="p"').replace('<wp:docPr', '<wp:extent cx="952500" cy="476250"/><wp:docPr'),
  ].join('')
  const file = unzipSync(docx(body, `<Relationship Id="p" Type="${office}/image" Target="media/a.png"/>`))
  // Numberings 1 and 2 share a definition, but 2 overrides the start with 7. Numbering 3 uses the
  // definition that is meant for headings.
  file['word/numbering.xml'] = strToU8(
    `<w:numbering xmlns:w="${w}"><w:abstractNum w:abstractNumId="0">${level(0, 'decimal', '%1.')}${level(1, 'lowerLetter', '%2)')}</w:abstractNum><w:abstractNum w:abstractNumId="1">${level(0, 'decimal', '§%1', '<w:pStyle w:val="Heading1"/>')}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num><w:num w:numId="2"><w:abstractNumId w:val="0"/><w:lvlOverride w:ilvl="0"><w:startOverride w:val="7"/></w:lvlOverride></w:num><w:num w:numId="3"><w:abstractNumId w:val="1"/></w:num></w:numbering>`,
  )
  // The heading has no numbering of its own and gets it through this style, which is where the
  // "§1" in the result comes from.
  file['word/styles.xml'] = strToU8(
    `<w:styles xmlns:w="${w}"><w:style w:type="paragraph" w:styleId="Heading1"><w:name w:val="heading 1"/><w:pPr><w:numPr><w:numId w:val="3"/></w:numPr></w:pPr></w:style></w:styles>`,
  )
  const { html } = await convertDocx(zipSync(file))
  // Paragraphs that are entirely in the code font merge into one pre, while a mixed paragraph
  // keeps inline code. Sizes are in EMU, 9525 to a pixel: 952500 by 476250 gives 100 by 50.
  expect(restoreNoteFormatting(html)).toBe(
    [
      '<h1>§1 Heads</h1><ol><li>one<ol type="a"><li>inner</li></ol></li><li>two</li></ol><p><u>Warning</u></p>',
      '<ol start="3"><li>three</li></ol><ol start="7"><li>anew</li></ol>',
      '<pre>if a:\n    b()\n\nc()</pre><p>calls <code>b()</code></p>',
      '<p><img alt="A dot" width="100" height="50" src="sorna-docx-image://docx-image-1" data-docx-image-id="docx-image-1"></p>',
    ].join(''),
  )
})

it('imports table rows as headers only if the document says so', async () => {
  const row = (text: string, header = '') =>
    `<w:tr><w:trPr>${header}</w:trPr><w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc></w:tr>`
  // The element means "on" if it has no value. The rows that switch it off also vary the quotes
  // and the way the tag is closed, so the conversion can't depend on one spelling.
  const rows = [
    row('head', '<w:tblHeader/>'),
    row('on', '<w:tblHeader w:val="1"/>'),
    row('0', '<w:tblHeader w:val="0"/>'),
    row('off', `<w:tblHeader w:val='off' />`),
    row('false', '<w:tblHeader w:val="false"></w:tblHeader>'),
    row('plain'),
  ]
  const { html } = await convertDocx(docx(`<w:tbl>${rows.join('')}</w:tbl>`))
  // Pairs each cell's tag with its first word. The paragraph tag is optional, so the check holds
  // with or without it.
  const cells = Array.from(html.matchAll(/<(t[hd])>(?:<p>)?(\w+)/g), ([, tag, text]) => `${tag} ${text}`)
  expect(cells).toEqual(['th head', 'th on', 'td 0', 'td off', 'td false', 'td plain'])
})

it('restores all blocks and their nesting from an exported note', async () => {
  const formula = (type: string, latex: string) => ({ type, attrs: { latex } })
  const line = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text }] })
  const list = (type: string, ...content: RichTextNode[]) => ({ type, content })
  const item = (text: string, ...inner: RichTextNode[]) => ({ type: 'listItem', content: [line(text), ...inner] })
  // Takes its paragraph and nested blocks from the list item and replaces the type, which must
  // come after the spread to win.
  const task = (text: string, ...inner: RichTextNode[]) => ({
    ...item(text, ...inner),
    type: 'taskItem',
    attrs: { checked: true },
  })
  const note = (identifier: string, content: string) => ({ type: 'footnoteDefinition', attrs: { identifier, content } })
  const code = (text: string, language: string) => ({
    type: 'codeBlock',
    attrs: { language },
    content: [{ type: 'text', text }],
  })
  const heading = { type: 'heading', attrs: { level: 2 }, content: [{ type: 'text', text: 'inner' }] }
  const colored = {
    type: 'text',
    text: 'red',
    marks: [
      { type: 'textStyle', attrs: { color: '#ef4444', fontSize: '28px' } },
      { type: 'highlight', attrs: { color: '#bfdbfe' } },
    ],
  }
  // A header row and a normal row, each with a left-aligned and a right-aligned cell. It is used
  // at the top level, in a quote and in a list item, so the surroundings must not change it.
  const cells = {
    type: 'table',
    content: ['tableHeader', 'tableCell'].map((type) => ({
      type: 'tableRow',
      attrs: { height: 60 },
      content: ['left', 'right'].map((align) => ({ type, attrs: { align }, content: [line(align)] })),
    })),
  }
  // Sized to the width of the page, so the widths are kept.
  const chosen = {
    type: 'table',
    content: [
      {
        type: 'tableRow',
        content: [200, 401].map((width) => ({ type: 'tableCell', attrs: { colwidth: [width] }, content: [line('x')] })),
      },
    ],
  }
  // The order is part of the test. Neighbours of the same kind, such as two quotes or two code
  // blocks, must not merge, and lists must keep their nesting inside other blocks. Lists that
  // start elsewhere keep the number and the type: "c" is the third letter, so its start is 3.
  // Footnote 1 is referenced twice but defined once.
  const content = [
    { type: 'paragraph', content: [{ type: 'text', text: 'so ' }, formula('mathInline', 'a < "b"')] },
    formula('mathBlock', '\\frac{1}{2}'),
    ...['said', 'answered'].map((text) => ({ type: 'blockquote', content: [line(text)] })),
    { type: 'blockquote', content: [line('[!warning] Careful'), line('hot')] },
    ...['a()\n\nb()', 'c()'].map((text) => ({ type: 'codeBlock', content: [{ type: 'text', text }] })),
    formula('mathBlock', 'between'),
    code('d()', 'js'),
    { type: 'paragraph', content: [{ type: 'text', text: 'npm', marks: [{ type: 'code' }] }] },
    list('bulletList', item('bullet', list('bulletList', item('inner')), list('taskList', task('below it')))),
    { type: 'blockquote', content: [list('orderedList', item('quoted below a list')), cells] },
    chosen,
    list('taskList', task('done', list('taskList', task('part of it')), list('bulletList', item('remark')))),
    list('orderedList', item('one', list('orderedList', item('a'), item('b'))), item('two'), item('three')),
    { type: 'horizontalRule' },
    {
      type: 'blockquote',
      content: [line('outer'), { type: 'blockquote', content: [heading, code('let a', 'js')] }, line('outer')],
    },
    { type: 'blockquote', content: [line('[!tip]'), line('so')] },
    {
      ...list(
        'orderedList',
        item('step', line('more of it'), code('a()', 'python'), code('b()', 'bash'), cells, line('and on')),
        item('next', { type: 'blockquote', content: [list('bulletList', item('quoted'))] }),
      ),
    },
    { type: 'paragraph', attrs: { textAlign: 'center' }, content: [colored] },
    { ...line('moved'), attrs: { textAlign: 'justify', indent: 2, lineHeight: '1.8' } },
    { type: 'paragraph' },
    list('orderedList', {
      type: 'listItem',
      content: [{ ...line('two  blanks'), attrs: { textAlign: 'center', lineHeight: '2' } }],
    }),
    { ...heading, attrs: { level: 2, indent: 1 } },
    cells,
    line('A remark'),
    { ...list('orderedList', item('four')), attrs: { start: 4 } },
    line('Another'),
    { ...list('orderedList', item('none'), item('first')), attrs: { start: 0 } },
    line('By letters'),
    { ...list('orderedList', item('c'), item('d')), attrs: { start: 3, type: 'a' } },
    line('As Romans'),
    { ...list('orderedList', item('ii')), attrs: { start: 2, type: 'i' } },
    {
      type: 'paragraph',
      content: ['1', '2', '1'].map((identifier) => ({ type: 'footnoteReference', attrs: { identifier } })),
    },
    line('Prose that is longer than all code'),
    note('1', 'See [the *plan*](https://example.org/), 2 * 3 * 4 `npm`'),
    note('2', 'first\n\nsecond'),
  ]
  // Stands in for drawing a formula. The export needs a picture with a size, but its content
  // doesn't matter, as the formula must come back as LaTeX.
  const drawFormula = async () => ({ address: 'data:image/png;base64,iVBORw0K', width: 40, height: 20, depth: 4 })
  // Contains characters that XML has to escape, so a missing or doubled escape would change the
  // title.
  const title = 'R&D <2026>'
  const file = await irToDocx(await richTextToWordIr({ type: 'doc', content }, { title, drawFormula }))
  const bytes = await new Promise<ArrayBuffer>((resolve) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as ArrayBuffer)
    reader.readAsArrayBuffer(file)
  })
  const { html, images, properties } = await convertDocx(new Uint8Array(bytes))
  // The formula pictures must not come back as images, or an import would upload them as
  // attachments.
  expect(images).toEqual([])
  expect(readNoteTitle(properties)).toBe(title)
  // A title in the properties counts only if the document is marked as an exported note. Otherwise
  // the result is empty, and the import derives a title from the text.
  expect(readNoteTitle(properties.replace('>Sorna Note<', '>Somebody<'))).toBe('')
  expect(readNoteTitle('')).toBe('')
  // Additional attributes are ignored by this comparison, but arrays must have the same length, so
  // a lost or added block fails.
  expect(JSON.parse(htmlToRichTextJson(restoreNoteFormatting(html))).content).toMatchObject(content)
})

it('adds indented paragraphs to the list item above, unless all text is indented like this', async () => {
  const item = (text: string) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`
  // Has no numbering, only the indent of its style. That indent equals the one of the list text,
  // which makes the paragraph look like a part of the item.
  const below = (text: string) => `<w:p><w:pPr><w:pStyle w:val="L"/></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`
  const start = '<w:p><w:r><w:t>text</w:t></w:r></w:p>'
  // The first document starts with text that isn't indented, so the indent of "of a" stands out
  // and ties it to the item. In the second, all text outside the list has the same indent, which
  // therefore says nothing.
  const reading = [start + item('a') + below('of a') + item('b'), below('text') + item('a') + below('text')].map(
    async (body) => {
      const file = unzipSync(docx(body))
      const part = (name: string, content: string) => strToU8(`<w:${name} xmlns:w="${w}">${content}</w:${name}>`)
      // The text of an item starts at 720 twips, half an inch, the same value as in the paragraph
      // style below.
      const level =
        '<w:lvl w:ilvl="0"><w:numFmt w:val="decimal"/><w:lvlText w:val="%1."/><w:pPr><w:ind w:left="720" w:hanging="360"/></w:pPr></w:lvl>'
      file['word/numbering.xml'] = part(
        'numbering',
        `<w:abstractNum w:abstractNumId="0">${level}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`,
      )
      file['word/styles.xml'] = part(
        'styles',
        '<w:style w:type="paragraph" w:styleId="L"><w:name w:val="List Paragraph"/><w:pPr><w:ind w:left="720"/></w:pPr></w:style>',
      )
      return restoreNoteFormatting((await convertDocx(zipSync(file))).html)
    },
  )
  // In the first result the list goes on after the added paragraph, so "b" stays in the same list.
  // In the second, the text after the list remains outside.
  expect(await Promise.all(reading)).toEqual([
    '<p>text</p><ol><li>a<p>of a</p></li><li>b</li></ol>',
    '<p>text</p><ol><li>a</li></ol><p>text</p>',
  ])
})

it('imports formulas, checkboxes and rotated images, and reports unsupported content', async () => {
  const m = (tag: string, content: string) => `<m:${tag}>${content}</m:${tag}>`
  // Each sign is a math run with the font that Word uses for formulas. It must not be mistaken for
  // formatted text.
  const sign = (text: string) => m('r', `<w:rPr><w:rFonts w:ascii="Cambria Math"/></w:rPr>${m('t', text)}`)
  const math = (content: string) => m('oMath', content)
  const words = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`
  const line = (...parts: string[]) => `<w:p>${parts.join('')}</w:p>`
  // The content is always "x", so the expected ☐ and ☒ can only come from the checked value.
  const box = (value: number) =>
    `<w:sdt><w:sdtPr><w14:checkbox xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml"><w14:checked w14:val="${value}"/></w14:checkbox></w:sdtPr><w:sdtContent>${words('x')}</w:sdtContent></w:sdt>`
  // A sum with limits below and above, whose operand is an x with an index: ∑_{i=1}^{n}x_{i}.
  const sum = m(
    'nary',
    `<m:naryPr><m:chr m:val="∑"/></m:naryPr>${m('sub', sign('i=1'))}${m('sup', sign('n'))}${m('e', m('sSub', m('e', sign('x')) + m('sub', sign('i'))))}`,
  )
  // The delimiter names no characters, so the default parentheses apply, here around a fraction.
  const half = m('d', m('e', m('f', m('num', sign('1')) + m('den', sign('2x')))))
  // The degree is present but empty and hidden, so the result must be a plain \sqrt{2}.
  const root = m('rad', `<m:radPr><m:degHide m:val="1"/></m:radPr><m:deg/>${m('e', sign('2'))}`)
  const limit = m(
    'func',
    m(
      'fName',
      m('limLow', m('e', `<m:r><m:rPr><m:sty m:val="p"/></m:rPr><m:t>lim</m:t></m:r>`) + m('lim', sign('x→0'))),
    ) + m('e', sign('f')),
  )
  // Angles are in 60,000ths of a degree, so 5400000 is 90. The $& puts the matched closing tag
  // back, with the shape properties after it.
  const turned = picture('r:embed="p"')
    .replace('<wp:docPr', '<wp:extent cx="952500" cy="476250"/><wp:docPr')
    .replace('</pic:blipFill>', '$&<pic:spPr><a:xfrm rot="5400000" flipH="1"/></pic:spPr>')
  // Each entry is one block, and the checks of the content below rely on these positions. The
  // second picture is cropped by a quarter at the left and turned by 30 degrees, which a note
  // can't show. The chart, the reading above the Chinese word and the comment are there to be
  // counted as omitted.
  const body = [
    line(words('The force is '), math(sign('F=m') + sign('a')), words(', mind!')),
    line(math(m('sSup', m('e', sign('x')) + m('sup', sign('2'))))),
    line(m('oMathPara', math(sum + half))),
    line(math(root + limit)),
    line(box(0), words(' buy')),
    line(box(1), words(' done')),
    turned,
    picture('r:embed="p"')
      .replace('</pic:blipFill>', '<a:srcRect l="25000"/>$&<pic:spPr><a:xfrm rot="1800000"/></pic:spPr>')
      .replace('<wp:docPr', '<wp:extent cx="952500" cy="476250"/><wp:docPr'),
    line('<w:r><w:drawing><c:chart r:id="c"/></w:drawing></w:r>'),
    line(
      words('我有'),
      `<w:r><w:ruby><w:rubyPr/><w:rt>${words('rènwu')}</w:rt><w:rubyBase>${words('任务')}</w:rubyBase></w:ruby></w:r>`,
      `<w:dir w:val="rtl">${words(' שלום')}</w:dir><w:r><w:commentReference w:id="0"/></w:r>`,
    ),
  ]
  const relation = `<Relationship Id="p" Type="${office}/image" Target="media/a.png"/>`
  const { html, omittedContent } = await convertDocx(docx(body.join(''), relation).slice() as Uint8Array<ArrayBuffer>)
  const whole = restoreNoteFormatting(html)
  // Formulas appear as LaTeX. The word keeps its base text and loses the reading, and the pictures
  // and the chart leave no empty lines.
  expect(htmlPlainText(whole)).toBe(
    'The force is F=ma, mind!\nx^{2}\n∑_{i=1}^{n}x_{i}\\left(\\frac{1}{2x}\\right)\n\\sqrt{2}\\operatorname*{lim}_{x→0}f\n☐ buy\n☒ done\n我有任务 שלום',
  )
  const urls = new Map([1, 2].map((number) => [`docx-image-${number}`, `/${number}`]))
  // Marks the second picture as one that the browser can't display, so a link must take its place.
  const unshown = new Map([['docx-image-2', new File(['scan'], 'scan.tiff')]])
  const { content } = JSON.parse(htmlToRichTextJson(replaceDocxImageSources(whole, urls, unshown)))
  // Two neighbouring runs, "F=m" and "a", form a single formula. It stays inline because there is
  // text around it.
  expect(content[0].content[1]).toMatchObject({ type: 'mathInline', attrs: { latex: 'F=ma' } })
  expect(content[2].type).toBe('mathBlock')
  // The quarter turn and the flip are kept as attributes, and the width is the one before the
  // turn: 952500 / 9525 = 100.
  expect(content[6].content[0].attrs).toMatchObject({ rotation: 90, flipX: true, width: 100 })
  // The link shows the file's name and size, 4 bytes for "scan", and leads to the uploaded
  // attachment.
  expect(content[7].content[0]).toMatchObject({ text: '📎 scan.tiff (4 B)', marks: [{ attrs: { href: '/2' } }] })
  // The comparison is exact, so the picture turned by 90 degrees must not be counted as tilted;
  // only the one at 30 degrees is.
  expect(omittedContent).toEqual({ charts: 1, comments: 1, readings: 1, croppedPictures: 1, tiltedPictures: 1 })
})
