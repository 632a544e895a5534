/*
 * Tests the preview from written Markdown to the drawn page, and some of its helpers directly,
 * such as those that split texts, name headings and restrict frames. Most tests of drawing use
 * draw, which renders the whole component and returns its container. The components for note
 * links, embeds and formulas are replaced by bare elements, whose attributes show what the preview
 * passed to them. Translations are started once before the tests, and each page is removed after
 * its test, so that no test finds elements of another.
 */
import { cleanup, fireEvent, render } from '@testing-library/react'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { videoToMarkdownHtml } from '@/content/schema/video'
import { rememberPictureSize } from '@/editor/nodes/images/pictureSizes'
import { startI18n } from '@/i18n'
import { frameSandbox, parseFrameUrl } from './EmbeddedFrame'
import { detectEmbedPassword } from './embedPassword'
import { collectHeadingAnchors } from './headingAnchors'
import { MarkdownPreview } from './MarkdownPreview'
import { isDense, splitIntoShortPieces, splitMarkdownSegments } from './segments'
import { findMarkdownTasks } from './tasks'

// Vitest moves these mocks above the imports, so MarkdownPreview already receives the
// replacements. The title mode becomes an attribute, by which the cases below tell a link with its
// own words from others.
vi.mock('@/editor/nodes/links/NoteLinkInline', () => ({
  NoteLinkInline: ({ href, titleMode, children }: Record<string, string>) => (
    <a href={href} data-mode={titleMode}>
      {children}
    </a>
  ),
}))
vi.mock('@/editor/nodes/links/BlockEmbedCard', () => ({
  BlockEmbedCard: ({ href }: { href: string }) => <i data-embed={href} />,
}))
// A missing display value is written as "false", so the selector for inline formulas matches
// whether the property is false or left out.
vi.mock('@/editor/nodes/math/MathView', () => ({
  MathView: ({ source, display }: { source: string; display?: boolean }) => (
    <b data-math={source} data-display={String(display ?? false)} />
  ),
}))

startI18n()
afterEach(cleanup)

const blockId = '11111111-1111-4111-8111-111111111111'
const draw = (markdown: string) => render(<MarkdownPreview markdown={markdown} />).container

