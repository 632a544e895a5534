/*
 * Checks that a Markdown note shows the same content in the preview, to guests, in the export and
 * after conversion to rich text. The renderers produce different elements, so `describe` reduces
 * each result to a short text notation and the tests compare those strings. Further tests cover
 * link titles, heading ids, nodes and links that must survive conversion to Markdown, and the time
 * that long input takes. The rich text renderer keeps module state, so `prepareRendering` has to
 * be awaited before footnotes are compared.
 */
import { cleanup, render } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { markdownToHtml, markdownToTiptapJSON, tiptapJsonToMarkdown } from '@/content/contentFormat'
import { getInlineImageSchema } from '@/content/headlessExtensions'
import { type EmptyKindName, nodeKindOf } from '@/content/nodeKinds'
import { noteLinkLabel } from '@/content/noteLink'
import { sanitizeDisplayHtml, sanitizeGuestHtml } from '@/content/sanitize'
import { startI18n, t } from '@/i18n'
import { MarkdownPreview } from '@/markdown/preview/MarkdownPreview'
import { TaskDescriptionPreview } from '@/tasks/detail/TaskDescriptionPreview'
import { decodeSource, prepareRendering, renderSharedContentHtml } from './renderContent'
import { LinkTitles, useSharedMarkdown } from './SharedMarkdown'
import '@/editor/texts'

// The editor's views are replaced by plain elements that keep what `describe` reads: the address
// of a link here, and the source of a formula in `data-latex` below.
vi.mock('@/editor/nodes/links/NoteLinkInline', () => ({
  NoteLinkInline: ({ href, children }: Record<string, string>) => <a href={href}>{children}</a>,
}))
vi.mock('@/editor/nodes/math/MathView', () => ({
  MathView: ({ source }: { source: string }) => <i data-latex={source} />,
}))

// Renderers and expectations take their texts from `t`, so this runs before the tests.
startI18n()
afterEach(cleanup)

/**
 * `useSharedMarkdown` is a hook and has to be called from a component.
 */
function Guest({ markdown }: { markdown: string }) {
  return <div>{useSharedMarkdown(markdown).text}</div>
}

/** All renderers of a Markdown note; `conversion` renders it for guests after converting it to rich text. */
const renderers: Record<string, (markdown: string) => Node> = {
  // Narrowed to the note's text, so that other parts of the preview don't enter the comparison.
  preview: (markdown) => render(<MarkdownPreview markdown={markdown} />).container.querySelector('.note-text') as Node,
  guest: (markdown) => render(<Guest markdown={markdown} />).container,
  export: (markdown) => asPage(sanitizeDisplayHtml(markdownToHtml(markdown))),
  // Goes from Markdown to a document, to JSON, to HTML. `sanitizeGuestHtml` already returns a node
  // here, so `asPage` isn't needed.
  conversion: (markdown) => {
    const document = markdownToTiptapJSON(markdown, getInlineImageSchema())
    return sanitizeGuestHtml(renderSharedContentHtml(JSON.stringify(document)))
  },
}

function asPage(html: string): HTMLElement {
  const page = document.createElement('div')
  page.innerHTML = html
  return page
}

const delimiters: Record<string, string> = { STRONG: '*', EM: '/', MARK: '=', S: '~', DEL: '~', CODE: '`', U: '_' }
/**
 * Ordered and bulleted items get the same prefix, so the numbers of a list aren't compared.
 */
const prefixes: Record<string, string> = { LI: '• ', TD: '| ', TH: '| ', BLOCKQUOTE: '> ', HR: '---' }

