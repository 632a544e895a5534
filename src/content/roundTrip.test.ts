import { expect, test } from 'vitest'
import { markdownToTiptapJSON, normalizeToMarkdown, tiptapJsonToMarkdown } from './contentFormat'
import { findConversionLoss } from './conversionLoss'
import type { RichTextDocument, RichTextMark, RichTextNode } from './formats'
import { getInlineImageSchema } from './headlessExtensions'
import { htmlToMarkdown } from './htmlToMarkdown'
import { nodeKinds } from './nodeKinds'
import { richTextToHtml } from './richTextHtml'

const noteId = '0a1b2c3d-1111-4222-8333-444455556666'
let blocks = 0
const blockId = () => `blk_0a1b2c3d-1111-4222-8333-${String(++blocks).padStart(12, '0')}`

const node = (type: string, attrs: Record<string, unknown>, ...content: RichTextNode[]): RichTextNode => ({
  type,
  attrs,
  ...(content.length > 0 && { content }),
})

const text = (value: string, ...marks: (string | RichTextMark)[]): RichTextNode => ({
  type: 'text',
  text: value,
  marks: marks.map((mark) => (typeof mark === 'string' ? { type: mark } : mark)),
})

const paragraph = (...content: RichTextNode[]) => node('paragraph', { blockId: blockId() }, ...content)
/** Paragraphs in items and cells have no block marker in Markdown. */
const inner = (...content: RichTextNode[]) => node('paragraph', {}, ...content)
const item = (type: string, attrs: Record<string, unknown>, ...content: RichTextNode[]) =>
  node(type, { blockId: blockId(), ...attrs }, ...content)

const link = (href: string, rel = 'noopener noreferrer nofollow', title: string | null = null) => ({
  type: 'link',
  attrs: { href, rel, title },
})

const cell = (type: string, ...content: RichTextNode[]) => node(type, {}, inner(...content))

/** Adds all default attributes, as the schema does. */
function complete(document: RichTextDocument): unknown {
  const result = getInlineImageSchema().nodeFromJSON(document)
  result.check()
  return result.toJSON()
}

const everything: RichTextDocument = {
  type: 'doc',
  content: [
    node('heading', { level: 2, blockId: blockId() }, text('Learn C #')),
    paragraph(
      text('plain, '),
      text('bold', 'bold'),
      text('both', 'bold', 'italic'),
      text(' '),
      text('gone', 'strike'),
      text(' under ', 'underline'),
      text('a`b', 'code'),
      text(' '),
      text('important', 'bold', 'code'),
      text(' '),
      text('marked', { type: 'highlight', attrs: { color: null } }),
      text(' yellow', { type: 'highlight', attrs: { color: '#fef9c3' } }),
      text(' big red', { type: 'textStyle', attrs: { color: '#ef4444', fontSize: '20px' } }),
      { type: 'hardBreak' },
      text('site', link('https://a.b/c_(d)?e=1&f=2', undefined, 'A "title"')),
      text(' and '),
      text('my [plan] *x*', link(`note:${noteId}#blk:blk_1`, 'noopener noreferrer nofollow sorna-title-alias')),
    ),
    paragraph(
      text('Formula '),
      node('mathInline', { latex: 'x_1^2' }),
      text(', beside letters'),
      node('mathInline', { latex: 'a|b' }),
      text(' and a note'),
      node('footnoteReference', { identifier: '1' }),
      node('footnoteReference', { identifier: '注 2' }),
    ),
    node('mathBlock', { latex: 'a &= b \\\\\n% why\n\nc' }),
    node(
      'bulletList',
      {},
      item('listItem', {}, inner(text('one')), inner(text('more of one'))),
      item(
        'listItem',
        {},
        inner(text('two')),
        node('orderedList', { start: 3 }, item('listItem', {}, inner(text('three')))),
        node('codeBlock', { language: 'js', blockId: blockId() }, text('let x\n\n  ````')),
        node('orderedList', { start: 0 }, item('listItem', {}, inner(text('none')))),
      ),
    ),
    node(
      'taskList',
      {},
      item('taskItem', { checked: true }, inner(text('done')), node('mathBlock', { latex: 'y' })),
      item('taskItem', { checked: false }, inner()),
    ),
    item('blockquote', {}, paragraph(text('said')), inner(text('twice'))),
    item('blockquote', {}, node('bulletList', {}, item('listItem', {}, inner(text('quoted'))))),
    node(
      'table',
      {},
      node('tableRow', {}, cell('tableHeader', text('a')), cell('tableHeader', text('b | c'))),
      node('tableRow', {}, cell('tableCell'), cell('tableCell', text('x|y', 'code'))),
    ),
    node(
      'table',
      {},
      node('tableRow', { height: 40 }, node('tableCell', { colspan: 2, align: 'center' }, inner(text('wide\u3000')))),
      node(
        'tableRow',
        {},
        node('tableCell', {}, node('taskList', {}, node('taskItem', { checked: true }, inner(text('done'))))),
        node('tableCell', {}, node('codeBlock', {}, text('1\n\n2'))),
      ),
    ),
    inner(node('image', { src: '/api/attachments/1', alt: 'a_b', title: 'Title' })),
    inner(node('image', { src: '/api/attachments/2', alt: 'small', width: 320 })),
    inner(node('image', { src: '/api/attachments/3', alt: 'turned', rotation: 90, flipX: true, height: 20 })),
    inner({ ...node('image', { src: 'https://a.b/build.svg', alt: 'Build' }), marks: [link('https://a.b/builds')] }),
    node('video', {
      src: '/api/attachments/4?inline=1',
      platform: 'file',
      kind: 'file',
      originalUrl: '/api/attachments/4',
      attachmentId: '4',
      filename: 'my "film".mp4',
      mimeType: 'video/mp4',
      size: 12,
    }),
    node('blockEmbed', { href: `note:${noteId}#blk:blk_1` }),
    { type: 'horizontalRule' },
    node('footnoteDefinition', { identifier: '1', content: 'first $x$\n\nsecond *line*' }),
    node('footnoteDefinition', { identifier: '注 2', content: 'other' }),
    node('footnoteDefinition', { identifier: 'empty', content: '' }),
    node('codeBlock', { language: null, blockId: blockId() }, text('ends with blank lines\n\n')),
    node('codeBlock', { language: null, blockId: blockId() }),
  ],
}