describe('preview', () => {
  // Each row has a name, the Markdown and a selector that must match at least one element.
  // Combined selectors also check the structure: "p + p > img" needs the second picture in its own
  // paragraph, and "td b" needs the formula to stay in one cell despite its bar.
  it.each([
    ['inline math', 'a $x_1$ b', 'b[data-math="x_1"][data-display="false"]'],
    ['display math over blank lines', '$$\na\n\nb\n$$', 'b[data-display="true"]'],
    ['pictures with sizes, one below the other', '<img src="/a" width="9">\n\n<img src="/b" width="9">', 'p + p > img'],
    [
      'a link whose words hold backticks',
      '[[note:0a1b2c3d-1111-4222-8333-444455556666|the `ls` page]] `x`',
      'a[href^="note:"] ~ code',
    ],
    ['math in a table', '| a |\n| - |\n| $x|y$ |', 'td b[data-math="x|y"]'],
    ['a note link with an alias in a table', `| a |\n| - |\n| [[note:${blockId}|x]] |`, 'td a[data-mode="alias"]'],
    ['a link to a note with its own words', `see [the plan](note:${blockId})`, 'a[data-mode="alias"]'],
    ['an embed', `![[note:${blockId}#blk:blk_1]]`, `[data-embed="note:${blockId}#blk:blk_1"]`],
    ['settings above the text as code', '---\ntags: [a]\ntitle: b\n---\n\n# c', 'pre'],
    ['a video', '@[video](https://x.org/a.MP4?b "n")', 'figure video[src="https://x.org/a.MP4?b"]'],
    ['written HTML beside math', '<kbd>K</kbd> $y$', 'kbd ~ b[data-math="y"]'],
    ['colours', '<mark data-color="#fef" style="background-color: #fef;">x</mark>', 'mark[data-color][style]'],
    ['sizes', '<span style="font-size:20px;color:rgb(1, 2, 3)">x</span>', 'span[style*="rgb(1, 2, 3)"]'],
    ['a callout with its link', '> [!faq]- Why?\n> see [it](https://x.org)', '[data-callout-type="important"] a'],
    ['a picture in a callout', '> [!tip]\n> ![a](https://x.org/a.png)', '[data-callout-type="tip"] img'],
  ])('draws %s', (_, markdown, selector) => {
    expect(draw(markdown).querySelector(selector)).not.toBeNull()
  })

  // Here the last column is text that must appear in the drawn note. The emoji case has both kinds
  // of invisible characters: the joiners inside the family must stay, while the zero-width space
  // between a and b must go.
  it.each([
    ['prices', 'costs $5 and $6', 'costs $5 and $6'],
    ['code', `\`$x$\` and \`[[note:${blockId}]]\``, `$x$ and [[note:${blockId}]]`],
    ['indented code', '    $x$', '$x$'],
    ['a local video', '@[video](file:///a.mp4)', '@video'],
    ['joined emoji', '👨‍👩‍👧 a\u200Bb', '👨‍👩‍👧 ab'],
    ['hidden markers', `one ^blk_${blockId}\ntwo`, 'one\ntwo'],
    ['an attribute list', 'a\n\n{: .x}', 'a'],
  ])('leaves %s as text', (_, markdown, text) => {
    // Only part of the text is compared, so a row doesn't notice additional text. If the note
    // isn't drawn at all, the value is undefined and the test fails.
    expect(draw(markdown).querySelector('.note-text')?.textContent?.trim()).toContain(text)
  })

  it('removes class names and positioning that could affect the application', () => {
    const html = ['ul', 'li', 'code', 'a', 'p']
      .map((tag) => `<${tag} class="fixed inset-0" style="color:red;position:fixed">x</${tag}>`)
      .join('\n')
    // The task list is added because its class names come from the parser and have to survive,
    // while those written in the HTML are removed.
    const preview = draw(`${html}\n\n- [ ] task`)
    expect(preview.querySelector('.fixed, .inset-0, [style*="fixed"]')).toBeNull()
    expect(preview.querySelector('.contains-task-list .task-list-item')).not.toBeNull()
  })

  it('shows a video without its fallback link', () => {
    const video = videoToMarkdownHtml({ src: '/a.mp4', kind: 'file', platform: 'file', originalUrl: '/a' })
    const page = draw(`${video}[🎬 视频链接](/b)`)
    expect(page.querySelector('video')).not.toBeNull()
    // The link written directly after the video has to stay, so the result must be exactly this
    // one address.
    expect([...page.querySelectorAll('a')].map((link) => link.getAttribute('href'))).toEqual(['/b'])
  })

  it('removes scripts', () => {
    const page = draw(
      '[a](javascript:alert(1)) <img src=x onerror=alert(1)> <script>alert(1)</script>\n\n![b](javascript:1)',
    )
    // The pattern also matches "javascript:", so it covers the addresses of the link and the
    // picture as well as the script element.
    expect(page.innerHTML).not.toMatch(/script|onerror/)
  })

  it('reports positions of the source', () => {
    // The block markers and the formula are replaced before parsing. If a replacement had another
    // length than its source, the positions of all later blocks would be shifted.
    const source = `one ^blk_${blockId}\n\n$$long formula$$\n\n## Head ^blk_${blockId}\n\n<u>x</u>\n\nlast`
    const page = draw(source)
    const positions = [...page.querySelectorAll<HTMLElement>('[data-md-pos]')].map(({ dataset }) =>
      Number(dataset.mdPos),
    )
    // The paragraph that holds nothing but the formula adds no position. The marker behind the
    // heading must not get into its id either.
    expect(positions).toEqual([0, source.indexOf('##'), source.indexOf('<u>'), source.indexOf('last')])
    expect(page.querySelector('h2')?.id).toBe('head')
  })

  // The second number makes the text longer than minSegmentedLength, which is 120,000, so the
  // numbering of tasks is also checked for a long text.
  it.each([0, 130_000])('checks the clicked task, before %d more characters', (more) => {
    // The first item is a link whose text is x, not a task, and the code block below contains
    // something that only looks like a task. Counting either of them would shift the index of each
    // real task.
    const tasks = '- [x](https://x.org)\n\n> - [ ] quoted\n\n1. [x] numbered\n   - [ ] inner\n\n'
    const source = `\`\`\`\n- [ ] code\n\`\`\`\n\n${tasks}${'word '.repeat(more / 5)}`
    const changed: string[] = []
    // Replaces the single character between the brackets, as a caller would, and records the lines
    // that differ from the source. The number of lines stays the same, so they can be compared by
    // index.
    const tick = (index: number, checked: boolean) => {
      const { checkPos } = findMarkdownTasks(source)[index] as { checkPos: number }
      const lines = (source.slice(0, checkPos) + (checked ? 'x' : ' ') + source.slice(checkPos + 1)).split('\n')
      changed.push(...lines.filter((line, number) => line !== source.split('\n')[number]))
    }
    const { container } = render(<MarkdownPreview markdown={source} onTaskCheckboxChange={tick} />)
    // The source isn't updated between clicks. Each click therefore changes the original text and
    // adds exactly one line.
    for (const box of container.querySelectorAll('input')) fireEvent.click(box)
    expect(changed).toEqual(['> - [x] quoted', '1. [ ] numbered', '   - [x] inner'])
  })
})