/** Describes the visible result as text, so that renderers with different elements can be compared. */
function describe(node: Node): string {
  if (node.nodeType === Node.TEXT_NODE) return node.nodeValue ?? ''
  const inner = [...node.childNodes].map(describe).join('')
  if (!(node instanceof HTMLElement)) return inner
  const { latex, mathSource, mathSourceMd, calloutType, checked } = node.dataset
  // The source is either plain in `data-latex` or encoded in one of the two placeholder
  // attributes. This comes before the other checks, so the text shown while a formula waits isn't
  // counted.
  const formula = latex ?? ((mathSource ?? mathSourceMd) && decodeSource(mathSource ?? mathSourceMd))
  if (formula !== undefined) return ` ƒ(${formula.replace(/\s+/g, ' ')}) `
  if (
    node.matches('.sr-only, .shared-footnote-def-marker, [data-footnote-backref], figcaption, .shared-code-toolbar')
  ) {
    // Hidden labels, back links, captions and toolbars differ between renderers and would make
    // equal notes look different.
    return ''
  }
  if (node.matches('.code-view header')) return ''
  // Reduced to a sign, so the number that a renderer shows isn't compared.
  if (node.matches('sup:is(.shared-footnote-ref, [data-footnote-identifier], :has([data-footnote-ref]))')) return '^'
  if (node.matches('.shared-footnote-def, [data-footnote-def], [data-footnotes] li')) {
    // Some markup puts a marker such as `[1] ` into the definition's text; it is removed here.
    return ` ^: ${inner.replace(/^\[\d+\] /, '')} `
  }
  if (calloutType) return ` !${calloutType} ${inner} `
  if (node instanceof HTMLVideoElement) return ` ▶${node.getAttribute('src')} `
  if (node instanceof HTMLImageElement) return `▣${node.alt}`
  if (node instanceof HTMLInputElement) return node.checked ? '☑ ' : '☐ '
  if (node instanceof HTMLAnchorElement && node.hasAttribute('href')) return `${inner}→${node.getAttribute('href')}`
  // Uses `textContent` instead of `inner`, since a `code` element inside would add backticks of
  // its own.
  if (node.matches('pre')) return ` \`\`\`${node.textContent} `
  // Drawn from `data-checked` only when there is no input inside, because an input has already
  // described itself and the box would appear twice.
  const box = checked && !node.querySelector('input') ? (checked === 'true' ? '☑ ' : '☐ ') : ''
  const heading = /^H(\d)$/.exec(node.tagName)
  const delimiter = delimiters[node.tagName] ?? ''
  // Blocks get spaces around them so that words of neighbouring blocks don't run together; inline
  // elements must not, or `H~2~O` would fall apart.
  const isBlock = !delimiter && !['SPAN', 'SUP', 'SUB', 'KBD'].includes(node.tagName)
  const text = `${heading ? '#'.repeat(Number(heading[1])) : ''}${prefixes[node.tagName] ?? ''}${box}${inner}`
  return isBlock ? ` ${text} ` : delimiter + text + delimiter
}

/**
 * Folds the extra spaces that nested blocks produce, so the depth of wrapper elements makes no
 * difference.
 */
const describeVisible = (node: Node) => describe(node).replace(/\s+/g, ' ').trim()
const id = '12345678-1234-4234-8234-123456789012'

