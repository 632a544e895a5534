/*
 * Checks how imported text becomes note content, from front matter and whole-document fences to
 * saved web pages and ZIP archives. Most cases call convertRecord with a source and a target
 * format and compare the stored content, the search text or the block types. The page cases look
 * for marker words in the search text, which shows what parts of a page were kept and in what
 * order. The archive cases build real ZIP data in memory and read the notebook paths back.
 */
import { strToU8, zipSync } from 'fflate'
import { expect, it } from 'vitest'
import { convertRecord, readFrontMatter, unwrapWholeDocumentFence } from './convert'
import { notebookPathOf, readMarkdownFromZipWithMeta } from './readers/readFiles'
import { detectSavedPageSource, titleFromHtml } from './readers/savedPage'

/**
 * Rich text content is a JSON string; this gives the types of its top-level blocks in order.
 */
const types = (content: string) => JSON.parse(content).content.map(({ type }: { type: string }) => type)

it('reads title, dates and text of our own exports', () => {
  // The contentFormat field marks the text as our own export, which is why the title is read and
  // the block removed. The title holds escaped quotes, so it must be decoded and not just stripped
  // of its outer quotes.
  const head = '---\ntitle: "Plan: \\"A\\""\ncontentFormat: "markdown"\ncreated: 2020-01-02\n---\n'
  expect(readFrontMatter(`${head}Text`)).toMatchObject({ title: 'Plan: "A"', createdAt: '2020-01-02', body: 'Text' })
  const note = { source: 'md', name: 'a.md' }
  expect(convertRecord(note, `${head}Text`, 'markdown').content).toBe('Text')
  // Front matter of other programs and horizontal rules belong to the text.
  const foreign = '---\ntags: [a]\n---\nText\n\n---\ncreated: today\n---\n'
  expect(convertRecord(note, foreign, 'markdown').content).toBe(foreign.trim())
  // In rich text, foreign front matter becomes a code block at the top, so its lines aren't read
  // as Markdown.
  expect(types(convertRecord(note, foreign, 'tiptap-json').content)[0]).toBe('codeBlock')
  expect(types(convertRecord(note, `${head}Text`, 'tiptap-json').content)).toEqual(['paragraph'])
  expect(readFrontMatter('Text\n---\ncreated: today\n---\n').createdAt).toBeUndefined()
})

// Each row holds the file's text, the expected Markdown, the expected search text and the block
// types in rich text. The second row mixes both kinds: title, contentFormat and updated are
// removed, while the two foreign fields stay. In the third row the block has no fields, so
// Markdown rules apply: a rule, then a heading underlined by the second dashes.
it.each([
  ['---\n标签：红, 蓝\n---\nText', '---\n标签：红, 蓝\n---\nText', 'Text\n\n标签：红, 蓝', ['codeBlock', 'paragraph']],
  [
    '---\ntitle: "A"\ncontentFormat: "markdown"\n标签：红\nupdated: 2020-01-02\ntags: [b]\n---\nText',
    '---\n标签：红\ntags: [b]\n---\nText',
    'Text\n\n标签：红\ntags: [b]',
    ['codeBlock', 'paragraph'],
  ],
  [
    '---\nMy words\n---\nText',
    '---\nMy words\n---\nText',
    'Text\n\nMy words',
    ['horizontalRule', 'heading', 'paragraph'],
  ],
])('keeps front matter that is not our own: %j', (text, content, contentText, blocks) => {
  const note = { source: 'md', name: 'a.md' }
  expect(convertRecord(note, text, 'markdown')).toMatchObject({ content, contentText })
  expect(types(convertRecord(note, text, 'tiptap-json').content)).toEqual(blocks)
})

it('converts Markdown, HTML and plain text, without scripts', () => {
  // The fence spans the whole text and is marked as markdown, so its content is converted instead
  // of becoming one code block.
  const rich = convertRecord({ source: 'md', name: 'a' }, '````markdown\n# Hi\n\n- [x] done\n````', 'tiptap-json')
  expect(types(rich.content)).toEqual(['heading', 'taskList'])
  const page =
    '<body><nav>menu</nav><article><p onclick="x()">a<script>x()</script></p><a href="javascript:x()">b</a></article>'
  const clean = convertRecord({ source: 'html', name: 'a' }, page, 'tiptap-json').content
  expect(clean).toContain('"a"')
  expect(clean).not.toMatch(/menu|x\(\)/)
  // A form around the text must not take the text with it, while the small search form is dropped.
  const inForm = '<form><input value="x"><p>The whole text</p></form><div><form>Search</form></div>'
  const text = convertRecord({ source: 'html', name: 'a' }, inForm, 'tiptap-json').contentText
  expect(text.trim()).toBe('The whole text')
  // The line break between the highlighted lines is kept, and the one at the end of the code is
  // dropped.
  const code = '<main><pre><code><span>one</span>\n<span>two\n</span></code></pre></main>'
  expect(convertRecord({ source: 'html', name: 'a' }, code, 'tiptap-json').content).toContain('"one\\ntwo"')
  // Plain text becomes rich text even if Markdown is requested, and the tag stays literal text.
  expect(convertRecord({ source: 'txt', name: 'a' }, '<b>\n\n2', 'markdown').content).toContain('"<b>"')
  expect(unwrapWholeDocumentFence('```python\na\n```')).toBe('```python\na\n```')
})