test('covers every node type', () => {
  const typesOf = ({ type, content = [] }: RichTextNode): string[] => [type, ...content.flatMap(typesOf)]
  expect([...new Set(typesOf(everything))]).toEqual(expect.arrayContaining(Object.keys(nodeKinds)))
})

test('preserves all content in Markdown, in three conversions', () => {
  const original = complete(everything)
  let document = everything
  const texts = new Set<string>()
  for (let trip = 0; trip < 3; trip += 1) {
    const markdown = tiptapJsonToMarkdown(JSON.stringify(document))
    texts.add(markdown)
    const rich = { content: JSON.stringify(document), contentFormat: 'tiptap-json' as const }
    const written = { content: markdown, contentFormat: 'markdown' as const }
    expect(findConversionLoss(rich, written)).toEqual({ words: [], links: [] })
    expect(findConversionLoss(written, rich)).toEqual({ words: [], links: [] })
    document = markdownToTiptapJSON(markdown)
    expect(document).toEqual(original)
  }
  expect(texts.size).toBe(1)
})

test.each([
  '**「粗」**体 *a_b_c* snake_case \\*',
  'a < b <b> &amp; &lt; <https://x.y>',
  '# no heading',
  '1. no list',
  '- no list',
  '+ no list',
  '> no quote',
  '---',
  '==a== ~~b~~ a == b',
  '$5 and $x$ $$y$$',
  '[x](y) ![z](w) [^1] [[note]] [ref]',
  'C:\\dir\\_file !',
  '| a | b |',
  '```js',
  'see https://a.b/c_d_e, or www.x.y/a_b',
  'ask a@b.org--or not',
  '\u3000\u3000段落',
])('keeps %j as plain text', (value) => {
  const plain = { type: 'doc' as const, content: [inner(text(value, 'bold'), text(value), text(value, 'italic'))] }
  const [block] = markdownToTiptapJSON(tiptapJsonToMarkdown(plain)).content ?? []
  expect(block?.type).toBe('paragraph')
  expect(block?.content?.map(({ text }) => text).join('')).toBe(value.repeat(3))
})

test.each([
  ['https://a.b/c', 'highlight'],
  ['C:\\ ', 'bold'],
])('preserves %j at the end of a mark (%s)', (value, mark) => {
  const [block] =
    markdownToTiptapJSON(tiptapJsonToMarkdown({ type: 'doc', content: [inner(text(value, mark), text('x'))] }))
      .content ?? []
  expect(block?.content?.map(({ text }) => text).join('')).toBe(`${value}x`)
  expect(block?.content?.[0]?.marks?.map(({ type }) => type)).toContain(mark)
})