// Each row holds Markdown and the description expected from the four renderers. Some rows check
// what must stay text: `$5 and $6` is no formula, `a == b == c` no highlight and `[!unknown]` no
// callout.
it.each([
  ['# Title\n\nText', '#Title Text'],
  ['a\n# b', 'a #b'],
  ['---\ntitle: A\ntags: b\n---\n\nText', '```title: A tags: b Text'],
  ['---\n标签：红, 蓝\n---\n\nText', '```标签：红, 蓝 Text'],
  ['> quoted\n> text', '> quoted text'],
  ['> [!warning] Careful\n> hot', '!warning Careful hot'],
  ['> [!tip]- Folded\n>\n> inside\n> - a', '!tip Folded inside • a'],
  ['> [!note]\n> **bold** text', '!note Note *bold* text'],
  ['> [!unknown] a', '> [!unknown] a'],
  ['a ==b== c, a == b == c', 'a =b= c, a == b == c'],
  ['==b c==, \\==d==, `==e==`', '=b c=, ==d==, `==e==`'],
  ['H~2~O and x^2^, ++new++ ~~old~~', 'H~2~O and x^2^, ++new++ ~old~'],
  ['**a** *b* ***c*** __d__', '*a* /b/ /*c*/ *d*'],
  ['a $x^2$ b, $5 and $6', 'a ƒ(x^2) b, $5 and $6'],
  ['$$\ny\n$$', 'ƒ(y)'],
  ['> $$\n> a\n> $$\n>\n> b $c$', '> ƒ(a) b ƒ(c)'],
  ['- $$\n  a\n  $$\n- b $c$', '• ƒ(a) • b ƒ(c)'],
  ['| a | b |\n| - | -: |\n| $x|y$ | **c** |', '| a | b | ƒ(x|y) | *c*'],
  ['| a |\n| - |\n| $x\\|y$ |', '| a | ƒ(x|y)'],
  ['| a |\n| - |\n| `x\\|y` |', '| a | `x|y`'],
  ['- [ ] open\n- [x] done', '• ☐ open • ☑ done'],
  ['1. one\n2. two\n\n5) five', '• one • two • five'],
  ['- a\n  - b\n\n  c', '• a • b c'],
  ['Text[^1] more\n\n[^1]: A *note*', 'Text^ more ^: A /note/'],
  ['@[video](https://example.com/a.mp4 "clip")', '▶https://example.com/a.mp4'],
  ['a\n@[video](https://example.com/a.mp4)\nb', 'a ▶https://example.com/a.mp4 b'],
  ['![alt](https://example.com/a.png "title")', '▣alt'],
  ['[![built](https://example.com/a.svg)](https://example.com/)', '▣built→https://example.com/'],
  ['```js\nlet a\n```', '```let a'],
  ['    indented', '```indented'],
  ['one\ntwo  \nthree\\\nfour', 'one two three four'],
  [
    'www.example.com and https://example.com/a_b_c.',
    'www.example.com→https://www.example.com and https://example.com/a_b_c→https://example.com/a_b_c.',
  ],
  [
    '去 https://example.com/f。然后，www.example.com/g（官网）',
    '去 https://example.com/f→https://example.com/f。然后，www.example.com/g→https://www.example.com/g（官网）',
  ],
  ['[link](<https://a.example/x(y>)', 'link→https://a.example/x(y'],
  ['see https://a.example/x_ on', 'see https://a.example/x_→https://a.example/x_ on'],
  ['[link](https://a.example/x_(y))', 'link→https://a.example/x_(y)'],
  ['[https://a.example/x\\_y](https://b.example/)', 'https://a.example/x_y→https://b.example/'],
  [
    '[a][1] and [b]\n\n[1]: https://a.example/\n[b]: https://b.example/',
    'a→https://a.example/ and b→https://b.example/',
  ],
  [`[[note:${id}|A note]] and [another](note:${id})`, `A note→note:${id} and another→note:${id}`],
  [`| a |\n| - |\n| [[note:${id}\\|b\\|c]] |`, `| a | b|c→note:${id}`],
  ['`$x$` and `==a==`', '`$x$` and `==a==`'],
  ['<u>under</u> <kbd>K</kbd> &amp; &lt;b>', '_under_ K & <b>'],
  ['a\n\n---\n\nb', 'a --- b'],
  ['\\*a\\* 1\\. \\# b', '*a* 1. # b'],
  ['a^[b] [^c] [d] [^a-z]', 'a^[b] [^c] [d] [^a-z]'],
  ['甲[^注] 乙\n\n[^注]: 丙', '甲^ 乙 ^: 丙'],
])('all renderers show the same for %j', async (markdown, shown) => {
  // `prepareRendering` only searches for this quoted name, so the bare string is enough to load
  // the footnote converter. Without it, `A *note*` in a footnote would keep its asterisks instead
  // of giving `A /note/`.
  await prepareRendering('"footnoteDefinition"')
  for (const [name, read] of Object.entries(renderers)) expect(describeVisible(read(markdown)), name).toBe(shown)
})

it('links show the titles of notes that the guest may read, and a neutral label for others', async () => {
  // Differs from `id` in its first digit and is missing from `titles`, so it stands for a note
  // that the guest can't read.
  const other = id.replace('1', '2')
  const text = `[[note:${id}]], [[note:${other}]], [[note:${id}|mine]], [own](note:${id})[^1]\n\n![[note:${id}#blk:blk_1]]`
  const footnote = `[^1]: [[note:${id}]] or [[note:${other}]]`
  // The asterisks check that a title is shown literally and isn't read as Markdown.
  const titles = new Map([[id, 'Plan *B*']])
  const page = render(
    <LinkTitles value={titles}>
      <Guest markdown={`${text}\n\n${footnote}`} />
    </LinkTitles>,
  )
  const richText = JSON.stringify(markdownToTiptapJSON(`${text}\n\n${footnote}`, getInlineImageSchema()))
  await prepareRendering(richText)
  const neutral = t('links.defaultLabel')
  // If the two labels were equal, the test couldn't tell the label for guests from the one that is
  // stored.
  expect(neutral).not.toBe(noteLinkLabel)
  for (const shown of [page.container, asPage(renderSharedContentHtml(richText, titles))]) {
    const labels = [...shown.querySelectorAll('a[href^="note:"]')].map(({ textContent }) => textContent)
    // Four links from the first paragraph, one from the embedded block and two from the footnote,
    // in page order.
    expect(labels).toEqual(['Plan *B*', neutral, 'mine', 'own', 'Plan *B*', 'Plan *B*', neutral])
  }
  // Rich text stores the title of the time when the link was made.
  const older = richText.replaceAll(`"text":"${noteLinkLabel}"`, '"text":"Plan A"')
  const shown = asPage(renderSharedContentHtml(older, titles))
  // The first note is readable and shows its present title. The second isn't, so its link keeps
  // the stored `Plan A` and doesn't fall back to the neutral label.
  expect(shown.querySelector('p')?.textContent).toMatch(/^Plan \*B\*, Plan A, mine, own/)
})