/**
 * A post has a heading that links to its author, with the text below; a teaser has a link around
 * its heading. The story is long, 50 repeated words, so that it stands out as the main article.
 */
const post = (text: string) => `<article><h4><a href="/user">User</a></h4><p>${text}</p></article>`
const teaser = '<article><a href="/b"><h3>Elsewhere</h3></a><p>More</p></article>'
const story = `<article><h1>Title</h1><p>${'Story '.repeat(50)}</p></article>`

it.each([
  ['the posts of a thread', `<nav>Menu</nav><div>${post('One')}${post('Two')}</div>${teaser}`, 'One Two'],
  ['posts with an element around each', `<div>${post('One')}</div>`.repeat(2), 'One One'],
  ['an answer of another kind', `<main><article>One</article><article>Two</article></main>`, 'One Two'],
  ['a list of teasers', `<main>${teaser}${teaser}</main>`, 'Elsewhere Elsewhere'],
  [
    'answers under the names of their authors',
    `<main>${story}${post(`One ${'word '.repeat(60)}`)}</main>`,
    'Title Story One',
  ],
  ['an article without teasers beside it', `<main>${story}${teaser}${teaser}</main>`, 'Title Story'],
  ['an article without teasers below it', `<main>${story}<section>${teaser}</section></main>`, 'Title Story'],
  ['an article without comments', `<main>${story}<ol><li>${post('One')}</li></ol></main>`, 'Title Story'],
])('imports from a saved page %s', (_, page, expected) => {
  const { contentText } = convertRecord({ source: 'html', name: 'a' }, `<body>${page}</body>`, 'tiptap-json')
  // Reduces the text to the marker words and the run of 50 Story words to one, so a row can name
  // its expected order briefly.
  const words = contentText.match(/Menu|One|Two|Elsewhere|Title|Story/g) ?? []
  expect(words.join(' ').replace(/Story(?: Story)+/, 'Story')).toBe(expected)
})

it('reads titles and sources of saved pages, and folder paths of archives', () => {
  // A title of blanks doesn't count, so the first heading is used, with its tags removed and its
  // entity decoded.
  expect(titleFromHtml('<title> </title><h1>A &amp; <b>B</b></h1>', 'x')).toBe('A & B')
  expect(titleFromHtml('<h1>Stars: 10<sup>11</sup></h1>', 'x')).toBe('Stars: 10¹¹')
  expect(detectSavedPageSource('<p>from my OPPO phone')).toBe('oppo')
  // The assets folder isn't part of the path, and a folder named like the archive isn't repeated
  // below it.
  expect(notebookPathOf('Work/assets/a.md', 'Notes')).toEqual(['Notes', 'Work'])
  expect(notebookPathOf('Notes/a.md', 'Notes')).toEqual(['Notes'])
})

// A folder around all files stays below the archive's name in the first row, but merges with it in
// the second, where both names are equal. In the third, a file at the top goes into the notebook
// of the archive itself.
it.each([
  ['Notes.zip', ['Work/a.md', 'Work/Trips/b.md'], ['Notes/Work', 'Notes/Work/Trips']],
  ['Work.zip', ['Work/a.md', 'Work/Trips/b.md'], ['Work', 'Work/Trips']],
  ['Notes.zip', ['a.md', 'Work/b.md'], ['Notes', 'Notes/Work']],
])('creates the folders of %s with %j', async (name, paths, expected) => {
  const packed = zipSync(Object.fromEntries(paths.map((path) => [path, strToU8('# A')])))
  const { files } = await readMarkdownFromZipWithMeta(new File([packed as BlobPart], name))
  expect(files.map(({ notebookPath }) => notebookPath?.join('/'))).toEqual(expected)
})