test.each([
  ['Every page needs a <title> of its own', 'Every page needs a \\<title> of its own'],
  ['matrix[i][j], [Ann][2024]', 'matrix\\[i\\]\\[j\\], \\[Ann\\]\\[2024\\]'],
  [
    '[Ann][1], ![b][pic] [c]\n\n[1]: https://a.b\n[PIC]: /p.png "T"\n[c]: <x y>\n[d]: e',
    '[Ann](https://a.b), ![b](/p.png "T") [c](<x y>)\n\n\\[d\\]: e',
  ],
  ['[`code`](a) [x \\] [y]](b)', '[`code`](a) [x \\] \\[y\\]](b)'],
  ['**https://a.b/c** (https://a.b/c).', '**https://a.b/c** (https://a.b/c).'],
  ['see <https://a.b/c_>, <https://a.b/c*>.', 'see <https://a.b/c_>, <https://a.b/c*>.'],
  ['see https://a.b/c_ and https://a.b/s* on', 'see <https://a.b/c_> and <https://a.b/s*> on'],
  ['_https://a.b/c_ on', '*https://a.b/c* on'],
  ['见 https://a.b/c。然后', '见 <https://a.b/c>。然后'],
  ['<https://a.b/水浒（小说）>', '<https://a.b/水浒（小说）>'],
  ['[**https://a.b/c**](https://d.e)', '[**https://a.b/c**](https://d.e)'],
  ['10<sup>2</sup> H<sub>2</sub>O', '10² H₂O'],
  ['- [ ] a\n- b\n- [x] c', '- [ ] a\n\n* b\n\n- [x] c'],
  ['|a|b|\n|:-:|-:|\n|1|2|3|', '| a | b |  |\n| :---: | ---: | --- |\n| 1 | 2 | 3 |'],
  ['<pre>see <a href="/x">this</a></pre>', '```\nsee this\n```\n\n[this](/x)'],
  ['a <video src="/v"> b', expect.stringMatching(/^a\n\n<div data-video-platform[\s\S]*\n\nb$/)],
])('converts %j to rich text without loss, and is stable afterwards', (markdown, expected) => {
  const schema = getInlineImageSchema()
  const first = tiptapJsonToMarkdown(markdownToTiptapJSON(markdown, schema))
  expect(first).toEqual(expected)
  expect(tiptapJsonToMarkdown(markdownToTiptapJSON(first, schema))).toBe(first)
})

test.each([
  '\\\\server\\share\\',
  '\\\\server\\our files\\',
  'https://a.example/x(y',
  'https://a.example?q=1&r=*2*',
  'http://localhost:3000/a_b_',
  'https://例子.中国/',
  'https://me:word@a.example/',
])('preserves links to %s', (href) => {
  for (const label of ['there', href]) {
    const plain = { type: 'doc' as const, content: [inner(text(label, link(href)))] }
    const [block] = markdownToTiptapJSON(tiptapJsonToMarkdown(plain)).content ?? []
    expect(block?.content).toMatchObject([{ text: label, marks: [{ attrs: { href } }] }])
  }
})

test('separates consecutive code spans', () => {
  const line = inner(text('Run '), text('ls ', 'code'), text(' '), text('cd', 'code'))
  expect(tiptapJsonToMarkdown({ type: 'doc', content: [line] })).toBe('Run `ls` `cd`')
})

test.each([
  ['a number in a title', '![1.50](/a "007") [a](https://a.b "1.50")'],
  ['a highlight around code', 'a ==`b`== c'],
  ['a footnote behind the full stop of a URL', 'see <https://a.b/c>.[^1]\n\n[^1]: why'],
  ['underlined italics with a blank before bold text', '*<u>a </u>*<strong>b</strong>'],
  ['bold text in a note link', `see [one **two**](note:${noteId})`],
  ['an exclamation mark before a note link', `Now\\![[note:${noteId}|the plan]] holds.`],
  ['backticks in the text of note links', `[[note:${noteId}|a \` b]] and [[note:${noteId}|c \`d\`]]`],
  ['dollar signs in several cells', '| \\$5 | and \\$7 | $x$ |\n| --- | --- | --- |\n| 1 | 2 | 3 |'],
])('preserves %s', (_, markdown) => {
  expect(tiptapJsonToMarkdown(markdownToTiptapJSON(markdown, getInlineImageSchema()))).toBe(markdown)
})

test('converts objects with a code mark without losing them', () => {
  const content = [
    text('a', 'code'),
    { type: 'hardBreak', marks: [{ type: 'code' }] },
    node('mathInline', { latex: 'x^2' }),
    node('image', { src: '/p.png', alt: 'p' }),
  ].map((part) => ({ ...part, marks: [{ type: 'code' }] }))
  const document = getInlineImageSchema().nodeFromJSON({ type: 'doc', content: [inner(...content)] })
  expect(htmlToMarkdown(richTextToHtml(document.toJSON(), getInlineImageSchema()))).toBe('`a`  \n$x^2$![p](/p.png)')
})

test('converts stored text of any format, and returns the fallback on failure', () => {
  expect(normalizeToMarkdown(' as *it* is\n')).toBe(' as *it* is\n')
  expect(normalizeToMarkdown('<h2>A</h2><script>x</script><p>b <i>c</i></p>')).toBe('## A\n\nb *c*')
  expect(normalizeToMarkdown('{"type":"doc","content":5}', 'text')).toBe('text')
  expect(normalizeToMarkdown('', 'text')).toBe('')
  const unknown = { type: 'doc', content: [{ type: 'box', content: [inner(text('kept', 'glow'))] }] }
  expect(normalizeToMarkdown(JSON.stringify(unknown))).toBe('kept')
})