it('headings have the same ids for members and guests', () => {
  for (const name of ['preview', 'guest']) {
    // `结尾` is a heading by its underline, and the second `Begin` needs a suffix to keep its id
    // unique.
    const shown = renderers[name]?.('# Begin\n\n<b>a</b>\n\n## The end\n\n结尾\n---\n\n# Begin') as ParentNode
    const ids = [...shown.querySelectorAll('h1, h2')].map(({ id }) => id)
    expect(ids, name).toEqual(['begin', 'the-end', '结尾', 'begin-1'])
  }
})

it('highlights code blocks in Markdown and rich text', () => {
  for (const name of ['guest', 'conversion']) {
    const shown = renderers[name]?.('```js\nlet a\n```') as ParentNode | undefined
    // `textContent` passes over spans that highlighting may add, so the code is compared as one
    // string.
    expect(shown?.querySelector('.shared-code-block .hljs')?.textContent, name).toBe('let a')
  }
})

/** One node of each kind without text. These are invisible unless a renderer supports them. */
const samples: Record<EmptyKindName, object> = {
  horizontalRule: {},
  hardBreak: {},
  image: { src: '/api/attachments/1', alt: 'tree' },
  mathInline: { latex: 'x' },
  mathBlock: { latex: 'y' },
  footnoteReference: { identifier: '1' },
  footnoteDefinition: { identifier: '1', content: 'why' },
  video: { src: '/api/attachments/2', platform: 'file', kind: 'file' },
  blockEmbed: { href: `note:${id}#blk:blk_1` },
}

it.each(Object.keys(samples))('shows %s in Markdown converted from rich text', (missing) => {
  // Inline kinds go between two letters in one paragraph, and block kinds follow it.
  const write = (kinds: string[]) => {
    const text = { type: 'text', text: 'a' }
    const nodes = kinds.map((type) => ({ type, attrs: samples[type as EmptyKindName] }))
    const isInline = ({ type }: { type: string }) => nodeKindOf(type)?.isInline === true
    const line = { type: 'paragraph', content: [text, ...nodes.filter(isInline), text] }
    return tiptapJsonToMarkdown({ type: 'doc', content: [line, ...nodes.filter((node) => !isInline(node))] })
  }
  const kinds = Object.keys(samples)
  for (const name of ['preview', 'guest']) {
    const shown = (markdown: string) => renderers[name] && describeVisible(renderers[name](markdown))
    // Renders the note with and without one kind. Equal descriptions would mean that this kind
    // vanished on the way.
    expect(shown(write(kinds)), name).not.toBe(shown(write(kinds.filter((kind) => kind !== missing))))
  }
})

/**
 * Shared by the rows below, where a part is a text or node followed by its marks. The expected
 * string leaves out the link's target.
 */
const noteLink = { type: 'link', attrs: { href: `note:${id}`, rel: 'sorna-title-alias' } }
const bold = { type: 'bold' }
const picture = { type: 'image', attrs: { src: '/a.png', alt: 'dot' } }
const formula = { type: 'mathInline', attrs: { latex: 'x^2' } }