it('gives every heading a unique id', () => {
  const ids = (text: string) => collectHeadingAnchors(text).map(({ id, level }) => `${id}:${level}`)
  // The underlined heading counts as level 2, the line in the code block is skipped, and the
  // closing marks of the last heading don't get into its id.
  expect(ids('# Intro\n\nIntro\n---\n\n```\n# no\n```\n### Intro ###')).toEqual(['intro:1', 'intro-1:2', 'intro-2:3'])
  // The second "A" can't become a-1, because the heading "A 1" already has this id, so it gets
  // a-2. A heading without letters or digits falls back to "section".
  expect(ids('# A\n# A 1\n# A\n# !!!')).toEqual(['a:1', 'a-1:1', 'a-2:1', 'section:1'])
})

it('splits long texts only between blocks', () => {
  // One paragraph has 1002 characters. Before the heading there are 40 * 1002 + 60,129 = 100,209
  // characters. The limit of 75,000 is passed inside the code block, where no split is allowed, so
  // the first one happens at the heading. The next one follows after 75 more paragraphs, at 8 + 75
  // * 1002 = 75,158 characters.
  const prose = `${'word '.repeat(200)}\n\n`
  const fenced = `\`\`\`\n${prose.repeat(60)}\`\`\`\n\n`
  const text = `${prose.repeat(40)}${fenced}# Next\n\n${prose.repeat(80)}- item\n\n- item\n\nend\n`
  const segments = splitMarkdownSegments(text)
  expect(segments.map(({ markdown }) => markdown).join('')).toBe(text)
  expect(segments.length).toBeGreaterThan(2)
  expect(segments[1]?.markdown.startsWith('# Next')).toBe(true)
  // A definition may be used anywhere in the text, so a single one keeps the text whole.
  expect(splitMarkdownSegments(`${text}\n[a]: https://x.org`)).toHaveLength(1)
  // A fence inside a longer one is code.
  expect(splitMarkdownSegments(`\`\`\`\`\n\`\`\`\n\n${prose.repeat(80)}`)).toHaveLength(1)
  // This element has no end tag. If it were treated as open, the rest of the text could not be
  // split.
  expect(splitMarkdownSegments(`<hr>\n\n${prose.repeat(160)}`).length).toBeGreaterThan(1)
  // Extremely long paragraphs, such as logs, are split as well, but not tables.
  const log = (line: string) => splitMarkdownSegments(line.repeat(200_000 / line.length)).length
  // Each log line has 19 characters. Line starts reach the limit of 150,000 at 7895 * 19 =
  // 150,005, and the split comes one line later, because two prose lines in a row are needed.
  // Lines with bars don't count as prose.
  expect([log('2026-01-01 started\n'), log('a | b | c\n')]).toEqual([2, 1])
})

it('splits text with many marks into short pieces, and shows extreme blocks as plain text', () => {
  const many = (line: (index: number) => string) => Array.from({ length: 3000 }, (_, index) => line(index)).join('')
  // The pieces must join to the exact text, because their start and end are positions in it.
  const lengths = (text: string) => {
    const pieces = splitIntoShortPieces(text)
    expect(pieces.map(({ markdown }) => markdown).join('')).toBe(text)
    return { least: pieces.length > 10, hasText: pieces.some(({ isPlainText }) => isPlainText) }
  }
  for (const text of [
    many((index) => `- [ ] task ${index}\n`),
    many((index) => `${index + 1}. [ ] step\n`),
    many(() => `${'> '.repeat(20)}x\n\n`),
    many((index) => `[^${index}]: [a](b) **c**\n`),
  ]) {
    expect([isDense(text), lengths(text)]).toEqual([true, { least: true, hasText: false }])
  }
  // Each row has five bars, so 1600 rows reach the limit of 8000 for one block, and the next row
  // starts a plain piece. The blank line and the heading end it.
  expect(lengths(`${many(() => '|a|b|c|d|\n')}\n# Next\n\nlast`).hasText).toBe(true)
  // The same rows inside a fence count as no syntax, so they neither split the block nor make it
  // plain text.
  const code = `\`\`\`\n${many(() => '|a|b|c|d|\n')}\`\`\`\n`
  expect(splitIntoShortPieces(code)).toHaveLength(1)
  // A paragraph has 61 characters and five marks, which gives a weight of 61 + 5 * 20 = 161. This
  // is less than three times its length, 183, so ordinary formatting isn't dense, however long the
  // text is.
  expect(isDense('Some **words** about [it](https://a.org), and more of them.\n\n'.repeat(3000))).toBe(false)
})