it.each<[string, [content: string | object, ...marks: object[]][]]>([
  [
    'See aim, then.',
    [
      ['See ', bold],
      ['aim', noteLink, bold],
      [', then.', bold],
    ],
  ],
  [
    '粗体，目标，然后。',
    [
      ['粗体，', bold],
      ['目标', noteLink],
      ['，然后。', bold],
    ],
  ],
  ['A the aim, then.', [['A '], ['the ', noteLink], ['aim', noteLink, bold], [', then.', bold]]],
  [
    'a b! c',
    [
      ['a ', bold],
      ['b', noteLink, bold, { type: 'italic' }],
      ['! c', { type: 'italic' }],
    ],
  ],
  ['a b c', [['a '], ['b', noteLink, { type: 'strike' }], [' c']]],
  [
    'a, see ▣dot, b',
    [
      ['a, ', bold],
      ['see ', noteLink, bold],
      [picture, noteLink],
      [', b', bold],
    ],
  ],
  ['a ▣dot b', [['a '], [picture, noteLink], [' b']]],
  ['a see ƒ(x^2) b', [['a '], ['see ', noteLink], [formula, noteLink], [' b']]],
  ['a see this', [['a '], ['see', noteLink], [{ type: 'hardBreak' }, noteLink], ['this', noteLink]]],
])('"%s" keeps its note link when converted to Markdown', async (shown, parts) => {
  const content = parts.map(([part, ...marks]) => ({
    ...(typeof part === 'string' ? { type: 'text', text: part } : part),
    marks,
  }))
  const markdown = tiptapJsonToMarkdown({ type: 'doc', content: [{ type: 'paragraph', content }] })
  await prepareRendering(markdown)
  for (const [name, read] of Object.entries(renderers)) {
    // Marks are unwrapped on a copy, because React still manages the mounted elements and removes
    // them in `cleanup`.
    const page = read(markdown).cloneNode(true) as HTMLElement
    // Conversion may place emphasis differently around a link, so only the text and the link
    // itself are compared.
    for (const mark of page.querySelectorAll('strong, em, s, del')) mark.replaceWith(...mark.childNodes)
    const text = describeVisible(page)
    expect(text, name).toContain(`→note:${id}`)
    // Targets and spaces are removed from the result, since one link may come back as several
    // adjacent ones. `See aim, then.` is compared as `Seeaim,then.`.
    expect(text.replaceAll(`→note:${id}`, '').replace(/\s/g, ''), `${name}: ${markdown}`).toBe(shown.replace(/\s/g, ''))
  }
})

it('shows formulas and dollar signs in tables that Markdown stores as HTML', () => {
  const line = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text }] })
  // The dollar signs of the first two lines must not pair up into a formula, while the two real
  // formulas must be found.
  const math = [
    line('Price ($)'),
    line('Sum ($)'),
    { type: 'paragraph', content: [{ type: 'mathInline', attrs: { latex: 'x' } }] },
    { type: 'mathBlock', attrs: { latex: 'y\nz' } },
  ]
  // A pipe table can't express a cell that spans columns or holds several blocks.
  const cell = { type: 'tableCell', attrs: { colspan: 2 }, content: math }
  const table = { type: 'table', content: [{ type: 'tableRow', content: [cell] }] }
  const markdown = tiptapJsonToMarkdown({ type: 'doc', content: [table] })
  for (const [name, read] of Object.entries(renderers))
    expect(describeVisible(read(markdown)), name).toBe('| Price ($) Sum ($) ƒ(x) ƒ(y z)')
})

/**
 * Each of the 600 levels is indented by two more spaces and adds one word of five letters, which
 * gives the 3000 characters expected below.
 */
const deepList = Array.from({ length: 600 }, (_, level) => `${'  '.repeat(level)}- words\n`).join('')

/** Measures CPU time, since other tests may run at the same time. */
it.each([
  ...['[', ']', '![', '*a_b', '==a', '>', '> - '].map(
    (unit) => [unit, unit.repeat(150_000 / unit.length), 50_000] as const,
  ),
  ['a list in a list', deepList, 3000] as const,
  ['|', `${'|a'.repeat(500)}|\n${'|-'.repeat(500)}|\n${'|\n'.repeat(500)}`, 500] as const,
  ['> many times on each line', `${'> '.repeat(45)}words\n\n`.repeat(150), 5] as const,
])('renders a long text of "%s" within 4 seconds', (_, markdown, least) => {
  // Repeated units are divided by their length, so these texts have about 150,000 characters
  // whatever the unit is.
  const { preview, guest } = renderers
  const task = () => render(<TaskDescriptionPreview description={markdown} placeholder="" />).container
  for (const [reader, read] of Object.entries({ preview, guest, task })) {
    const start = process.cpuUsage()
    const { textContent } = read?.(markdown) ?? {}
    // `cpuUsage(start)` gives the difference in microseconds; divided by 1000 it is milliseconds.
    expect(process.cpuUsage(start).user / 1000, reader).toBeLessThan(4000)
    // A renderer that gave up and dropped the text would be fast, too, so a minimum of visible
    // characters must remain.
    expect(textContent?.replace(/\s/g, '').length).toBeGreaterThanOrEqual(least)
  }
})