it('embeds only web pages, and our own pages without the rights of the user', () => {
  // The address was escaped twice, and both layers have to be removed.
  expect(parseFrameUrl('https://x.org/?a=1&amp;amp;b=2')?.href).toBe('https://x.org/?a=1&b=2')
  expect(parseFrameUrl('javascript:alert(1)')).toBeNull()
  // Reduces the sandbox value to the two rights that matter here, in the order in which they
  // appear. Addresses without a host resolve to the origin of the application.
  const rights = (address: string, hasPassword: boolean) =>
    frameSandbox(new URL(address, location.href), hasPassword)
      .match(/scripts|same-origin/g)
      ?.join(' ')
  expect(rights('https://x.org/share', true)).toBe('same-origin scripts')
  expect(rights('/share/a', false)).toBe('scripts')
  expect(rights('/share/a', true)).toBe('same-origin scripts')
  expect(rights('/shared/a', true)).toBe('same-origin')
  expect(rights('/api/attachments/1?sornaEmbed=1', true)).toBe('same-origin')
})

describe('passwords in the addresses of embedded pages', () => {
  // Names are found regardless of case, in the query as well as behind the hash. An empty value
  // and one of 300 characters are passed over in favour of a later parameter. A hash that can't be
  // decoded gives null instead of an error.
  it.each([
    ['?pwd=a1', 'a1'],
    ['?Access-Code=b2', 'b2'],
    ['?code=c3', 'c3'],
    [`?pass=&pwd=${'x'.repeat(300)}&code=d4`, 'd4'],
    ['#提取码=e5', 'e5'],
    ['#/file password: f6', 'f6'],
    ['?name=x#top', null],
    ['#%E0%A4%A', null],
  ])('finds that of %s', (end, password) => {
    expect(detectEmbedPassword(new URL(`https://x.org/${end}`))).toBe(password)
  })

  it('are only sent to the page that requests them', async () => {
    const page = draw('<iframe src="https://x.org/?pwd=a1"></iframe>')
    const frame = page.querySelector('iframe') as HTMLIFrameElement
    const post = vi.fn()
    // A message event only accepts a window or a port as its source, so a plain object wouldn't
    // do. The port with a replaced postMessage serves both as sender of the answers and as
    // receiver of the password.
    const source = Object.assign(new MessageChannel().port1, { postMessage: post })
    Object.defineProperty(frame, 'contentWindow', { value: source })
    const status = () => page.querySelector<HTMLElement>('[data-sorna-embed-password-status]')?.dataset.state
    expect(status()).toBe('pending')
    fireEvent.load(frame)
    const { requestId } = post.mock.calls[0]?.[0] ?? {}
    // After loading, the first message only announces a request id. The state stays at "fallback"
    // until the page confirms the password.
    expect(status()).toBe('fallback')
    const answer = (type: string, origin: string) =>
      fireEvent(window, new MessageEvent('message', { data: { type, requestId }, source, origin }))
    // An answer with the right id but from another origin must not trigger a second message.
    answer('sorna:embed-password-ready', 'https://y.org')
    expect(post).toHaveBeenCalledTimes(1)
    answer('sorna:embed-password-ready', 'https://x.org')
    expect(post).toHaveBeenLastCalledWith({ type: 'sorna:embed-password', requestId, password: 'a1' }, 'https://x.org')
    answer('sorna:embed-password-applied', 'https://x.org')
    expect(status()).toBe('success')
    // The password is sent once per request: repeating the question after success leaves the count
    // at two.
    answer('sorna:embed-password-ready', 'https://x.org')
    expect(post).toHaveBeenCalledTimes(2)
    expect(page.textContent).not.toContain('a1')
  })
})

// Turned by 90 degrees, the picture is as wide as its frame is high. Its width relative to the
// frame is therefore 1440 / 900 = 160%.
it('keeps a rotated image inside its frame, also if its size was known before', () => {
  const size = { naturalWidth: 1440, naturalHeight: 900 }
  rememberPictureSize('/side.png', size)
  const page = draw('<img src="/side.png" data-image-rotation="90">')
  const picture = page.querySelector('.turned-picture img') as HTMLImageElement
  const room = picture.style.cssText
  expect(room).toContain('width: 160%')
  // The natural size is read-only on image elements, so it is defined on this one. The load event
  // then reports the size that was already remembered, and the layout must not change.
  Object.defineProperties(picture, { naturalWidth: { value: 1440 }, naturalHeight: { value: 900 } })
  fireEvent.load(picture)
  expect(picture.style.cssText).toBe(room)
})
